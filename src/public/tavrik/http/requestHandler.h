#pragma once

#include <string>

#include <tavrik/api.h>
#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/service/logger.h>

namespace Tavrik::Http {

class Request;
class Response;

// Serves the requests below the path that it is registered for. The server calls it on its workers,
// several at once. A handler answers through the response and completes it, during the call or
// later: until then it holds a reference to the response. What it throws, during the call or in a
// functor of Request::AsyncRead, is logged and closes the connection. Only during the call, a
// NotSupportedException is answered with 501, and a MalformedHeaderException with 400.
class TAVRIK_API RequestHandler : public virtual Object {
public:
   virtual void HandleDelete(Request* request, Response* response) = 0;
   virtual void HandlePost(Request* request, Response* response) = 0;
   virtual void HandleHead(Request* request, Response* response) = 0;
   virtual void HandleGet(Request* request, Response* response) = 0;
   virtual void HandlePut(Request* request, Response* response) = 0;

   // Callbacks that answer GET and HEAD for single paths in place of a document handler; other
   // handlers may ignore them. Requests find `uri` in any letter case and with any query, but only
   // when it is registered in lower case and without one. The first callback of a URI stays until
   // it is unregistered. An empty one throws InvalidArgumentException.
   virtual void RegisterURIHandler(std::string const& uri,
                                   Functor<void, Request*, Response*> const& handler) = 0;
   virtual void UnregisterURIHandler(std::string const& uri) = 0;
   // False, and `handler` stays as it is, when there is none.
   virtual bool GetURIHandler(std::string const& uri,
                              Functor<void, Request*, Response*>& handler) = 0;
};

// The base of handlers that serve only some methods: all that they don't override are refused with
// 400 "Bad Request" and a warning. They derive from ObjectImpl as well, and implement the
// operations for callbacks themselves.
class TAVRIK_API RequestHandlerMixin : public virtual RequestHandler {
public:
   void HandleDelete(Request* request, Response* response) override;
   void HandlePost(Request* request, Response* response) override;
   void HandleHead(Request* request, Response* response) override;
   void HandleGet(Request* request, Response* response) override;
   void HandlePut(Request* request, Response* response) override;

protected:
   // Null stands for the default logger; without one, NotInitializedException is thrown.
   explicit RequestHandlerMixin(Service::Logger* logger = nullptr);
   ~RequestHandlerMixin() = default;

   Ref<Service::Logger> _logger;  // where refusals are logged
};

}
