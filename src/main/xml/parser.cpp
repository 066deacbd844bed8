#include <tavrik/xml/parser.h>

#define XML_DTD  // else expat.h doesn't show the limits on expansion
#include <expat.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>

namespace Tavrik::Xml {

namespace {

// A few bytes of a document type can stand for any amount of text and attributes. Up to the first
// size nobody counts; beyond it a document may grow to twice its length.
constexpr int64_t kUncountedExpansion = 1 << 20;
constexpr int kMaxExpansion = 2;

// A parser keeps the memory that a document took for the next one, unless the document was longer.
constexpr int64_t kLongDocument = 1 << 16;

struct ExpatFree {
   void operator()(XML_Parser expat) const { XML_ParserFree(expat); }
};
using Expat = std::unique_ptr<std::remove_pointer_t<XML_Parser>, ExpatFree>;

Expat CreateExpat() {
   Expat expat(XML_ParserCreate(nullptr));
   if (!expat) throw std::bad_alloc();
   return expat;
}

// The secret that keeps documents from making their names collide. By itself Expat would ask the
// system for a new one for each document.
unsigned long GetHashSalt() {
   static unsigned long const salt = [] {
      unsigned long random;
      arc4random_buf(&random, sizeof(random));
      return random;
   }();
   return salt;
}

// Unlike a StringReader it reads the caller's text itself, not a copy.
class TextReader : public ObjectImpl, public virtual Reader {
public:
   explicit TextReader(std::string_view text) : _rest(text) {}

   int Read(char* buffer, int length) override {
      if (_rest.empty()) return -1;
      size_t const count = _rest.copy(buffer, length);
      _rest.remove_prefix(count);
      return static_cast<int>(count);
   }
   void Close() override {}

private:
   std::string_view _rest;
};

class XMLParserImpl : public ObjectImpl, public virtual XMLParser {
public:
   explicit XMLParserImpl(XMLHandler* handler) : _handler(handler), _expat(CreateExpat()) {}

   void Parse(Reader* in, Ref<Object>& result) override;
   void Parse(std::string const& text, Ref<Object>& result) override {
      Parse(MakeRef<TextReader>(text).Get(), result);
   }
   void SetXMLHandler(XMLHandler* handler) override { _handler.Reset(handler); }
   XMLHandler* GetXMLHandler() override { return _handler.Get(); }

private:
   void Reset();
   void SetCallbacks();
   void Feed(int length, bool final);
   void StartElement(char const* name, char const** attributes);
   void CountDefaults(char const** attributes);
   [[noreturn]] void Throw(XML_Error error);

   // For the callbacks: no exception may pass through Expat.
   template <class F>
   static void Guarded(void* self, F const& call) noexcept;

   Ref<XMLHandler> _handler;
   Expat _expat;                // null after a long document
   std::exception_ptr _thrown;  // in a callback
   int64_t _length = 0;         // of the document, as far as it was read
   int64_t _defaults = 0;       // the length of the attributes that came from the document type
   char _buffer[10240];
};

void XMLParserImpl::Parse(Reader* in, Ref<Object>& result) {
   TAVRIK_ASSERT(_handler);
   Reset();
   Finally const release([this] {
      if (_length > kLongDocument) _expat.reset();
   });
   _handler->StartNewDocument(result);
   for (int length; (length = in->Read(_buffer, sizeof _buffer)) != -1;) Feed(length, false);
   Feed(0, true);
}

void XMLParserImpl::Reset() {
   if (_expat)
      XML_ParserReset(_expat.get(), nullptr);
   else
      _expat = CreateExpat();
   XML_SetHashSalt(_expat.get(), GetHashSalt());
   XML_SetBillionLaughsAttackProtectionActivationThreshold(_expat.get(), kUncountedExpansion);
   XML_SetBillionLaughsAttackProtectionMaximumAmplification(_expat.get(), kMaxExpansion);
   SetCallbacks();
   _length = 0;
   _defaults = 0;
}

void XMLParserImpl::Feed(int length, bool final) {
   _length += length;
   XML_Status const status = XML_Parse(_expat.get(), _buffer, length, final);
   if (_thrown) std::rethrow_exception(std::exchange(_thrown, nullptr));
   if (status != XML_STATUS_OK) Throw(XML_GetErrorCode(_expat.get()));
}

void XMLParserImpl::Throw(XML_Error error) {
   char const* text = XML_ErrorString(error);
   throw XMLParseException(text ? text : "Unknown XML_Parse failure",
                           static_cast<int>(XML_GetCurrentLineNumber(_expat.get())));
}

template <class F>
void XMLParserImpl::Guarded(void* self, F const& call) noexcept {
   auto* parser = static_cast<XMLParserImpl*>(self);
   if (parser->_thrown) return;
   try {
      call(*parser);
   } catch (...) {
      parser->_thrown = std::current_exception();
      XML_StopParser(parser->_expat.get(), false);
   }
}

void XMLParserImpl::SetCallbacks() {
   XML_Parser const expat = _expat.get();
   XML_SetUserData(expat, this);
   XML_SetElementHandler(
      expat,
      [](void* self, char const* name, char const** attributes) {
         Guarded(self, [&](auto& parser) { parser.StartElement(name, attributes); });
      },
      [](void* self, char const* name) {
         Guarded(self, [&](auto& parser) { parser._handler->OnEndElement(name); });
      });
   XML_SetCdataSectionHandler(
      expat,
      [](void* self) { Guarded(self, [](auto& parser) { parser._handler->OnStartCData(); }); },
      [](void* self) { Guarded(self, [](auto& parser) { parser._handler->OnEndCData(); }); });
   XML_SetCommentHandler(expat, [](void* self, char const* text) {
      Guarded(self, [&](auto& parser) { parser._handler->OnComment(text); });
   });
   XML_SetCharacterDataHandler(expat, [](void* self, char const* text, int length) {
      Guarded(self,
              [&](auto& parser) { parser._handler->OnCharacters(std::string(text, length)); });
   });
   XML_SetXmlDeclHandler(expat, [](void* self, char const* version, char const* encoding, int) {
      Guarded(self, [&](auto& parser) {
         parser._handler->OnXMLDeclaration(version ? version : "", encoding ? encoding : "");
      });
   });
}

void XMLParserImpl::StartElement(char const* name, char const** attributes) {
   CountDefaults(attributes + XML_GetSpecifiedAttributeCount(_expat.get()));
   _handler->OnStartElement(name, static_cast<int>(XML_GetCurrentLineNumber(_expat.get())),
                            static_cast<int>(XML_GetCurrentColumnNumber(_expat.get())), attributes);
}

// Expat counts what entities expand to, but not these. They count as they would be written, since
// an attribute takes much memory however short it is.
void XMLParserImpl::CountDefaults(char const** attributes) {
   for (; *attributes; attributes += 2)
      _defaults += std::strlen(attributes[0]) + std::strlen(attributes[1]) + std::strlen(" =''");
   if (_defaults > kUncountedExpansion && _defaults > _length * (kMaxExpansion - 1))
      Throw(XML_ERROR_AMPLIFICATION_LIMIT_BREACH);
}

}

void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out) {
   out = MakeRef<XMLParserImpl>(handler);
}

}
