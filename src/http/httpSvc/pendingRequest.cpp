/*
 * Carries a stream from one request to the next with callbacks. PendingRequest takes in a stream
 * without read-ahead and AwaitRequest one that has served a request before; both lead to
 * StartRequest, which picks the handler table and a connection. ContinueRequest then repeats until
 * the head is complete. The callbacks capture references to the service, the stream or the
 * connection, so that these outlive the step that started the wait. What ContinueRequest catches
 * goes to LogFailure, which picks the log level by the type of the exception.
 */
#include <typeinfo>

#include <tavrik/ssl/sslException.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "http/http/closeAfterAnswer.h"
#include "http/httpSvc/httpConnection.h"
#include "http/httpSvc/httpSvcImpl.h"

// From a readable stream to the handler, and back to waiting.
namespace Tavrik::Http {

void HttpSvcImpl::PendingRequest(System::Stream* stream, Exception* error, int) {
   // The lambda does nothing when called. It is there for its Ref, which keeps the service alive
   // as long as the lambda exists.
   EndWait(Hold(this, [self = Ref<HttpSvcImpl>(this)](HttpSvcImpl*) {}), stream, error, {});
}

void HttpSvcImpl::EndWait(Hold const& service, System::Stream* stream, Exception* error,
                          std::optional<std::string_view> readAhead) {
   if (stream && !error) return StartRequest(service, *stream, readAhead);
   if (stream) {
      Count(STREAM_CLOSED);
      stream->Close();
   }
   Count(REQUEST_ENDED);
}

void HttpSvcImpl::AwaitRequest(Hold const& service, System::Stream& stream,
                               std::string_view readAhead) {
   // Bytes that have been read already don't make the stream readable again, so waiting for it
   // could last until the client sends more.
   if (readAhead.empty())
      return stream.AsyncRead(nullptr, 0,
                              [service](System::Stream* readable, Exception* error, int) {
                                 // Empty read-ahead is not the same as none:
                                 // RequestImpl::ResetStream takes it for a later request of the
                                 // stream, before which stray line breaks are skipped.
                                 EndWait(service, readable, error, "");
                              });
   // Not in this call: the client may have sent any number of requests at once.
   System::GetThreadPool()->ScheduleIOCompletion(
      nullptr, 0,
      [service, stream = Ref<System::Stream>(&stream), readAhead = std::string(readAhead)](
         Exception*, int) { StartRequest(service, *stream, readAhead); });
}

void HttpSvcImpl::StartRequest(Hold const& service, System::Stream& stream,
                               std::optional<std::string_view> readAhead) {
   std::shared_ptr<HandlerTable const> handlers = service->GetHandlers();
   if (!handlers) {
      TAVRIK_LOG(service->_logger, verbose, "Ignored pending request. State: %1",
                 service->InState());
      return CloseAfterAnswer(&stream);  // the client may still be reading the last one
   }
   service->ContinueRequest(HttpConnection::GetHttpConnection(
                               service, service->_config, std::move(handlers), &stream, readAhead),
                            stream, nullptr);
}

// Runs once for each piece in which the head arrives.
void HttpSvcImpl::ContinueRequest(Ref<HttpConnection> const& connection, System::Stream& stream,
                                  Exception* error) {
   try {
      if (error) error->Throw();
      // False while the head is incomplete. The read of length 0 waits for more without taking it,
      // and REQUEST_ENDED is left to a later round.
      if (!connection->ProcessRequest())
         return stream.AsyncRead(nullptr, 0,
                                 [self = Ref<HttpSvcImpl>(this), connection](
                                    System::Stream* readable, Exception* failure, int) {
                                    self->ContinueRequest(connection, *readable, failure);
                                 });
   } catch (Exception const& failure) {
      LogFailure(failure);
   }
   Count(REQUEST_ENDED);
}

// Chooses whether _streamLines or _handlerLines is asked if a line is due, so the two sorts of
// failure are judged apart.
static bool IsOfStream(Exception const& failure) {
   return dynamic_cast<SystemException const*>(&failure) ||
          dynamic_cast<TimeoutException const*>(&failure) ||
          dynamic_cast<Ssl::SSLException const*>(&failure);
}

// The text must not count: clients choose much of it.
static size_t GetKind(Exception const& failure) {
   auto const* const ofSystem = dynamic_cast<SystemException const*>(&failure);
   // Failures of one type share a key, except that system errors differ by code: codes 5 and 7
   // give keys that are 2 apart.
   return typeid(failure).hash_code() + (ofSystem ? ofSystem->GetErrorCode() : 0);
}

void HttpSvcImpl::LogFailure(Exception const& failure) {
   Count(STREAM_CLOSED);
   if (dynamic_cast<IOException const*>(&failure) ||
       dynamic_cast<SlowClientException const*>(&failure)) {
      TAVRIK_LOG(_logger, verbose, "IO Exception while dispatch HTTP request: %1", &failure);
      Count(STREAM_CLOSED);
   } else if (dynamic_cast<NotSupportedException const*>(&failure)) {
      TAVRIK_LOG(_logger, verbose, "Unsupported HTTP method request: %1", &failure);
      Count(REQUEST_ENDED);
   } else if ((IsOfStream(failure) ? _streamLines : _handlerLines).IsDue(GetKind(failure))) {
      TAVRIK_LOG(_logger, error, "%1: HTTP Transaction failed, closing connection: %2 ",
                 "PendingRequest", &failure);
   }
}

}
