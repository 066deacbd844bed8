#pragma once

#include <string>

#include <tavrik/ref.h>
#include <tavrik/soap/fault.h>
#include <tavrik/writer.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Soap {

// The answer to one call: it puts the envelope around what it is given. It ends with WriteReply or
// WriteFault, or, after Write, with FlushResponse or FlushFault. Any thread, one at a time.
//
// Long answers go out while they are written; Http::Response says when that waits, and when it
// throws because the client has left or stalls. Catch that in timers and work items. Once a part is
// out, the status stays 200 and Reset throws IOException: a handler that fails then throws, or
// Closes.
class TAVRIK_API Reply : public virtual Writer {
public:
   // XML text for the Body, as it is.
   void Write(char const* data, int length) override = 0;
   // Ends the connection at once.
   void Close() override = 0;

   // The node and the siblings after it, indented; null gives an empty Body. A SystemException at
   // the end of the envelope is only logged.
   virtual void WriteReply(Xml::Node* node) = 0;
   // With status 500. The actor may be empty, the detail null.
   virtual void WriteFault(FaultCode code, std::string const& faultString,
                           std::string const& faultActor, Xml::Node* detail) = 0;
   // An empty element, to be filled and given to WriteFault.
   virtual void CreateFaultDetailNode(Ref<Xml::ElementNode>& out) = 0;

   virtual void FlushResponse() = 0;  // status 200
   virtual void FlushFault() = 0;     // status 500
   // Drops what has been written.
   virtual void Reset() = 0;
};

}
