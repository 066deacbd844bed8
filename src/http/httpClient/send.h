#pragma once

#include <atomic>
#include <memory>

#include <tavrik/http/userAgent.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

#include "http/httpClient/clientResponse.h"

namespace Tavrik::Http {

class Cnx;

// One send: writes the request, reads the head of the answer, and keeps the one outcome. Its lock
// guards all of it, and the request; it comes before those of pool and connection, and is let go
// while a connection is being opened. Outstanding operations hold the send.
class AsyncSendRequestHelper : public System::WaitableObjectImpl,
                               public System::ScheduledItemMixin {
public:
   AsyncSendRequestHelper(HttpConnectionPool* pool, ConnectionSpec* spec, CookieStore* cookieStore,
                          ClientRequest* request, UserAgent::SendFunctor const& done);

   // When it throws, nothing is under way.
   void Start();
   bool Cancel() override;
   // Throws the error. -1: no limit.
   Ref<ClientResponse> WaitForResponse(int64_t microseconds);
   // For the only one who knows the send, once it is over. A worker may hold the send a little
   // longer, and must not keep the connection from the caller's next request.
   void ForgetResponse();

private:
   enum State { STATE_TRYING = 1, STATE_RETRYING = 2, STATE_WORKING = 3, STATE_DONE = 4 };

   // With the lock held.
   void Try();
   int BufferRequest();
   void WriteWhole(Cnx& connection, int length);
   void StartWrite(int begin, int end);
   void StartRead();
   void Written();
   void ReadHeaderImpl(int count);
   void RetryOrSetError(Exception const& error);
   bool SetError(Exception const& error);
   void DropStream();

   // Without it.
   template <class Step>
   void Continue(System::Stream* stream, Exception* error, Step const& step);
   void WriteCb(System::Stream* stream, Exception* error);
   void ReadHeaderCb(System::Stream* stream, Exception* error, int count);
   void LookOutForEnd() const;
   void ScheduleComplete();
   void Complete();

   Ref<System::ThreadPool> const _threadPool = System::GetThreadPool();
   Ref<HttpConnectionPool> const _pool;
   Ref<ConnectionSpec> const _spec;
   Ref<CookieStore> const _cookieStore;
   Ref<ClientRequest> const _request;
   UserAgent::SendFunctor _done;  // empty once it is called

   std::atomic<State> _state = STATE_TRYING;  // changes under the lock
   Ref<System::Stream> _stream;
   Ref<ClientResponse> _response;
   std::unique_ptr<Exception> _error;

   ResponseHeadScanner _scanner{" \r"};
   int _received = 0;
   char _buffer[kMaxResponseHead];  // pieces of the request, then the head of the answer
};

}
