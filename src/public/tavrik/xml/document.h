#pragma once

#include <map>
#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>
#include <tavrik/xml/node.h>

namespace Tavrik::Xml {

// A name such as "soap:Body" is kept as its prefix, "soap", and its tag, "Body". Attributes keep
// their names whole.
class TAVRIK_API ElementNode : public virtual Node {
public:
   virtual std::string GetPrefix() = 0;
   virtual void SetPrefix(std::string const& prefix) = 0;
   virtual std::string GetTag() = 0;
   virtual void SetTag(std::string const& tag) = 0;
   // Where the parser met the start tag: lines count from 1, columns from 0. Both are -1 for an
   // element that was not parsed.
   virtual int GetLineNumber() = 0;
   virtual int GetColumnNumber() = 0;
   // False, with `value` left alone, when there is no such attribute.
   virtual bool GetAttribute(std::string const& name, std::string& value) = 0;
   // Replaces what `out` holds.
   virtual void GetAttributes(std::map<std::string, std::string>& out) = 0;
   // Adds the attribute or changes its value.
   virtual void DefineAttribute(std::string const& name, std::string const& value) = 0;
};

class TAVRIK_API TextNode : public virtual Node {
public:
   virtual std::string GetText() = 0;
   virtual void SetText(std::string const& text) = 0;
};

// Its content are its children, text nodes.
class TAVRIK_API CDataNode : public virtual Node {};

class TAVRIK_API CommentNode : public virtual Node {
public:
   virtual std::string GetComment() = 0;
   virtual void SetComment(std::string const& comment) = 0;
};

class TAVRIK_API ProcessingInstructionNode : public virtual Node {
public:
   virtual std::string GetTarget() = 0;
   virtual void SetTarget(std::string const& target) = 0;
   virtual std::string GetData() = 0;
   virtual void SetData(std::string const& data) = 0;
};

// Owns the root element, which has no parent.
class TAVRIK_API Document : public virtual Object {
public:
   virtual ElementNode* GetRoot() = 0;
   virtual void SetRoot(ElementNode* root) = 0;
   virtual std::string GetXMLVersion() = 0;
   virtual void SetXMLVersion(std::string const& version) = 0;
   virtual std::string GetEncoding() = 0;
   virtual void SetEncoding(std::string const& encoding) = 0;
   // Written in front of the root. The parser sets none.
   virtual std::string GetComment() = 0;
   virtual void SetComment(std::string const& comment) = 0;
   // A document without a root writes nothing, one without an XML version no declaration. No line
   // feed follows the root.
   virtual void WriteDocument(Writer* out) = 0;
   virtual void PrettyWriteDocument(Writer* out) = 0;
};

TAVRIK_API void CreateDocument(Ref<Document>& out);
TAVRIK_API void CreateElementNode(std::string const& prefix, std::string const& tag,
                                  Ref<ElementNode>& out);
TAVRIK_API void CreateTextNode(Ref<TextNode>& out);
TAVRIK_API void CreateCDataNode(Ref<CDataNode>& out);
TAVRIK_API void CreateCommentNode(Ref<CommentNode>& out);
TAVRIK_API void CreateProcessingInstructionNode(Ref<ProcessingInstructionNode>& out);

// The namespace that the element's prefix, or the lack of one, stands for. The declaration may be
// on any element above it, so these must still be alive. False, with `uri` left alone, without one.
TAVRIK_API bool GetNamespace(ElementNode* element, std::string& uri);

// Whether "xsi:nil" or "xsi:null" says "true" or "1".
TAVRIK_API bool IsNil(ElementNode* element);

// These pass over elements that are nil as if they weren't there, and over all other nodes. A null
// node gives null.
TAVRIK_API ElementNode* GetFirstSiblingElement(Node* node);  // `node` itself or one after it
TAVRIK_API ElementNode* GetNextSiblingElement(Node* node);
TAVRIK_API ElementNode* GetFirstChildElement(Node* node);

// The text or attribute at a path of tags that begins with the element's own: "agent/server/port",
// "agent/server/@name". "*" stands for any tag. Each step takes the first element that fits; the
// text must be the last element's first child. False, with `value` left alone, when there is none.
TAVRIK_API bool EvaluateSimplePath(ElementNode* element, std::string const& path,
                                   std::string& value);
TAVRIK_API bool EvaluateSimplePath(Document* document, std::string const& path, std::string& value);

// Writes two blanks for each level and returns the next level. A negative level, which stands for
// text without indentation, writes nothing and returns -1.
TAVRIK_API int WriteIndent(Writer* out, int level);

// Writes character data so that a parser reads back the same text. Only control characters, which
// XML has no form for, come back as written here: "%" and two hexadecimal digits.
TAVRIK_API void WriteText(Writer* out, std::string const& text);

}
