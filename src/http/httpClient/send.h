#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include <tavrik/http/userAgent.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

#include "http/httpClient/clientResponse.h"
#include "posix/pool/foreignWait.h"

namespace Tavrik::Http {

class Cnx;

// What there is to do in each send, whoever waits for the server. It has no lock.
class SendSteps {
public:
   // Throws WrongThreadException on a thread that is not enlisted.
   SendSteps(HttpConnectionPool* pool, ConnectionSpec* spec, CookieStore* cookieStore,
             ClientRequest* request);

protected:
   // The first piece of the request, and the next one: as much as fits into the buffer, so that a
   // head and a small body make one write. They return its length, 0 at the end.
   int BeginRequest();
   int BufferRequest();
   Ref<System::Stream> GetConnection(bool isRetry);
   // The first write has failed, so the server can't have seen the request.
   void Rewind(Exception const& error);
   // So many bytes of the answer have been read behind those received. Null: its head goes on.
   Ref<ClientResponse> TakeAnswer(System::Stream* stream, int count);
   // What the send ends with.
   std::unique_ptr<Exception> Explain(Exception const& error) const;

   Ref<System::ThreadPool> const _threadPool = System::GetThreadPool();
   int _received = 0;
   char _buffer[kMaxResponseHead];  // pieces of the request, then the head of the answer

private:
   Ref<HttpConnectionPool> const _pool;
   Ref<ConnectionSpec> const _spec;
   Ref<CookieStore> const _cookieStore;
   Ref<ClientRequest> const _request;
   ResponseHeadScanner _scanner{" \r"};
};

// A send in the caller's thread: it needs no worker, all of which may be sending themselves.
class SyncSend : SendSteps {
public:
   using SendSteps::SendSteps;
   // Throws the error.
   void Run(Ref<ClientResponse>& out);

private:
   Ref<System::Stream> SendFirst(int length);
   void LetStopEnd(System::Stream& stream);
   void Write(System::Stream& stream, int length);
   int Read(System::Stream& stream);

   std::optional<System::ForeignWait> _foreignWait;
};

// A send that workers carry on. It keeps the one outcome. Its lock guards all of it, and the
// request; it comes before those of pool and connection, and is let go while a connection is being
// opened. Outstanding operations hold the send.
class AsyncSendRequestHelper : public System::WaitableObjectImpl,
                               public System::ScheduledItemMixin,
                               SendSteps {
public:
   AsyncSendRequestHelper(HttpConnectionPool* pool, ConnectionSpec* spec, CookieStore* cookieStore,
                          ClientRequest* request, UserAgent::SendFunctor const& done)
      : SendSteps(pool, spec, cookieStore, request), _done(done) {}

   // When it throws, nothing is under way.
   void Start();
   bool Cancel() override;
   // Throws the error. -1: no limit.
   Ref<ClientResponse> WaitForResponse(int64_t microseconds);

private:
   enum State { STATE_TRYING = 1, STATE_RETRYING = 2, STATE_WORKING = 3, STATE_DONE = 4 };

   // With the lock held.
   void Try();
   void WriteWhole(Cnx& connection, int length);
   void StartWrite(int begin, int end);
   void StartRead();
   void Written();
   void ReadHeaderImpl(int count);
   void RetryOrSetError(Exception const& error);
   bool SetError(Exception const& error);
   void DropStream();
   void AwaitEnd(int64_t microseconds);

   // Without it.
   template <class Step>
   void Continue(System::Stream* stream, Exception* error, Step const& step);
   void WriteCb(System::Stream* stream, Exception* error);
   void ReadHeaderCb(System::Stream* stream, Exception* error, int count);
   void LookOutForEnd() const;
   void ScheduleComplete();
   void Complete();

   UserAgent::SendFunctor _done;              // empty once it is called
   std::atomic<State> _state = STATE_TRYING;  // changes under the lock
   Ref<System::Stream> _stream;
   Ref<ClientResponse> _response;
   std::unique_ptr<Exception> _error;
};

}
