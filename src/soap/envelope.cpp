/*
 * Parses a SOAP request into a tree and finds the Header, the first element of the Body and that
 * element's namespace. ParseSoapBody gets its tree from ParseDocument, which leases a parser from
 * the pool of the current processor. DepthLimit sits between that parser and the tree's builder
 * and stops a document that is nested too deeply while it is still being read. XML errors and a
 * missing or empty Body come out as InvalidRequestException, while other exceptions from the
 * reader pass through.
 */
#include "soap/envelope.h"

#include <tavrik/soap/bodyHandler.h>
#include <tavrik/xml/parserPool.h>

#include "system/perProcessor.h"

namespace Tavrik::Soap {

namespace {

// Stands in front of the tree's builder. Handlers may recurse on a worker's small stack, and the
// indentation of a tree grows with the square of its depth.
class DepthLimit final : public Xml::XMLHandler, public ObjectImpl {
public:
   explicit DepthLimit(XMLHandler* builder) : _builder(builder) {}

   void StartNewDocument(Ref<Object>& result) override {
      // A parse that was broken off leaves the count above zero, and the parser is used again, so
      // the count starts over with each document.
      _depth = 0;
      _builder->StartNewDocument(result);
   }
   void OnStartElement(std::string const& name, int line, int column,
                       char const** attributes) override {
      // The root is at depth 1, so an element at depth 1000 is accepted and one at 1001 throws
      // before the builder has made a node for it.
      if (++_depth > kMaxDepth) throw Xml::XMLParseException("document nested too deeply", line);
      _builder->OnStartElement(name, line, column, attributes);
   }
   void OnEndElement(std::string const& name) override {
      _depth--;
      _builder->OnEndElement(name);
   }

   void OnXMLDeclaration(std::string const& version, std::string const& encoding) override {
      _builder->OnXMLDeclaration(version, encoding);
   }
   void OnProcessingInstruction(std::string const& target, std::string const& data) override {
      _builder->OnProcessingInstruction(target, data);
   }
   void OnStartCData() override { _builder->OnStartCData(); }
   void OnEndCData() override { _builder->OnEndCData(); }
   void OnComment(std::string const& text) override { _builder->OnComment(text); }
   void OnCharacters(std::string const& text) override { _builder->OnCharacters(text); }

private:
   static constexpr int kMaxDepth = 1000;

   Ref<XMLHandler> const _builder;
   int _depth = 0;
};

// Its parsers keep their DepthLimit, so it is nobody else's. One for each processor: a parser that
// has last worked on another one is much slower.
Xml::XMLParserPool* GetXmlParserPool() {
   // Made once, on the first call, and not deleted, so threads that still run at exit find the
   // pools intact.
   static auto* const pools = [] {
      auto* const made = new System::PerProcessor<Ref<Xml::XMLParserPool>>;
      for (Ref<Xml::XMLParserPool>& pool : made->GetAll()) Xml::CreateXMLParserPool(pool);
      return made;
   }();
   return pools->Get().Get();
}

Ref<Xml::Document> ParseDocument(Reader* reader) {
   Ref<Xml::XMLParserPool::ParserLease> lease;
   GetXmlParserPool()->GetParserLease(lease);
   Xml::XMLParser& parser = *lease->parser;
   // A leased parser may have been here before. Without this test each lease would wrap the
   // handler once more, and every event would pass through a growing chain.
   if (!dynamic_cast<DepthLimit*>(parser.GetXMLHandler()))
      parser.SetXMLHandler(MakeRef<DepthLimit>(parser.GetXMLHandler()).Get());

   Ref<Object> result;
   try {
      parser.Parse(reader, result);
   } catch (Xml::XMLParseException const& error) {
      // The caller answers this exception as a bad request, so the line number has to be in the
      // text to reach the log.
      throw InvalidRequestException("at line number " + std::to_string(error.GetLineNumber()) +
                                    ", " + error.what());
   }
   return NarrowToType<Xml::Document>(result.Get());
}

}

Envelope ParseSoapBody(Reader* reader) {
   // The document is held before the plain node pointers are taken, since they are valid just as
   // long as it is.
   Envelope envelope{ParseDocument(reader)};
   Xml::ElementNode* const root = envelope.document->GetRoot();
   envelope.header = root->GetChildElementByTag("Header");
   Xml::ElementNode* const body = root->GetChildElementByTag("Body");
   if (!body) throw InvalidRequestException("SOAP envelope missing Body element");

   Xml::Node* first = body->GetFirstChild();  // GetFirstChildElement would pass over a nil one
   while (first && first->GetNodeType() != Xml::ElementNodeType) first = first->GetNextSibling();
   // A Body with nothing but white space or comments ends here too.
   if (!first) throw InvalidRequestException("SOAP Body is empty");
   envelope.bodyElement = NarrowToType<Xml::ElementNode>(first);
   Xml::GetNamespace(envelope.bodyElement, envelope.bodyNamespace);
   return envelope;
}

}
