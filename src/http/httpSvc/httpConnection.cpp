#include "http/httpSvc/httpConnection.h"

#include <typeinfo>
#include <utility>
#include <vector>

#include <tavrik/http/requestHandler.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/threadPool.h>

#include "http/http/closeAfterAnswer.h"
#include "http/httpSvc/httpSvcImpl.h"
#include "main/logger/defaultLogger.h"
#include "system/perProcessor.h"

namespace Tavrik::Http {

// Who was used last is taken first: its memory is still in the processor's cache.
class HttpConnection::Pool {
public:
   // Never destroyed: threads may outlive main.
   static Pool& Get() {
      static Pool& pool = *new Pool;
      return pool;
   }

   HttpConnection* Take() {
      if (HttpConnection* const last = _last.Get().exchange(nullptr)) return last;
      {
         System::Guard guard(_lock);
         if (!_free.empty()) {
            HttpConnection* const taken = _free.back();
            _free.pop_back();
            return taken;
         }
      }
      return new HttpConnection;
   }

   void Return(HttpConnection* connection) {
      connection = _last.Get().exchange(connection);
      if (!connection) return;
      {
         System::Guard guard(_lock);
         if (_free.size() < kMaxFree) return _free.push_back(connection);
      }
      delete connection;
   }

private:
   // A burst of slow clients must not cost memory for years.
   static constexpr size_t kMaxFree = 256;

   Pool() { _free.reserve(kMaxFree); }

   System::PerProcessor<std::atomic<HttpConnection*>> _last;
   System::NativeMutex _lock;
   std::vector<HttpConnection*> _free;
};

Ref<HttpConnection> HttpConnection::GetHttpConnection(HttpSvcImpl::Hold const& service,
                                                      Ref<HttpSvcConfig> const& config,
                                                      std::shared_ptr<HandlerTable const> handlers,
                                                      System::Stream* stream,
                                                      std::optional<std::string_view> readAhead) {
   Ref<HttpConnection> connection = Pool::Get().Take();
   connection->_stream.Reset(stream);
   connection->_state = State::ReadingHead;
   connection->_service = service;
   connection->_config.Reset(config.Get());
   connection->_handlers = std::move(handlers);
   stream->SetReadTimeout(config->_readTimeout);  // that of a session may have been longer
   connection->_request.ResetStream(stream, readAhead);
   connection->_response.ResetStream(stream);
   return connection;
}

bool HttpConnection::ProcessRequest() {
   try {
      try {
         switch (_request.BufferRequest()) {
            case RequestImpl::HeadState::Incomplete:
               return false;
            case RequestImpl::HeadState::Complete:
               Dispatch();
               break;
            case RequestImpl::HeadState::Closed:
               Abort();
               break;
         }
      } catch (MalformedHeaderException const& error) {
         _response.SendError(ResponseCode::BadRequest, error.what());
      } catch (NotSupportedException const&) {
         _response.SendError(ResponseCode::NotImplemented);
      }
   } catch (...) {
      Abort();
      throw;
   }
   return true;
}

void HttpConnection::Dispatch() {
   if (!_work.Begin()) {  // the application is stopping
      if (LeaveStream()) CloseAfterAnswer(_stream);
      return;
   }
   _state = State::InHandler;
   RequestHandler* const handler = _handlers->Lookup(_request.GetPath());
   if (!handler) return _response.SendError(ResponseCode::NotFound);
   switch (_request.GetMethod()) {
      case HttpMethod::Get:
         return handler->HandleGet(&_request, &_response);
      case HttpMethod::Head:
         return handler->HandleHead(&_request, &_response);
      case HttpMethod::Post:
         return handler->HandlePost(&_request, &_response);
      case HttpMethod::Put:
         return handler->HandlePut(&_request, &_response);
      case HttpMethod::Delete:
         return handler->HandleDelete(&_request, &_response);
      case HttpMethod::Options:
      case HttpMethod::Trace:
      case HttpMethod::Connect:
         break;
   }
   _response.SendError(ResponseCode::NotImplemented);
}

// True for the first who calls it: the one who decides what becomes of the stream. The others must
// leave it alone, since it may be carrying the next request.
bool HttpConnection::LeaveStream() {
   return _state.exchange(State::Answered) != State::Answered;
}

void HttpConnection::Abort() {
   if (!LeaveStream()) return;
   _stream->Close();
   _work.End();
}

void HttpConnection::HandlerFailed(Exception const& failure) {
   Abort();
   _service->LogFailure(failure);
}

// What becomes of the stream is decided now, and done when the client has taken the answer.
void HttpConnection::ResponseCompleted(bool closeStream) {
   if (!LeaveStream()) return;
   Service::Logger* const log = Service::GetDefaultLogger();
   if (closeStream) {
      TAVRIK_LOG(log, trivia, "ResponseCompleted(true)");
   } else {
      closeStream = !CanKeepAlive(_request);
      TAVRIK_LOG(log, trivia, "ResponseCompleted(false), request version %1, closeStream %2",
                 _request.GetHttpVersion(), closeStream);
   }
   if (!CanReuseStream(true)) closeStream = true;
   if (_response.SendRest([this, closeStream] { AnswerSent(closeStream); }))
      AnswerSent(closeStream);
}

// Any thread may answer, but only one of the pool can have the client waited for.
void HttpConnection::AnswerSent(bool closeStream) {
   if (!System::IsEnlisted() && _service->GetPool())
      return _service->GetPool()->ScheduleIOCompletion(
         nullptr, 0,
         [self = Ref(this), closeStream](Exception*, int) { self->AnswerSent(closeStream); });
   System::OutstandingWork work(std::move(_work));
   try {
      if (closeStream || !_service->IsServing()) return CloseAfterAnswer(_stream, std::move(work));
      if (_response.IsAuthenticated()) _stream->SetReadTimeout(_config->_authenticatedReadTimeout);
      HttpSvcImpl::AwaitRequest(_service, *_stream, _request.GetReadAhead());
   } catch (Exception const& error) {
      bool const isExpected = System::IsEnlisted() && System::GetThreadPool()->IsShuttingDown();
      if (!isExpected)
         TAVRIK_LOG(Service::HoldDefaultLogger(), error, "%1 Close or AsyncRead failed %2/%3:\n%4",
                    "ResponseCompleted", error.what(), typeid(error).name(),
                    static_cast<void*>(error.GetBacktrace()));
      _stream->Close();
   }
}

// Nobody holds the exchange any more, and no read is outstanding: that would hold it.
void HttpConnection::ResponseFreed() {
   Abort();
   Reset();
   Pool::Get().Return(this);  // another thread may have it already
}

void HttpConnection::Reset() {
   _work.End();
   _request.ResetStream(nullptr);
   _response.ResetStream(nullptr);
   _stream.Reset();
   _handlers.reset();
   _service.reset();
   _state = State::Free;
}

}
