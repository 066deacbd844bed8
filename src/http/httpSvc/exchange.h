#pragma once

#include <tavrik/object.h>

#include "http/httpSvc/clientCapabilities.h"
#include "http/httpSvc/httpSvcConfig.h"

namespace Tavrik::Http {

// What a request and its response need of the exchange that they are halves of. They have no
// reference count of their own: whoever holds one of them holds the exchange.
class Exchange : public virtual Object {
public:
   virtual HttpSvcConfig const& GetHttpSvcConfig() const = 0;
   virtual void GetClientCapabilities(ClientCapabilities& out) = 0;
   // The answer has no body, whatever the handler writes.
   virtual bool IsHeadRequest() const = 0;
   // The request has a body, and the client may not have begun to send it.
   virtual bool IsBodyHeldBack() const = 0;
   // False when it is certain that the stream can carry no other request. `isAnswered`: the last
   // block of the response is due, and nobody will read the rest of the request's body.
   virtual bool CanReuseStream(bool isAnswered) = 0;

   // The answer is out. The stream goes on to the next request, or is closed.
   virtual void ResponseCompleted(bool closeStream) = 0;
   // There is no whole answer: closes the stream at once. Nothing happens after the first of these
   // calls.
   virtual void Abort() = 0;
   // What went on after a wait for the client has failed, and no caller is left to be told: aborts,
   // and logs the failure as one during the handler's call.
   virtual void HandlerFailed(Exception const& failure) = 0;
};

}
