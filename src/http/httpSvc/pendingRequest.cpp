#include <tavrik/system/threadPool.h>

#include "http/httpSvc/httpConnection.h"
#include "http/httpSvc/httpSvcImpl.h"

// From a readable stream to the handler, and back to waiting.
namespace Tavrik::Http {

void HttpSvcImpl::PendingRequest(System::Stream* stream, Exception* error, int) {
   EndWait(stream, error, {});
}

void HttpSvcImpl::PendingNextRequest(System::Stream* stream, Exception* error, int) {
   EndWait(stream, error, "");
}

void HttpSvcImpl::EndWait(System::Stream* stream, Exception* error,
                          std::optional<std::string_view> readAhead) {
   if (stream && !error) return StartRequest(*stream, readAhead);
   if (stream) {
      Count(STREAM_CLOSED);
      stream->Close();
   }
   Count(REQUEST_ENDED);
}

void HttpSvcImpl::AwaitRequest(System::Stream& stream, std::string_view readAhead) {
   if (readAhead.empty())
      return stream.AsyncRead(nullptr, 0, MakeFunctor(this, &HttpSvcImpl::PendingNextRequest));
   // Not in this call: the client may have sent any number of requests at once.
   System::GetThreadPool()->ScheduleIOCompletion(
      nullptr, 0,
      [self = Ref<HttpSvcImpl>(this), stream = Ref<System::Stream>(&stream),
       readAhead = std::string(readAhead)](Exception*, int) {
         self->StartRequest(*stream, readAhead);
      });
}

void HttpSvcImpl::StartRequest(System::Stream& stream, std::optional<std::string_view> readAhead) {
   std::shared_ptr<HandlerTable const> handlers = GetHandlers();
   if (!handlers) {
      TAVRIK_LOG(_logger, verbose, "Ignored pending request. State: %1", InState());
      return;
   }
   ContinueRequest(
      HttpConnection::GetHttpConnection(this, _config, std::move(handlers), &stream, readAhead),
      stream, nullptr);
}

// Runs once for each piece in which the head arrives.
void HttpSvcImpl::ContinueRequest(Ref<HttpConnection> const& connection, System::Stream& stream,
                                  Exception* error) {
   try {
      if (error) error->Throw();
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

void HttpSvcImpl::LogFailure(Exception const& failure) {
   Count(STREAM_CLOSED);
   if (dynamic_cast<IOException const*>(&failure) ||
       dynamic_cast<SlowClientException const*>(&failure)) {
      TAVRIK_LOG(_logger, verbose, "IO Exception while dispatch HTTP request: %1", &failure);
      Count(STREAM_CLOSED);
   } else if (dynamic_cast<NotSupportedException const*>(&failure)) {
      TAVRIK_LOG(_logger, verbose, "Unsupported HTTP method request: %1", &failure);
      Count(REQUEST_ENDED);
   } else {
      TAVRIK_LOG(_logger, error, "%1: HTTP Transaction failed, closing connection: %2 ",
                 "PendingRequest", &failure);
   }
}

}
