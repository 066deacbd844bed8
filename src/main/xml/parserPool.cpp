/*
 * Lends XML parsers and takes them back for further use. A lease gets the parser that was returned
 * longest ago, or a new one with its own document builder if none is free, and its destructor puts
 * the parser back on the list. The mutex guards just that list.
 */
#include <tavrik/xml/parserPool.h>

#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Xml {

namespace {

class XMLParserPoolImpl : public System::LockableObjectImpl, public virtual XMLParserPool {
public:
   void GetParserLease(Ref<ParserLease>& lease) override {
      Ref<XMLParser> parser = TakeFree();
      if (!parser) {
         // Made outside the lock, so that other threads needn't wait for it.
         Ref<XMLHandler> builder;
         CreateXMLDocumentHandler(builder);
         CreateXMLParser(builder.Get(), parser);
      }
      lease = MakeRef<ParserLease>(parser.Get(), this);
   }

   void ReturnParser(XMLParser* parser) override {
      System::Guard guard(_mutex);
      _free.push_back(parser);
   }

private:
   Ref<XMLParser> TakeFree() {
      System::Guard guard(_mutex);
      if (_free.empty()) return nullptr;
      Ref<XMLParser> parser = std::move(_free.front());
      _free.pop_front();
      return parser;
   }

   RefList<XMLParser> _free;
};

}

XMLParserPool::ParserLease::ParserLease(XMLParser* parser, XMLParserPool* pool)
   : parser(parser), pool(pool) {}

XMLParserPool::ParserLease::~ParserLease() {
   pool->ReturnParser(parser.Get());
}

void CreateXMLParserPool(Ref<XMLParserPool>& out) {
   out = MakeRef<XMLParserPoolImpl>();
}

}
