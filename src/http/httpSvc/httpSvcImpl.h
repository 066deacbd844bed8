#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include <tavrik/exception.h>
#include <tavrik/http/httpSvc.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/serverSocket.h>
#include <tavrik/system/stream.h>
#include <tavrik/system/threadPool.h>

#include "http/httpSvc/handlerTable.h"
#include "http/httpSvc/httpSvcConfig.h"
#include "system/outstandingWork.h"
#include "system/perProcessor.h"
#include "system/stream/acceptingMixin.h"

namespace Tavrik::Http {

class HttpConnection;

// While it is started, one accept is outstanding. Every accepted stream waits, without a thread,
// until it is readable; PendingRequest then has one request served. Each wait holds a reference to
// the service.
class HttpSvcImpl : public System::LockableObjectImpl,
                    public System::AcceptingMixin,
                    public virtual HttpSvc {
public:
   // One reference to the service for all requests of a stream: they count their own, and not that
   // of the service, which all processors would write to.
   using Hold = std::shared_ptr<HttpSvcImpl>;

   // Both may be null.
   HttpSvcImpl(System::ServerSocket* socket, Service::Logger* logger);
   ~HttpSvcImpl() override;

   std::string ToString() override;

   void Start() override;
   void Stop() override;
   void SetRequestHandler(RequestHandler* handler) override;
   RequestHandler* GetRequestHandler() override;
   void AddRequestHandler(std::string const& path, RequestHandler* handler) override;
   int64_t GetDefaultReadTimeout() const override { return _config->_readTimeout; }
   int64_t GetDefaultWriteTimeout() const override { return _config->_writeTimeout; }
   int64_t GetAuthenticatedReadTimeout() const override {
      return _config->_authenticatedReadTimeout;
   }
   int64_t GetAuthenticatedWriteTimeout() const override {
      return _config->_authenticatedWriteTimeout;
   }

   // Completes the outstanding accept.
   void AcceptHttpConn(System::ServerSocket* socket, Exception* error, System::Stream* stream);
   // Completes a stream's wait for its first request (pendingRequest.cpp).
   void PendingRequest(System::Stream* stream, Exception* error, int count);
   // Whether a client's next request would be served.
   bool IsServing() const { return _opState == STARTED && !System::OutstandingWork::IsRefused(); }
   // Of the thread that has started the service; null when it had none.
   System::ThreadPool* GetPool() const { return _pool.Get(); }
   // After an answer: has the next request served as soon as the stream is readable. `readAhead` is
   // what has been read of it already.
   static void AwaitRequest(Hold const& service, System::Stream& stream,
                            std::string_view readAhead);
   // Of an exchange that had begun. Its stream is closed.
   void LogFailure(Exception const& failure);

private:
   enum State { NOT_READY = 1, READY, FAILED, STARTED, STOPPED };

   // Counters for a debugger, for each processor. Two threads that count at once may count one.
   enum Stat {
      ACCEPT_WITHOUT_READ,
      ACCEPT_FAILED,
      ACCEPT_WITHOUT_STREAM,
      READ_SCHEDULED,
      REQUEST_ENDED,
      UNKNOWN_STATE,
      STREAM_CLOSED,
      STAT_COUNT
   };
   using Stats = std::array<std::atomic<uint16_t>, STAT_COUNT>;
   static void Count(Stat stat) {
      std::atomic<uint16_t>& count = _stats.Get()[stat];
      count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
   }

   // A processor's copy of the table, from its first request to Stop.
   struct ServingHandlers {
      System::NativeMutex lock;
      std::shared_ptr<HandlerTable const> table;
   };

   // The state's name.
   char const* InState() const;
   // For one request; null unless the service is started.
   std::shared_ptr<HandlerTable const> GetHandlers();

   static void EndWait(Hold const& service, System::Stream* stream, Exception* error,
                       std::optional<std::string_view> readAhead);
   static void StartRequest(Hold const& service, System::Stream& stream,
                            std::optional<std::string_view> readAhead);
   void ContinueRequest(Ref<HttpConnection> const& connection, System::Stream& stream,
                        Exception* error);

   // With the lock held, before the table changes.
   HandlerTable& ChangeHandlers();
   void StartAccept() override;
   void LogAcceptFailure(std::exception const& error) override;
   // False when the stream can't wait.
   bool WaitForFirstRequest(System::Stream& stream);

   static System::PerProcessor<Stats> _stats;

   Ref<Service::Logger> _logger;
   // A handler's failures must not vanish among those of streams, which come as clients like. A
   // kind is the exception's class with its error number.
   System::KindLimit _streamLines, _handlerLines;
   Ref<HttpSvcConfig> _config;

   Ref<System::ThreadPool> _pool;  // set before the first accept

   // Changed with the service's lock held.
   std::atomic<State> _opState = NOT_READY;
   // Guarded by the lock.
   Ref<System::ServerSocket> _socket;
   HandlerTable _handlers;  // left alone from Start to Stop

   System::PerProcessor<ServingHandlers> _serving;  // changed with the service's lock held too
};

}
