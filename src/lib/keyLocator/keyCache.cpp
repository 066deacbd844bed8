/*
 * Remembers up to fifty keys by the ids of their locators, in a list searched from the front, and
 * carries them over as text. Callers get their own share of a key, so it may outlive its entry.
 * Entries that leave the list are moved to an object that dies after the mutex is released. The C
 * functions at the end pass calls on to the state's cache, and those for export and import turn
 * std::bad_alloc into an error code.
 */
#include "lib/keyLocator/keyCache.h"

#include <strings.h>

#include <algorithm>

#include "lib/crypto/keyText.h"
#include "lib/crypto/settings.h"

using namespace Tavrik::Lib;

namespace {

// For the shared list the caller must hold the mutex; Parse searches a list of its own.
auto Search(std::list<KeyLocatorCacheEntry>& entries, char const* uniqueId) {
   return std::ranges::find_if(entries, [&](KeyLocatorCacheEntry const& entry) {
      return strcasecmp(entry.uniqueId.c_str(), uniqueId) == 0;
   });
}

std::string IdName(size_t index) {
   return "uniqueId" + std::to_string(index);
}

std::string KeyName(size_t index) {
   return "expKey" + std::to_string(index);
}

}

// Keys are freed, wrapped and unwrapped outside the lock: that runs their cipher's code.
namespace Tavrik::Lib {

// Entries survive being disabled and are found again once it is enabled.
void KeyCache::SetEnabled(bool enabled) {
   std::lock_guard const guard(_mutex);
   _enabled = enabled;
}

KeyRef KeyCache::Find(char const* uniqueId) {
   std::lock_guard const guard(_mutex);
   auto const found = Search(_entries, uniqueId);
   return _enabled && found != _entries.end() ? Share(found->key.get()) : nullptr;
}

KeyLocError KeyCache::Add(char const* uniqueId, CryptoKey* key) try {
   // Declared before the guard and so destroyed after it: the key pushed out is freed once the
   // mutex is open. Forget relies on the same order.
   Entries released;
   std::lock_guard const guard(_mutex);
   if (!_enabled) return KEYLOC_ERROR_CACHE_DISABLED;
   if (Search(_entries, uniqueId) != _entries.end()) return KEYLOC_ERROR_CACHE_COLLISION;
   _entries.push_front({uniqueId, Share(key)});
   // The 51st entry goes in at the front, and the last one is moved out without being freed here.
   if (_entries.size() > kMaxEntries) released.splice(released.end(), _entries, --_entries.end());
   return KEYLOC_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_NOMEM;
}

// Compares the key's address, not its contents.
void KeyCache::Forget(char const* uniqueId, CryptoKey const* key) {
   Entries released;
   std::lock_guard const guard(_mutex);
   auto const found = Search(_entries, uniqueId);
   if (!_enabled || found == _entries.end() || found->key.get() != key) return;
   released.splice(released.end(), _entries, found);
}

void KeyCache::Clear() {
   Replace({});
}

// After the swap the parameter holds the old entries. It outlives the guard, so they are freed
// outside the lock; when the cache is disabled, the new ones are dropped instead.
KeyLocError KeyCache::Replace(Entries entries) {
   std::lock_guard const guard(_mutex);
   if (!_enabled) return KEYLOC_ERROR_CACHE_DISABLED;
   _entries.swap(entries);
   return KEYLOC_ERROR_SUCCESS;
}

// Takes shares of the keys under the lock and wraps them after it, so other threads aren't held up
// by the ciphers.
KeyLocError KeyCache::Export(Secret& text) {
   Entries entries;
   {
      std::lock_guard const guard(_mutex);
      if (!_enabled) return KEYLOC_ERROR_CACHE_DISABLED;
      for (auto const& [id, key] : _entries) entries.push_back({id, Share(key.get())});
   }
   char const* password = CurrentCryptoSettings().locatorPassword;
   CryptoDict dict;
   dict.SetUint32("size", entries.size());
   for (size_t i = 0; auto const& [id, key] : entries) {
      dict.Set(IdName(i), id);
      // The index moves on here, after the id's name was made from it, so the first entry gets
      // uniqueId0 and expKey0.
      if (SetWrappedKey(dict, KeyName(i++), key.get(), password)) return KEYLOC_ERROR_CRYPTO;
   }
   text = dict.Export();
   return KEYLOC_ERROR_SUCCESS;
}

// Empties the cache before parsing, so a text that fails leaves it empty. A disabled cache is
// reported without reading the text. The second Replace can still fail if the cache was disabled
// in the meantime.
KeyLocError KeyCache::Import(std::string_view text) {
   if (auto error = Replace({})) return error;
   Entries entries;
   if (auto error = Parse(text, entries)) return error;
   return Replace(std::move(entries));
}

// Works on the caller's list without the mutex, so a half-read text doesn't get into the cache.
KeyLocError KeyCache::Parse(std::string_view text, Entries& entries) {
   CryptoDict const dict(text);
   uint32_t size;
   if (dict.GetUint32("size", size)) return KEYLOC_ERROR_CRYPTO;
   // Checked before the loop, so a size of 51 is refused without looking for an entry.
   if (size > kMaxEntries) return KEYLOC_ERROR_BAD_CACHE;
   char const* password = CurrentCryptoSettings().locatorPassword;
   for (size_t i = 0; i < size; ++i) {
      char const* id = dict.Get(IdName(i));
      if (id == CryptoDict_NotFound) return KEYLOC_ERROR_BAD_CACHE;
      KeyRef key;
      if (GetWrappedKey(dict, KeyName(i), password, key)) return KEYLOC_ERROR_CRYPTO;
      // Ids that differ just in letter case collide here too, as they do in Add.
      if (Search(entries, id) != entries.end()) return KEYLOC_ERROR_CACHE_COLLISION;
      entries.push_front({id, std::move(key)});
   }
   return KEYLOC_ERROR_SUCCESS;
}

}

// The cache of a new state is disabled until KeyLocator_EnableKeyCache. When memory runs out, the
// state is null and the result false.
Bool KeyLocator_AllocState(KeyLocatorCallback callback, void* callbackData,
                           KeyLocatorState** state) {
   *state = new (std::nothrow) KeyLocatorState{callback, callbackData};
   return *state != nullptr;
}

void KeyLocator_FreeState(KeyLocatorState* state) {
   delete state;
}

void KeyLocator_EnableKeyCache(KeyLocatorState* state) {
   state->cache.SetEnabled(true);
}

void KeyLocator_DisableKeyCache(KeyLocatorState* state) {
   state->cache.SetEnabled(false);
}

void KeyLocator_ClearKeyCache(KeyLocatorState* state) {
   state->cache.Clear();
}

KeyLocError KeyLocator_ExportKeyCache(KeyLocatorState* state, char** text, size_t* size) try {
   HandOutNothing(text, size);
   Secret result;
   if (auto error = state->cache.Export(result)) return error;
   HandOut(std::move(result), text, size);
   return KEYLOC_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_CRYPTO;
}

KeyLocError KeyLocator_ImportKeyCache(KeyLocatorState* state, char const* text, size_t size) try {
   return state->cache.Import({text, size});
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_CRYPTO;
}
