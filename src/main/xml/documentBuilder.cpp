/*
 * Builds a document tree from the events of an XML parser. Events work on the innermost open node:
 * a start adds a child and goes down into it, an end goes back to its parent. StartNewDocument has
 * to come first, as it makes the document and leaves no node open.
 */
#include <tavrik/xml/document.h>
#include <tavrik/xml/parser.h>

#include "main/xml/nodeImpl.h"
#include "main/xml/parsedEncoding.h"

namespace Tavrik::Xml {

namespace {

class XMLDocHandlerImpl : public XMLHandler, public ObjectImpl {
public:
   void StartNewDocument(Ref<Object>& result) override {
      Ref<Document> document;
      CreateDocument(document);
      _document = document.Get();
      _open = nullptr;
      result = document;
   }

   void OnXMLDeclaration(std::string const& version, std::string const& encoding) override {
      _document->SetXMLVersion(version);
      SetParsedEncoding(_document, encoding);
   }

   void OnStartElement(std::string const& name, int line, int column,
                       char const** attributes) override {
      auto* element = new ElementNodeImpl(line, column);
      // With nothing open this is the root. SetRoot or Adopt takes the first reference, so the
      // element is owned before its name and attributes are set.
      if (!_open) _document->SetRoot(element);
      Open(element);
      element->SetName(name);
      for (; attributes[0] && attributes[1]; attributes += 2)
         element->DefineAttribute(attributes[0], attributes[1]);
   }

   void OnEndElement(std::string const&) override { Close(); }

   void OnStartCData() override { Open(new CDataNodeImpl()); }
   void OnEndCData() override { Close(); }

   void OnComment(std::string const& text) override {
      // A comment before or after the root is dropped, as nothing is open there.
      if (_open) _open->Adopt(new CommentNodeImpl())->SetComment(text);
   }

   void OnCharacters(std::string const& text) override {
      NodeImpl* last = _open->GetLastChild();
      // A parser may give one text in pieces. They are joined unless another node came between, so
      // text, a comment and more text make three nodes.
      bool const goesOn = last && last->GetNodeType() == TextNodeType;
      auto* node = goesOn ? static_cast<TextNodeImpl*>(last) : _open->Adopt(new TextNodeImpl());
      node->AppendText(text);
   }

   void OnProcessingInstruction(std::string const&, std::string const&) override {}

private:
   void Open(NodeImpl* node) {
      if (_open) _open->Adopt(node);
      _open = node;
   }
   // Null again once the root is closed.
   void Close() { _open = _open->GetParent(); }

   // Both are held by the result of the parse.
   Document* _document = nullptr;
   NodeImpl* _open = nullptr;
};

}

void CreateXMLDocumentHandler(Ref<XMLHandler>& out) {
   out = MakeRef<XMLDocHandlerImpl>();
}

}
