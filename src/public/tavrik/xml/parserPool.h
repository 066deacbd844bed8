#pragma once

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/xml/parser.h>

namespace Tavrik::Xml {

// Lends out parsers that build documents, for services that parse on many threads. Any thread. It
// keeps every parser that comes back.
class TAVRIK_API XMLParserPool : public virtual Object {
public:
   class ParserLease;

   virtual void GetParserLease(Ref<ParserLease>& lease) = 0;
   virtual ~XMLParserPool() = default;
   // Called by the lease.
   virtual void ReturnParser(XMLParser* parser) = 0;
};

// The parser is the holder's alone until the lease is dropped: lease->parser->Parse(in, result).
class TAVRIK_API XMLParserPool::ParserLease : public virtual ObjectImpl {
public:
   ParserLease(XMLParser* parser, XMLParserPool* pool);
   ParserLease(ParserLease const&) = delete;
   ~ParserLease() override;

   Ref<XMLParser> const parser;
   Ref<XMLParserPool> const pool;
};

TAVRIK_API void CreateXMLParserPool(Ref<XMLParserPool>& out);

}
