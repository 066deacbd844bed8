#include "lib/crypto/cryptoDict.h"

#include <algorithm>
#include <string>

#include <tavrik/lib/log.h>

#include "lib/crypto/encodings.h"
#include "lib/crypto/owners.h"
#include "lib/string/number32.h"

using namespace Tavrik::Lib;

struct CryptoDictIterator {
   std::list<CryptoDict::Entry>::const_iterator next, end;
};

namespace {

bool IsPlain(unsigned char byte) {
   return byte >= ' ' && byte <= '~' && byte != '%' && byte != ':' && byte != '=';
}

// Takes the separator too.
std::string_view TakeUntil(std::string_view separators, std::string_view& text) {
   std::string_view const taken = text.substr(0, text.find_first_of(separators));
   text.remove_prefix(std::min(taken.size() + 1, text.size()));
   return taken;
}

template <class Change>
CryptoError Apply(CryptoDict* dict, Change change) try {
   change();
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   dict->hadSetError = true;
   return CRYPTO_ERROR_MEM;
}

}

char const CryptoDict_NotFound[1] = "";

void CryptoDict::Set(std::string_view name, std::string_view value) {
   if (auto const found = index.find(name); found != index.end()) {
      found->second->value = Secret(value);
      return;
   }
   // The dictionary changes only when nothing can fail any more.
   std::list<Entry> added;
   added.push_back({Secret(name), Secret(value)});
   index.emplace(added.back().name.View(), &added.back());
   entries.splice(entries.end(), added);
}

void CryptoDict::SetUint32(std::string_view name, uint32_t value) {
   Set(name, std::to_string(value));
}

void CryptoDict::SetBase64(std::string_view name, std::string_view bytes) {
   Set(name, EncodeBase64(bytes).View());
}

char const* CryptoDict::Get(std::string_view name) const {
   auto const found = index.find(name);
   return found == index.end() ? CryptoDict_NotFound : found->second->value.c_str();
}

CryptoError CryptoDict::GetUint32(std::string_view name, uint32_t& value) const {
   value = 0;
   char const* text = Get(name);
   if (text == CryptoDict_NotFound) return CRYPTO_ERROR_NAME;
   auto const number = ParseNumber32<uint32_t>(text, 0);
   if (*number.end) return CRYPTO_ERROR_FAILED;
   value = number.value;
   return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict::GetBase64(std::string_view name, Secret& bytes) const {
   char const* text = Get(name);
   if (text == CryptoDict_NotFound) return CRYPTO_ERROR_NAME;
   auto decoded = DecodeBase64(text);
   if (!decoded) {
      Log("base-64 decoding failed\n");
      return CRYPTO_ERROR_FAILED;
   }
   bytes = std::move(*decoded);
   return CRYPTO_ERROR_SUCCESS;
}

void CryptoDict::Import(std::string_view text) {
   while (!text.empty()) {
      std::string_view segment = TakeUntil("\n\r:", text);
      if (segment.empty()) continue;
      Secret const name = Unescape(TakeUntil("=", segment)).bytes;
      Set(name.c_str(), Unescape(segment).bytes.c_str());
   }
}

Secret CryptoDict::Export(char separator) const {
   Secret text;
   for (Entry const& entry : entries) {
      if (!text.empty()) text.Append(separator);
      AppendEscaped(entry.name.View(), IsPlain, text);
      text.Append('=');
      AppendEscaped(entry.value.View(), IsPlain, text);
   }
   return text;
}

CryptoError CryptoDict_Create(CryptoDict** dict) {
   *dict = new (std::nothrow) CryptoDict;
   return *dict ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_MEM;
}

void CryptoDict_Free(CryptoDict* dict) {
   delete dict;
}

CryptoError CryptoDict_Set(CryptoDict* dict, char const* name, char const* value) {
   return Apply(dict, [&] { dict->Set(name, value); });
}

CryptoError CryptoDict_SetUint32(CryptoDict* dict, char const* name, uint32_t value) {
   return Apply(dict, [&] { dict->SetUint32(name, value); });
}

CryptoError CryptoDict_SetBase64(CryptoDict* dict, char const* name, void const* data,
                                 size_t size) {
   return Apply(dict, [&] { dict->SetBase64(name, ViewOf(data, size)); });
}

Bool CryptoDict_HadSetError(CryptoDict const* dict) {
   return dict->hadSetError;
}

char const* CryptoDict_Get(CryptoDict const* dict, char const* name) {
   return dict->Get(name);
}

CryptoError CryptoDict_GetUint32(CryptoDict const* dict, char const* name, uint32_t* value) {
   return dict->GetUint32(name, *value);
}

CryptoError CryptoDict_GetBase64(CryptoDict const* dict, char const* name, void** data,
                                 size_t* size) try {
   HandOutNothing(data, size);
   Secret bytes;
   if (auto error = dict->GetBase64(name, bytes)) return error;
   HandOut(std::move(bytes), data, size);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError CryptoDict_Export(CryptoDict const* dict, Bool newlines, char** text,
                              size_t* size) try {
   HandOutNothing(text, size);
   Secret result = dict->Export(newlines ? '\n' : ':');
   if (newlines && !result.empty()) result.Append('\n');
   HandOut(std::move(result), text, size);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError CryptoDict_Import(CryptoDict* dict, char const* text, size_t size) {
   return Apply(dict, [&] { dict->Import({text, size}); });
}

CryptoError CryptoDict_CreateAndImport(char const* text, size_t size, CryptoDict** dict) try {
   *dict = nullptr;
   *dict = new CryptoDict({text, size});
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoDictIterator* CryptoDictIterator_Create(CryptoDict const* dict) {
   return new (std::nothrow) CryptoDictIterator{dict->entries.begin(), dict->entries.end()};
}

Bool CryptoDictIterator_HasNext(CryptoDictIterator const* iterator) {
   return iterator->next != iterator->end;
}

Bool CryptoDictIterator_Next(CryptoDictIterator* iterator, char const** name, char const** value) {
   *name = *value = nullptr;
   if (!CryptoDictIterator_HasNext(iterator)) return false;
   CryptoDict::Entry const& entry = *iterator->next++;
   *name = entry.name.c_str();
   *value = entry.value.c_str();
   return true;
}

void CryptoDictIterator_Destroy(CryptoDictIterator* iterator) {
   delete iterator;
}
