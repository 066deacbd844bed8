#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/object.h>
#include <tavrik/requestContext.h>
#include <tavrik/session.h>
#include <tavrik/soap/reply.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Soap {

// A request that is no usable envelope. It is logged and answered with 400.
TAVRIK_EXCEPTION(InvalidRequestException, Exception, "");

// The application's side of SOAP calls. A call goes to the handler of its version URI, and without
// a version to that of its body's namespace. The version is the text of the Header entry
// "versionURI" in the body's namespace, or else the field SOAPAction: which therefore names a
// version, not an operation.
class TAVRIK_API BodyHandler : public virtual Object {
public:
   // Runs on a worker, beside other calls: the default pool runs ten at once. `body` is the first
   // element in the Body, at most 1,000 levels deep with its envelope; `context` has the Header's
   // entries under their tags, the last of equal ones, and the user agent.
   //
   // To answer later, keep the reply, and the context too: it holds the request's tree. A handler
   // that neither answers nor keeps the reply closes the connection. What it throws is logged and
   // answered with 500, or breaks off an answer that is under way.
   virtual void HandleBody(Xml::ElementNode* body, Reply* reply, Session* session,
                           RequestContext* context) = 0;

   // False when the handler has none.
   virtual bool GetNamespace(std::string& out) = 0;
   virtual bool GetVersionUri(std::string& out) = 0;
};

// An empty context, for calling a handler without a request.
TAVRIK_API void CreateSoapRequestContext(Ref<RequestContext>& out);

}
