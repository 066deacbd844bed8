#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/object.h>
#include <tavrik/reader.h>
#include <tavrik/ref.h>

namespace Tavrik::Xml {

// The text is not well-formed, or expands its entities beyond all measure.
class TAVRIK_API XMLParseException : public Exception {
public:
   TAVRIK_INLINE XMLParseException(std::string const& message, int lineNumber)
      : Exception(message), _lineNumber(lineNumber) {}
   // Where parsing stopped.
   int GetLineNumber() const { return _lineNumber; }
   TAVRIK_EXCEPTION_MEMBERS(XMLParseException)

private:
   int _lineNumber;
};

// Receives what a parser reads, as UTF-8. What it throws ends the parse and leaves Parse unchanged.
class TAVRIK_API XMLHandler : public virtual Object {
public:
   // The parser passes over processing instructions.
   virtual void OnProcessingInstruction(std::string const& target, std::string const& data) = 0;
   // `attributes` are name, value, name, value..., ended by a null pointer.
   virtual void OnStartElement(std::string const& name, int line, int column,
                               char const** attributes) = 0;
   virtual void OnEndElement(std::string const& name) = 0;
   virtual void OnStartCData() = 0;
   virtual void OnEndCData() = 0;
   virtual void OnComment(std::string const& text) = 0;
   // One run of text may come in many calls.
   virtual void OnCharacters(std::string const& text) = 0;
   // What the declaration doesn't name is empty.
   virtual void OnXMLDeclaration(std::string const& version, std::string const& encoding) = 0;
   // Comes before all others. `result` is what Parse gives its caller.
   virtual void StartNewDocument(Ref<Object>& result) = 0;
   virtual ~XMLHandler() = default;
};

// Reads one document after another, whatever became of the one before. One thread at a time.
class TAVRIK_API XMLParser : public virtual Object {
public:
   // Reads to the end. Throws XMLParseException, and what the reader throws; `result` then holds
   // the part that was read.
   virtual void Parse(Reader* in, Ref<Object>& result) = 0;
   virtual void Parse(std::string const& text, Ref<Object>& result) = 0;
   virtual void SetXMLHandler(XMLHandler* handler) = 0;
   virtual XMLHandler* GetXMLHandler() = 0;
};

TAVRIK_API void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out);

// Builds a tree: the result of Parse is a Document (NarrowToType<Document>). White space between
// elements becomes text nodes. Processing instructions, and comments outside the root, are dropped.
TAVRIK_API void CreateXMLDocumentHandler(Ref<XMLHandler>& out);

}
