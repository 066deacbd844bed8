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
   // Closes the socket and lets go of the handlers. Requests that are being served are answered,
   // and then their connections are closed; an idle client's is closed with its next request.
   virtual void Stop() = 0;

   // The handler of every path that no other one serves; may be null. Like AddRequestHandler it
   // throws AlreadyInitializedException on a started service.
   virtual void SetRequestHandler(RequestHandler* handler) = 0;
   // Borrowed.
   virtual RequestHandler* GetRequestHandler() = 0;
   // Serves `path` and all below it, unless a longer path is registered: "/app" gets "/app",
   // "/app/x" and "/app?x", but not "/appx". Letters count as they are. A second handler takes the
   // place of the first. A path is no lock: "//app/x" isn't below it, and a document handler over
   // the same files serves that.
   virtual void AddRequestHandler(std::string const& path, RequestHandler* handler) = 0;

   // In microseconds; negative means no limit.
   virtual int64_t GetDefaultReadTimeout() const = 0;
   virtual int64_t GetDefaultWriteTimeout() const = 0;
   virtual int64_t GetAuthenticatedReadTimeout() const = 0;
   virtual int64_t GetAuthenticatedWriteTimeout() const = 0;
};

// The socket listens already. Log lines go to "<logger>.HTTPService"; a null logger stands for the
// default one. The application's configuration may hold, below "tavrik/http" (a value that does not
// convert throws):
//
//    readTimeoutMs, writeTimeoutMs   how long a client may keep us waiting: 45000. Negative, here
//                                    and below: for ever
//    authenticatedReadTimeoutMs      between two requests of a client that has logged in: for ever
//    authenticatedWriteTimeoutMs     for answers to such a client: 1800000
//    nonChunkingAgents               clients that know no chunks, and those that need to know the
//    agentsNeedingContentLength      length: extended regular expressions for all of "User-Agent"
//    maxBufferedResponseBytes        for the latter, whose answers are held back whole: 104857600.
//                                    The process keeps up to twice as much for slow clients
//    buffersize                      a block of an answer, in all services of the process: 102400
TAVRIK_API void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger,
                              Ref<HttpSvc>& out);

}
