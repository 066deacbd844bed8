#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::Service {
class Logger;
}

namespace Tavrik::Http {
class HttpSvc;
}

namespace Tavrik::Soap {

class BodyHandler;

// Answers SOAP 1.1 calls on an HTTP server. Add the handlers, then Start: from then on calls read
// their tables without a lock. Stop is for good: a second one does nothing, and the other
// operations throw InvalidStateException. Dropping the service doesn't stop the server.
class TAVRIK_API SoapSvc : public virtual Object {
public:
   // Files the handler under its namespace, then under its version URI, as far as it has them.
   // AlreadyExistsException when one is taken; the namespace stays filed when it is the version.
   virtual void AddBodyHandler(BodyHandler* handler) = 0;
   // For the calls in the handler's namespace whose SOAPAction names an unknown version.
   // AlreadyExistsException when the namespace has such a handler.
   virtual void AddDefaultVersionUriBodyHandler(BodyHandler* handler) = 0;

   // Starts the server, so the thread is enlisted in a thread pool. Before that it sets the limits
   // of all SOAP sessions of the process, from "tavrik/soap":
   //
   //    sessionTimeout    minutes from a session's creation to its end: 30. 0 or less is ignored
   //    maxSessionCount   500; 0 or less: no limit
   virtual void Start() = 0;
   // Stops the server. Any thread.
   virtual void Stop() = 0;
};

// Makes the service the default handler of the server, which is not started yet: each POST that no
// other handler serves is a call. GET is answered with 501; HEAD, PUT and DELETE with 400. A null
// logger stands for the default one. Reads, below "tavrik/soap" (a value that does not convert
// throws):
//
//    doPendedPostBodyReads    false: a body is read before a worker gets the call. It has a
//                             Content-Length of at most 2,000,000 (else 413; in chunks: 400).
//                             True: any body, and the worker waits for it
//    enableChunkedResponses   whether Response::SetChunkedEncodingAllowed is called: true
TAVRIK_API void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* server,
                                    Ref<SoapSvc>& out);
// GET serves the files below `documentRoot` as XML; "/x?wsdl" stands for "/x.wsdl".
// NotFoundException when that is no directory.
TAVRIK_API void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* server,
                                    std::string const& documentRoot, Ref<SoapSvc>& out);

}
