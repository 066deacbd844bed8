#include "soap.h"

#include <tavrik/soap/bodyHandler.h>

using namespace Tavrik;

namespace {

constexpr char kNamespace[] = "urn:tavrik:agent";

// Clients may divide a text, and put parts of it into CDATA sections.
std::string TextOf(Xml::Node* parent) {
   std::string text;
   for (Xml::Node* node = parent->GetFirstChild(); node; node = node->GetNextSibling()) {
      if (auto* const part = dynamic_cast<Xml::TextNode*>(node))
         text += part->GetText();
      else if (node->GetNodeType() == Xml::CDataNodeType)
         text += TextOf(node);
   }
   return text;
}

Ref<Xml::ElementNode> MakeElement(char const* tag, Xml::Node* child) {
   Ref<Xml::ElementNode> element;
   Xml::CreateElementNode("", tag, element);
   element->AppendChild(child);
   return element;
}

class AgentCalls : public ObjectImpl, public virtual Soap::BodyHandler {
public:
   bool GetNamespace(std::string& out) override {
      out = kNamespace;
      return true;
   }
   bool GetVersionUri(std::string& out) override {
      out = "urn:tavrik:agent/1.0";
      return true;
   }

   void HandleBody(Xml::ElementNode* body, Soap::Reply* reply, Session*, RequestContext*) override {
      std::string uri;  // a call that names our version comes here from any namespace
      Xml::GetNamespace(body, uri);
      if (uri == kNamespace && body->GetTag() == "Echo")
         Echo(body, reply);
      else
         reply->WriteFault(Soap::FaultCode::Client, "Unknown operation", "", nullptr);
   }

private:
   static void Echo(Xml::ElementNode* call, Soap::Reply* reply) {
      Xml::ElementNode* const argument = call->GetChildElementByTag("text");
      std::string const text = argument ? TextOf(argument) : "";
      if (text.empty())
         return reply->WriteFault(Soap::FaultCode::Client, "Nothing to echo", "", nullptr);

      Ref<Xml::TextNode> content;
      Xml::CreateTextNode(content);
      content->SetText(text);
      auto const answer = MakeElement("EchoResponse", MakeElement("text", content.Get()).Get());
      answer->DefineAttribute("xmlns", kNamespace);
      reply->WriteReply(answer.Get());
   }
};

}

Ref<Soap::SoapSvc> MakeSoapService(Http::HttpSvc* server, Service::Config::View& settings) {
   Ref<Soap::SoapSvc> service;
   if (std::string wsdlRoot; settings.Get("wsdlRoot", &wsdlRoot))
      Soap::CreateSoapSvcOnHttp(nullptr, server, wsdlRoot, service);
   else
      Soap::CreateSoapSvcOnHttp(nullptr, server, service);
   service->AddBodyHandler(MakeRef<AgentCalls>().Get());
   return service;
}
