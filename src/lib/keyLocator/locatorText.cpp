#include <strings.h>

#include <algorithm>
#include <string>

#include "lib/crypto/encodings.h"
#include "lib/crypto/settings.h"
#include "lib/keyLocator/locator.h"
#include "lib/string/number32.h"

using namespace Tavrik::Lib;

// The reader and the writer throw a KeyLocError.
namespace {

std::string_view constexpr kScheme = "zarvel:key";
std::string_view constexpr kNone = "<ZARVEL-NULL>";
std::string_view constexpr kEmpty = "<ZARVEL-EMPTYSTRING>";
// In the order of their numbers.
std::string_view constexpr kTypeNames[] = {"null",   "rawkey", "phrase", "ldap",
                                           "script", "role",   "list",   "pair"};
std::string_view constexpr kRoleNames[] = {"obfuscation", "adminIdent", "adminRecovery"};
std::string_view constexpr kFlagNames[] = {"FALSE", "TRUE"};

int constexpr kMaxDepth = 64;

void Require(bool condition, KeyLocError otherwise = KEYLOC_ERROR_BAD_EXPORT) {
   if (!condition) throw otherwise;
}

bool IsLetterOrDigit(unsigned char c) {
   return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool SameWord(std::string_view text, std::string_view word) {
   return text.size() == word.size() && strncasecmp(text.data(), word.data(), word.size()) == 0;
}

size_t IndexOf(Secret const& text, std::span<std::string_view const> words) {
   auto const found =
      std::ranges::find_if(words, [&](auto word) { return SameWord(text.View(), word); });
   Require(found != words.end());
   return found - words.begin();
}

class Writer {
public:
   Secret Write(KeyLocator const* locator) {
      _text.Append(kScheme);
      _text.Append('/');
      Locator(locator);
      return std::move(_text);
   }

private:
   void Locator(KeyLocator const* locator) {
      _text.Append(kTypeNames[locator->type - 1]);
      _text.Append('/');
      if (locator->type == KEYLOCATOR_TYPE_NULL) {
         Field(kEmpty);
      } else if (locator->key) {
         RawKey(locator->key.get());
      } else if (locator->indirect) {
         Indirect(*locator->indirect);
      } else {
         Require(++_depth <= kMaxDepth);
         _text.Append('(');
         locator->pair ? Pair(*locator->pair) : List(locator);
         _text.Append(')');
         --_depth;
      }
   }

   void RawKey(CryptoKey const* key) {
      Received<char> wrapped;
      char const* password = CurrentCryptoSettings().locatorPassword;
      Require(!CryptoKey_Export(key, password, &wrapped.data, &wrapped.size), KEYLOC_ERROR_CRYPTO);
      Field(wrapped.View());
   }

   void Indirect(KeyLocatorIndirect const& indirect) {
      Field(indirect.uniqueId);
      if (indirect.type == KEYLOCATOR_TYPE_PHRASE) {
         NextField(indirect.phrase.params, indirect.phrase.paramsSize);
      } else if (indirect.type == KEYLOCATOR_TYPE_LDAP) {
         NextField(indirect.ldap.textA);
         NextField(indirect.ldap.textB);
         NextWord(std::to_string(indirect.ldap.number));
         NextWord(kFlagNames[indirect.ldap.flag]);
         NextField(indirect.ldap.textC);
      } else if (indirect.type == KEYLOCATOR_TYPE_SCRIPT) {
         NextField(indirect.script.script);
         NextField(indirect.script.data, indirect.script.dataSize);
      } else {
         NextWord(indirect.role < std::size(kRoleNames) ? kRoleNames[indirect.role] : kNone);
      }
   }

   void List(KeyLocator const* list) {
      for (auto each = KeyLocator_ListFirst(list); each;) {
         Locator(each);
         each = KeyLocator_ListNext(list, each);
         if (each) _text.Append(',');
      }
   }

   void Pair(KeyLocatorPair const& pair) {
      Locator(pair.locator);
      _text.Append(',');
      Field(CryptoKeyedHash_ToString(pair.mac));
      _text.Append(',');
      Field(EncodeBase64(ViewOf(pair.encryptedData, pair.encryptedSize)).View());
   }

   void Field(std::string_view bytes) {
      bytes.empty() ? _text.Append(kEmpty) : AppendEscaped(bytes, IsLetterOrDigit, _text);
   }
   void NextWord(std::string_view word) {
      _text.Append('/');
      _text.Append(word);
   }
   void NextField(void const* bytes, size_t size) {
      if (!bytes) return NextWord(kNone);
      _text.Append('/');
      Field(ViewOf(bytes, size));
   }
   void NextField(char const* text) { NextField(text, text ? std::strlen(text) : 0); }

   Secret _text;
   int _depth = 0;
};

// Looks at each byte once.
class Reader {
public:
   explicit Reader(char const* text) : _next(text) {}

   LocatorPtr Read() {
      Require(SameWord(Field('/').View(), kScheme));
      return Locator();
   }

private:
   LocatorPtr Locator() {
      auto const type = KeyLocatorType(IndexOf(Field('/'), kTypeNames) + 1);
      if (KeyLocatorTypeToClass(type) == KEYLOCATOR_CLASS_COMPOUND) return Compound(type);
      if (KeyLocatorTypeToClass(type) == KEYLOCATOR_CLASS_INDIRECT) return Indirect(type);
      Secret const field = Field(LastSeparator());
      if (type == KEYLOCATOR_TYPE_RAWKEY) return RawKey(field);
      Require(field.empty());
      return std::make_unique<KeyLocator>(type);
   }

   static LocatorPtr RawKey(Secret const& wrapped) {
      KeyRef key;
      char const* password = CurrentCryptoSettings().locatorPassword;
      Require(!CryptoKey_Import(wrapped.data(), wrapped.size(), password, Out(key)),
              KEYLOC_ERROR_CRYPTO);
      return NewRawKey(std::move(key));
   }

   LocatorPtr Indirect(KeyLocatorType type) {
      Secret const id = Field('/');
      KeyLocatorIndirect const fields = {type, id.c_str()};
      if (type == KEYLOCATOR_TYPE_PHRASE) return Phrase(fields);
      if (type == KEYLOCATOR_TYPE_LDAP) return Ldap(fields);
      if (type == KEYLOCATOR_TYPE_SCRIPT) return Script(fields);
      return Role(fields);
   }

   LocatorPtr Phrase(KeyLocatorIndirect fields) {
      Secret const params = Field(LastSeparator());
      fields.phrase = {params.c_str(), uint32_t(std::strlen(params.c_str()))};
      return NewIndirect(fields);
   }

   LocatorPtr Ldap(KeyLocatorIndirect fields) {
      auto const textA = OptionalField('/');
      auto const textB = OptionalField('/');
      int32_t const number = ParseNumber32<int32_t>(Field('/').c_str(), 10).value;
      bool const flag = IndexOf(Field('/'), kFlagNames);
      Secret const textC = Field(LastSeparator());
      fields.ldap = {textA ? textA->c_str() : nullptr, textB ? textB->c_str() : nullptr, number,
                     flag, textC.c_str()};
      return NewIndirect(fields);
   }

   LocatorPtr Script(KeyLocatorIndirect fields) {
      Secret const script = Field('/');
      auto data = OptionalField(LastSeparator());
      if (data && !data->View().ends_with('\0')) data->Append('\0');
      fields.script = {script.c_str(), data ? data->data() : nullptr,
                       data ? uint32_t(data->size()) : 0};
      return NewIndirect(fields);
   }

   LocatorPtr Role(KeyLocatorIndirect fields) {
      fields.role = KeyLocatorRole(IndexOf(Field(LastSeparator()), kRoleNames));
      return NewIndirect(fields);
   }

   LocatorPtr Compound(KeyLocatorType type) {
      Require(Take('(') && ++_depth <= kMaxDepth);
      LocatorPtr locator = type == KEYLOCATOR_TYPE_LIST ? List() : Pair();
      Require(_openInFields == 0 && Take(')'));
      --_depth;
      Require(AtEnd() || Take(LastSeparator()));
      return locator;
   }

   LocatorPtr List() {
      auto list = std::make_unique<KeyLocator>(KEYLOCATOR_TYPE_LIST);
      if (strncasecmp(_next, kEmpty.data(), kEmpty.size()) == 0) {
         _next += kEmpty.size();
         return list;
      }
      while (!AtEnd()) KeyLocator_ListAddLast(list.get(), Locator().release());
      return list;
   }

   LocatorPtr Pair() {
      LocatorPtr locator = Locator();
      CryptoKeyedHash const* mac;
      Require(!CryptoKeyedHash_FromString(Field(',').c_str(), &mac), KEYLOC_ERROR_CRYPTO);
      Secret const base64 = Field(kNoSeparator);
      Require(*_next == ')');
      auto const encrypted = DecodeBase64(base64.c_str());
      Require(encrypted.has_value(), KEYLOC_ERROR_NOMEM);
      return NewPair(std::move(locator), mac, encrypted->View());
   }

   std::optional<Secret> OptionalField(char separator) {
      char const* const start = _next;
      for (; !AtEnd() && *_next != separator; ++_next) {
         if (_depth > 0) _openInFields += (*_next == '(') - (*_next == ')');
      }
      Unescaped field = Unescape({start, _next});
      Require(_next != start && !field.hadLoneEscape);
      Take(separator);
      if (SameWord(field.bytes.View(), kNone)) return {};
      if (SameWord(field.bytes.View(), kEmpty)) return Secret();
      return std::move(field.bytes);
   }

   Secret Field(char separator) {
      auto field = OptionalField(separator);
      Require(field.has_value());
      return std::move(*field);
   }

   bool Take(char c) {
      if (c == kNoSeparator || *_next != c) return false;
      ++_next;
      return true;
   }

   // Of the text, or of the innermost list or pair.
   bool AtEnd() const {
      return *_next == '\0' || (*_next == ')' && _depth > 0 && _openInFields == 0);
   }
   char LastSeparator() const { return _depth > 0 ? ',' : '/'; }

   static char constexpr kNoSeparator = '\0';

   char const* _next;
   int _depth = 0;
   ptrdiff_t _openInFields = 0;  // a text written by hand may have a filter such as (cn=x)
};

}

KeyLocError KeyLocator_Export(KeyLocator const* locator, char** text) try {
   *text = nullptr;
   *text = Writer().Write(locator).ReleaseText();
   return KEYLOC_ERROR_SUCCESS;
} catch (KeyLocError error) {
   return error;
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_NOMEM;
}

KeyLocError KeyLocator_Import(char const* text, KeyLocator** locator) try {
   *locator = nullptr;
   *locator = Reader(text).Read().release();
   return KEYLOC_ERROR_SUCCESS;
} catch (KeyLocError error) {
   return error;
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_NOMEM;
}
