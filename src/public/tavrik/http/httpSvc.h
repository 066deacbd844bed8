#pragma once

#include <cstdint>
#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik {

namespace Service {
class Logger;
}

namespace System {
class ServerSocket;
}

}

namespace Tavrik::Http {

class RequestHandler;

// An HTTP server on one listening socket. Set the handlers, then Start; Stop is for good. Any
// thread, but Start needs one that is enlisted in a thread pool.
class TAVRIK_API HttpSvc : public virtual Object {
public:
   // Throws when there is no socket, or when no handler was ever set. A started service ignores it.
   virtual void Start() = 0;
   // Closes the socket and lets go of the handlers. Requests that are being served are answered.
   virtual void Stop() = 0;

   // The handler of every path that no other one serves; may be null. Like AddRequestHandler it
   // throws AlreadyInitializedException on a started service.
   virtual void SetRequestHandler(RequestHandler* handler) = 0;
   // Borrowed.
   virtual RequestHandler* GetRequestHandler() = 0;
   // Serves `path` and all below it, unless a longer path is registered: "/app" gets "/app",
   // "/app/x" and "/app?x", but not "/appx". Letters count as they are. A second handler takes the
   // place of the first.
   virtual void AddRequestHandler(std::string const& path, RequestHandler* handler) = 0;

   // In microseconds; negative means no limit.
   virtual int64_t GetDefaultReadTimeout() const = 0;
   virtual int64_t GetDefaultWriteTimeout() const = 0;
   virtual int64_t GetAuthenticatedReadTimeout() const = 0;
   virtual int64_t GetAuthenticatedWriteTimeout() const = 0;
};

// Takes its settings from "tavrik/http" of the application's configuration, and throws when one of
// them does not convert. Its log lines go to "<logger>.HTTPService"; a null logger stands for the
// default one.
TAVRIK_API void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger,
                              Ref<HttpSvc>& out);

}
