/*
 * Builds the XML nodes of a SOAP fault and reads such a fault back into its parts. Both directions
 * share one table of code texts: a FaultCode is the index when writing, and the index of the text
 * that was found becomes the FaultCode when reading.
 */
#include <tavrik/soap/fault.h>

#include <algorithm>
#include <array>

#include <tavrik/assert.h>

namespace Tavrik::Soap::Fault {

// In the order of FaultCode.
static constexpr std::array kCodeTexts = {"ClientFaultCode", "ServerFaultCode",
                                          "MustUnderstandFaultCode", "VersionMismatchFaultCode"};

// The text becomes a node of its own below the new element. HttpReplyImpl::WriteFault counts on
// this when it takes the first child of faultstring.
static void AppendTextElement(Xml::Node& parent, char const* tag, std::string const& text) {
   Ref<Xml::TextNode> content;
   Xml::CreateTextNode(content);
   content->SetText(text);
   Ref<Xml::ElementNode> element;
   Xml::CreateElementNode("", tag, element);
   element->AppendChild(content.Get());
   parent.AppendChild(element.Get());
}

void CreateFaultNode(FaultCode code, std::string const& faultString, std::string const& faultActor,
                     Xml::Node* detail, Ref<Xml::Node>& out) {
   Ref<Xml::ElementNode> fault;
   Xml::CreateElementNode("soapenv", "Fault", fault);
   // A code beyond the table gives an empty faultcode instead of a read past its end.
   AppendTextElement(*fault, "faultcode", size_t(code) < kCodeTexts.size() ? kCodeTexts[code] : "");
   AppendTextElement(*fault, "faultstring", faultString);
   // The actor is left out when empty, but faultstring is written even then, so that element can
   // be relied on.
   if (!faultActor.empty()) AppendTextElement(*fault, "faultactor", faultActor);
   if (detail) fault->AppendChild(detail);
   out = fault;
}

void CreateDetailNode(Ref<Xml::ElementNode>& out) {
   Xml::CreateElementNode("", "detail", out);
}

static std::string TextOfChild(Xml::ElementNode* fault, std::string const& tag) {
   std::string text;
   Xml::EvaluateSimplePath(fault, "*/" + tag, text);
   return text;
}

void ParseFaultNode(Xml::ElementNode* faultNd, FaultCode& code, std::string& faultString,
                    std::string& faultActor, Ref<Xml::Node>& detail) {
   TAVRIK_ASSERT(faultNd->GetTag() == "Fault");
   // Without a faultcode the caller's value of code stays as it was. An unknown text throws before
   // the other results are set.
   if (std::string const text = TextOfChild(faultNd, "faultcode"); !text.empty()) {
      auto const known = std::find(kCodeTexts.begin(), kCodeTexts.end(), text);
      if (known == kCodeTexts.end()) throw InvalidResponseException(text);
      // "MustUnderstandFaultCode" is found at index 2 and so becomes FaultCode(2).
      code = FaultCode(known - kCodeTexts.begin());
   }
   faultString = TextOfChild(faultNd, "faultstring");
   faultActor = TextOfChild(faultNd, "faultactor");
   detail.Reset(faultNd->GetChildElementByTag("detail"));
}

}
