/*
 * Declares the reply that SOAP handlers write to when the call came over HTTP. Handlers with XML
 * nodes use WriteReply or WriteFault, and those that produce text themselves use Write and finish
 * with one of the Flush methods.
 */
#pragma once

#include <tavrik/http/response.h>
#include <tavrik/service/logger.h>
#include <tavrik/soap/reply.h>

namespace Tavrik::Soap {

// What the head of every answer says: XML, not to be cached.
void SetXmlHead(Http::Response& response);

class HttpReplyImpl : public ObjectImpl, public virtual Reply {
public:
   // Begins the envelope. The response has had SetXmlHead.
   HttpReplyImpl(Http::Response* response, Service::Logger* logger);

   // The bytes land in the Body as they are, so the caller has to supply well-formed XML.
   void Write(char const* data, int length) override { _response->Write(data, length); }
   // Does not write the end of the envelope.
   void Close() override { _response->Close(); }
   void WriteReply(Xml::Node* node) override;
   void WriteFault(FaultCode code, std::string const& faultString, std::string const& faultActor,
                   Xml::Node* detail) override;
   void CreateFaultDetailNode(Ref<Xml::ElementNode>& out) override { Fault::CreateDetailNode(out); }
   void FlushResponse() override;
   void FlushFault() override;
   void Reset() override;

private:
   void BeginEnvelope();
   void EndEnvelope();
   void Trace(Xml::Node* node) const;

   // References, so that a handler that answers later still finds the response and the logger.
   Ref<Http::Response> const _response;
   Ref<Service::Logger> const _logger;
};

}
