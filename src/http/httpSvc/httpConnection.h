#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>

#include <tavrik/system/stream.h>

#include "http/httpSvc/exchange.h"
#include "http/httpSvc/handlerTable.h"
#include "http/httpSvc/requestImpl.h"
#include "http/httpSvc/responseImpl.h"
#include "system/outstandingWork.h"

namespace Tavrik::Http {

class HttpSvcImpl;

// Carries one exchange, a request and its response, on one stream. Between exchanges it rests in a
// pool of the process; the next request of the same client may be carried by another connection.
//
// Its references are those of the exchange: the server's while it reads the head and runs the
// handler, and whatever the handler keeps of request and response. The last one to go ends the
// exchange, in ResponseFreed.
class HttpConnection : public ObjectImpl, public virtual Exchange {
public:
   // Takes one out of the pool for the next request of a stream. `readAhead` is the beginning of
   // the request that has been read with the one before; none: it is the stream's first. The
   // service gets the stream back after the answer.
   static Ref<HttpConnection> GetHttpConnection(std::shared_ptr<HttpSvcImpl> const& service,
                                                Ref<HttpSvcConfig> const& config,
                                                std::shared_ptr<HandlerTable const> handlers,
                                                System::Stream* stream,
                                                std::optional<std::string_view> readAhead);

   void IncRef() override { _refCount.Add(1); }
   void DecRef() override {
      if (_refCount.Add(-1) == 1) ResponseFreed();
   }

   // Takes what has arrived. Once that is the whole head, the handler is called, and the result is
   // true. False: call again when the stream is readable.
   //
   // Heads that make no sense are answered here. After any other exception nobody will answer, and
   // the stream is closed.
   bool ProcessRequest();

   HttpSvcConfig const& GetHttpSvcConfig() const override { return *_config; }
   void GetClientCapabilities(ClientCapabilities& out) override {
      out = _clientJudge.Judge(_request, _config);
   }
   bool IsHeadRequest() const override { return _request.GetMethod() == HttpMethod::Head; }
   bool IsBodyHeldBack() const override { return _request.IsBodyHeldBack(); }
   bool CanReuseStream(bool isAnswered) override { return _request.CanReuseStream(isAnswered); }
   void ResponseCompleted(bool closeStream) override;
   void Abort() override;
   void HandlerFailed(Exception const& failure) override;

private:
   class Pool;

   enum class State { Free, ReadingHead, InHandler, Answered };

   void Dispatch();
   bool LeaveStream();
   void AnswerSent(bool closeStream);
   void ResponseFreed();
   void Reset();

   std::atomic<State> _state = State::Free;
   std::shared_ptr<HttpSvcImpl> _service;
   Ref<HttpSvcConfig> _config;
   std::shared_ptr<HandlerTable const> _handlers;
   Ref<System::Stream> _stream;
   System::OutstandingWork _work;  // from the end of the head to the end of the answer
   ClientJudge _clientJudge;
   RequestImpl _request{this};
   ResponseImpl _response{this};
};

}
