#include <tavrik/xml/document.h>
#include <tavrik/xml/parser.h>

#include "main/xml/nodeImpl.h"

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
      _document->SetEncoding(encoding);
   }

   void OnStartElement(std::string const& name, int line, int column,
                       char const** attributes) override {
      auto element = MakeRef<ElementNodeImpl>(line, column);
      size_t const colon = name.find(':');
      if (colon == name.npos) {
         element->SetTag(name);
      } else {
         element->SetPrefix(name.substr(0, colon));
         element->SetTag(name.substr(colon + 1));
      }
      for (; attributes[0] && attributes[1]; attributes += 2)
         element->DefineAttribute(attributes[0], attributes[1]);
      if (!_open) _document->SetRoot(element.Get());
      Open(element);
   }

   void OnEndElement(std::string const&) override { Close(); }

   void OnStartCData() override { Open(MakeRef<CDataNodeImpl>()); }
   void OnEndCData() override { Close(); }

   void OnComment(std::string const& text) override {
      if (!_open) return;
      auto comment = MakeRef<CommentNodeImpl>();
      comment->SetComment(text);
      _open->Adopt(comment);
   }

   void OnCharacters(std::string const& text) override {
      NodeImpl* last = _open->GetLastChild();
      if (!last || last->GetNodeType() != TextNodeType) {
         _open->Adopt(MakeRef<TextNodeImpl>());
         last = _open->GetLastChild();
      }
      static_cast<TextNodeImpl*>(last)->AppendText(text);
   }

   void OnProcessingInstruction(std::string const&, std::string const&) override {}

private:
   void Open(Ref<NodeImpl> const& node) {
      if (_open) _open->Adopt(node);
      _open = node.Get();
   }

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
