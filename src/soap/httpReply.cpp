/*
 * Writes a SOAP answer to an HTTP response, between a fixed opening and a fixed end of the
 * envelope. The constructor writes the opening, so a handler adds just the content of the Body.
 * WriteReply, WriteFault, FlushResponse and FlushFault each write the end and complete the
 * response, so one of them is called once, as the last step. Reset goes back to the state after
 * construction.
 */
#include "soap/httpReply.h"

#include <string_view>

#include <tavrik/http/responseCode.h>
#include <tavrik/system/systemException.h>

#include "main/logger/loggedText.h"

namespace Tavrik::Soap {

static constexpr std::string_view kEnvelopeBegin =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
   " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
   "<soapenv:Body>\n";
static constexpr std::string_view kEnvelopeEnd = "\n</soapenv:Body>\n</soapenv:Envelope>";

void SetXmlHead(Http::Response& response) {
   response.SetCacheResponse(false);
   response.SetContentType("text/xml", "utf-8");
}

HttpReplyImpl::HttpReplyImpl(Http::Response* response, Service::Logger* logger)
   : _response(response), _logger(logger) {
   BeginEnvelope();
}

void HttpReplyImpl::BeginEnvelope() {
   _response->Write(kEnvelopeBegin.data(), kEnvelopeBegin.size());
}

void HttpReplyImpl::EndEnvelope() {
   _response->Write(kEnvelopeEnd.data(), kEnvelopeEnd.size());
   _response->Complete();
}

void HttpReplyImpl::Trace(Xml::Node* node) const {
   TAVRIK_LOG(_logger, trivia, "Soap reply body:\n%1", node);
}

// Writes the node and the siblings after it, so several elements can go into one Body. Null adds
// nothing and just ends the envelope.
void HttpReplyImpl::WriteReply(Xml::Node* node) {
   for (; node; node = node->GetNextSibling()) {
      node->PrettyWriteNode(_response.Get());
      Trace(node);
   }
   // A system error at the end is logged and goes no further, because the answer has been written
   // by then. Errors from writing the nodes above do reach the caller.
   try {
      EndEnvelope();
   } catch (SystemException const& error) {
      TAVRIK_LOG(_logger, verbose, "Failed to write reply to connection; %1", error.what());
   }
}

void HttpReplyImpl::WriteFault(FaultCode code, std::string const& faultString,
                               std::string const& faultActor, Xml::Node* detail) {
   Ref<Xml::Node> fault;
   Fault::CreateFaultNode(code, faultString, faultActor, detail, fault);
   _response->SetStatusCode(Http::ResponseCode::InternalServerError);
   fault->PrettyWriteNode(_response.Get());
   // The text may repeat what the client has sent, line breaks included.
   Xml::Node* const text = fault->GetChildElementByTag("faultstring")->GetFirstChild();
   // The client's copy is already written, so this changes just the tree that the trace prints.
   NarrowToType<Xml::TextNode>(text)->SetText(LoggedText(faultString));
   Trace(fault.Get());
   WriteReply(nullptr);  // ends the envelope
}

void HttpReplyImpl::FlushResponse() {
   _response->SetStatusCode(Http::ResponseCode::Ok);
   EndEnvelope();
}

void HttpReplyImpl::FlushFault() {
   _response->SetStatusCode(Http::ResponseCode::InternalServerError);
   EndEnvelope();
}

void HttpReplyImpl::Reset() {
   _response->Reset();
   // The head is set again before the envelope begins, in the same order as for a new reply.
   SetXmlHead(*_response);
   BeginEnvelope();
}

}
