#include <tavrik/http/requestHandler.h>

#include <tavrik/http/request.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/system/clock.h>

#include "http/http/httpHeaderConstants.h"
#include "http/http/loggedText.h"

namespace Tavrik::Http {

namespace {

constexpr size_t kMaxDropped = 256 * 1024;
constexpr int64_t kMaxDropTime = 1'000'000;

// Answers once the request's body has been read: a client that is still sending might not look for
// an answer. It holds no thread meanwhile, and is patient within limits.
class Refusal : public ObjectImpl {
public:
   explicit Refusal(Response* response) : _response(response) {}

   void DropBody(Request* request) {
      request->AsyncRead(_dropped, sizeof _dropped, MakeFunctor(this, &Refusal::BodyRead));
   }

private:
   void BodyRead(Request* request, Exception* error, unsigned int size) {
      _size += size;
      if (error) {
         _response->Close();
      } else if (size > 0 && _size < kMaxDropped && System::GetMonotonicTime() < _deadline) {
         DropBody(request);
      } else {
         _response->SendError(ResponseCode::BadRequest);
      }
   }

   Ref<Response> const _response;
   int64_t const _deadline = System::GetMonotonicTime() + kMaxDropTime;
   size_t _size = 0;
   char _dropped[1024];
};

void HandleUnimplementedMethod(Request* request, Response* response, char const* method,
                               Ref<Service::Logger> const& logger) {
   TAVRIK_LOG(logger, warning, "%1: HTTP method %2 not supported for URI %3",
              "UnimplementedRequestHandler", method, LoggedText(request->GetPath()));
   if (request->IsContinueExpected()) {
      response->SendError(ResponseCode::BadRequest);
   } else {
      MakeRef<Refusal>(response)->DropBody(request);
   }
}

}

RequestHandlerMixin::RequestHandlerMixin(Service::Logger* logger)
   : _logger(logger ? logger : Service::GetDefaultLogger()) {}

void RequestHandlerMixin::HandleDelete(Request* request, Response* response) {
   HandleUnimplementedMethod(request, response, HttpHeaderConstants::kDelete, _logger);
}

void RequestHandlerMixin::HandlePost(Request* request, Response* response) {
   HandleUnimplementedMethod(request, response, HttpHeaderConstants::kPost, _logger);
}

void RequestHandlerMixin::HandleHead(Request* request, Response* response) {
   HandleUnimplementedMethod(request, response, HttpHeaderConstants::kHead, _logger);
}

void RequestHandlerMixin::HandleGet(Request* request, Response* response) {
   HandleUnimplementedMethod(request, response, HttpHeaderConstants::kGet, _logger);
}

void RequestHandlerMixin::HandlePut(Request* request, Response* response) {
   HandleUnimplementedMethod(request, response, HttpHeaderConstants::kPut, _logger);
}

}
