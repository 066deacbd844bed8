/*
 * Holds a document's root and what is written before it, and creates empty nodes for callers that
 * know only the interfaces. Writing goes from the declaration through the comment to the root,
 * whose nodes write themselves. A parsed encoding comes in through SetParsedEncoding, so that a
 * document can tell what its source declared and yet be written as UTF-8.
 */
#include <tavrik/xml/document.h>

#include <strings.h>

#include <tavrik/formatter.h>

#include "main/xml/nodeImpl.h"
#include "main/xml/parsedEncoding.h"

namespace Tavrik::Xml {

namespace {

class DocumentImpl : public ObjectImpl, public virtual Document {
public:
   ElementNode* GetRoot() override { return _root.Get(); }
   void SetRoot(ElementNode* root) override { _root.Reset(root); }
   std::string GetXMLVersion() override { return _version; }
   void SetXMLVersion(std::string const& version) override { _version = version; }
   std::string GetEncoding() override { return _encoding; }
   void SetEncoding(std::string const& encoding) override {
      _encoding = _declaredEncoding = encoding;
   }
   // With "ISO-8859-1", GetEncoding gives that name, but the written declaration says UTF-8. An
   // empty encoding stays empty, and "utf-8" keeps its spelling.
   void SetParsedEncoding(std::string const& encoding) {
      SetEncoding(encoding);
      if (!encoding.empty() && strcasecmp(encoding.c_str(), "UTF-8") != 0)
         _declaredEncoding = "UTF-8";
   }
   std::string GetComment() override { return _comment; }
   void SetComment(std::string const& comment) override { _comment = comment; }
   void WriteDocument(Writer* out) override { WriteDocument(out, false); }
   void PrettyWriteDocument(Writer* out) override { WriteDocument(out, true); }

private:
   void WriteDocument(Writer* out, bool pretty) {
      // Without a root nothing is written, not even the declaration.
      if (!_root) return;
      // An encoding without a version isn't written, since XML requires the version in a
      // declaration.
      if (!_version.empty()) {
         MessageFormatter::Print(out, "<?xml version=\"%1\"", _version);
         if (!_encoding.empty())
            MessageFormatter::Print(out, " encoding=\"%1\"", _declaredEncoding);
         out->Write("?>\n", 3);
      }
      // The comment is an argument of the format, so a "%1" in it stays as it is.
      if (!_comment.empty()) MessageFormatter::Print(out, "<!-- %1 -->\n", _comment);
      NarrowToType<ElementNodeImpl>(_root.Get())->WriteNode(out, pretty ? 0 : -1);
   }

   Ref<ElementNode> _root;
   std::string _version;
   std::string _encoding;
   std::string _declaredEncoding;  // when the document is written
   std::string _comment;
};

}

void CreateDocument(Ref<Document>& out) {
   out = MakeRef<DocumentImpl>();
}

void SetParsedEncoding(Document* document, std::string const& encoding) {
   // The setter isn't in the interface, so the document must come from CreateDocument.
   NarrowToType<DocumentImpl>(document)->SetParsedEncoding(encoding);
}

void CreateElementNode(std::string const& prefix, std::string const& tag, Ref<ElementNode>& out) {
   auto element = MakeRef<ElementNodeImpl>();
   element->SetName(prefix, tag);
   out = element;
}

void CreateTextNode(Ref<TextNode>& out) {
   out = MakeRef<TextNodeImpl>();
}

void CreateCDataNode(Ref<CDataNode>& out) {
   out = MakeRef<CDataNodeImpl>();
}

void CreateCommentNode(Ref<CommentNode>& out) {
   out = MakeRef<CommentNodeImpl>();
}

void CreateProcessingInstructionNode(Ref<ProcessingInstructionNode>& out) {
   out = MakeRef<ProcessingInstructionNodeImpl>();
}

}
