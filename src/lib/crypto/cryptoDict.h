#pragma once

#include <list>
#include <map>

#include <tavrik/lib/cryptoDict.h>

#include "lib/misc/secret.h"

// Its methods throw std::bad_alloc.
struct CryptoDict {
   using Secret = Tavrik::Lib::Secret;

   struct Entry {
      Secret name;
      Secret value;
   };

   CryptoDict() = default;
   explicit CryptoDict(std::string_view text) { Import(text); }
   CryptoDict(CryptoDict const&) = delete;
   CryptoDict& operator=(CryptoDict const&) = delete;

   void Set(std::string_view name, std::string_view value);
   void SetUint32(std::string_view name, uint32_t value);
   void SetBase64(std::string_view name, std::string_view bytes);

   // CryptoDict_NotFound for a missing name.
   char const* Get(std::string_view name) const;
   CryptoError GetUint32(std::string_view name, uint32_t& value) const;
   CryptoError GetBase64(std::string_view name, Secret& bytes) const;

   void Import(std::string_view text);
   Secret Export(char separator = ':') const;

   std::list<Entry> entries;
   std::map<std::string_view, Entry*> index;  // a long text must not take quadratic time
   bool hadSetError = false;
};
