#pragma once

#include <list>
#include <mutex>
#include <string>

#include <tavrik/lib/keyLocator.h>

#include "lib/crypto/owners.h"

namespace Tavrik::Lib {

struct KeyLocatorCacheEntry {
   std::string uniqueId;
   KeyRef key;
};

// The keys that indirect locators led to, by their ids in any letter case. Any thread.
class KeyCache {
public:
   static size_t constexpr kMaxEntries = 50;

   // While it is disabled, nothing below sees or changes an entry.
   void SetEnabled(bool enabled);

   KeyRef Find(char const* uniqueId);
   // Pushes out the oldest entry when full.
   KeyLocError Add(char const* uniqueId, CryptoKey* key);
   // Leaves another key under that id alone.
   void Forget(char const* uniqueId, CryptoKey const* key);
   void Clear();

   // These throw std::bad_alloc.
   KeyLocError Export(Secret& text);
   KeyLocError Import(std::string_view text);

private:
   using Entries = std::list<KeyLocatorCacheEntry>;  // the newest first

   KeyLocError Replace(Entries entries);
   static KeyLocError Parse(std::string_view text, Entries& entries);

   std::mutex _mutex;
   bool _enabled = false;
   Entries _entries;
};

}

struct KeyLocatorState {
   KeyLocatorCallback const callback;
   void* const callbackData;
   Tavrik::Lib::KeyCache cache;
};
