/*
 * Gives handlers a default answer for the methods they don't override: 400 Bad Request and a
 * warning in the log. Each default only passes its method's name on to one shared function, which
 * gets rid of the request's body before it answers.
 */
#include <tavrik/http/requestHandler.h>

#include <tavrik/http/request.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>

#include "http/http/discardBody.h"
#include "http/http/httpHeaderConstants.h"
#include "main/logger/loggedText.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Http {

static void HandleUnimplementedMethod(Request* request, Response* response, char const* method,
                                      Ref<Service::Logger> const& logger) {
   // The lambda may run after this function has returned, so it holds references to request and
   // response. The method is kept as a bare pointer, which works because the names are constants
   // that live as long as the program.
   DiscardBody(
      request, response,
      [request = Ref<Request>(request), response = Ref<Response>(response), method, logger](bool) {
         response->SendError(ResponseCode::BadRequest);
         // One limit serves all methods and handlers. It holds back only the warning, since the
         // error has been sent by then.
         static constinit System::LineLimit limit(System::LineLimit::kSeveral);
         if (limit.IsDue())
            TAVRIK_LOG(logger, warning, "%1: HTTP method %2 not supported for URI %3",
                       "UnimplementedRequestHandler", method, LoggedText(request->GetPath()));
      });
}

// A null logger selects the default one, so the methods can use _logger unchecked.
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
