/*
 * Leads from an indirect locator to its key by asking a callback. KeyLocator_Follow takes one
 * step, and KeyLocator_FollowExtract repeats it until a locator has a key, unless the state's
 * cache knows the first locator's id. KeyLocator_UnlockPair decrypts a pair's data with such a key
 * and can cache it too.
 */
#include "lib/crypto/derivation.h"
#include "lib/keyLocator/keyCache.h"
#include "lib/keyLocator/locator.h"

using namespace Tavrik::Lib;

namespace {

// A callback may answer with a locator that leads back to itself.
int constexpr kMaxSteps = 32;

KeyLocError DeriveLeaf(KeyLocatorIndirect const& indirect, std::string_view passphrase,
                       KeyLocator** leaf) try {
   Derivation derivation;
   KeyRef key;
   if (derivation.ReadFrom(CryptoDict({indirect.phrase.params, indirect.phrase.paramsSize})) ||
       derivation.MakeKey(passphrase, key)) {
      return KEYLOC_ERROR_CRYPTO;
   }
   return KeyLocator_CreateLeaf(key.get(), leaf);
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_CRYPTO;
}

}

// Without a callback the state's own is used together with its data, and the `callbackData` passed
// in is ignored. `state` may be null when a callback is given.
KeyLocError KeyLocator_Follow(KeyLocatorState* state, KeyLocator const* locator,
                              KeyLocatorCallback callback, void* callbackData, KeyLocator** next) {
   *next = nullptr;
   KeyLocatorIndirect const* indirect = locator->indirect.get();
   if (!indirect) return KEYLOC_ERROR_WRONG_TYPE;
   if (!callback) {
      if (!state || !state->callback) return KEYLOC_ERROR_NULL_CALLBACK;
      callback = state->callback;
      callbackData = state->callbackData;
   }
   char* result = nullptr;
   size_t length = 0;
   if (!callback(state, callbackData, indirect, &result, &length)) return KEYLOC_ERROR_UNKNOWN;
   Received<char> const answer(result, length);
   if (indirect->type == KEYLOCATOR_TYPE_PHRASE) return DeriveLeaf(*indirect, answer.View(), next);
   // The length must not count a terminator, and KeyLocator_Import isn't told it. A passphrase,
   // handled above, may hold any bytes.
   if (length == 0 || result[length - 1] == '\0') return KEYLOC_ERROR_BAD_EXPORT;
   return KeyLocator_Import(result, next);
}

KeyLocError KeyLocator_FollowExtract(KeyLocatorState* state, KeyLocator const* locator,
                                     Bool useCache, KeyLocatorCallback callback, void* callbackData,
                                     CryptoKey** key) {
   // Points into the caller's locator, so it stays valid while `locator` moves on below.
   char const* const cacheId =
      state && useCache && locator->indirect ? locator->indirect->uniqueId : nullptr;
   *key = cacheId ? state->cache.Find(cacheId).release() : nullptr;
   if (*key) return KEYLOC_ERROR_SUCCESS;

   LocatorPtr reached;
   for (int steps = 0; !locator->key; ++steps, locator = reached.get()) {
      // 32 steps may be taken; if the locator reached by the last still has no key, this ends the
      // loop.
      if (steps == kMaxSteps) return KEYLOC_ERROR_UNKNOWN;
      if (auto error = KeyLocator_Follow(state, locator, callback, callbackData, Out(reached)))
         return error;
   }
   // Filed under the first locator's id, so the next call skips the whole chain. A refusal, as by
   // a disabled cache, doesn't fail the call.
   if (cacheId) state->cache.Add(cacheId, locator->key.get());
   return KeyLocator_Extract(locator, key);
}

KeyLocError KeyLocator_UnlockPair(KeyLocatorState* state, KeyLocator const* locator, CryptoKey* key,
                                  Bool useCache, void** data, size_t* size) {
   HandOutNothing(data, size);
   KeyLocatorPair const* pair = locator->pair.get();
   if (!pair) return KEYLOC_ERROR_WRONG_TYPE;
   if (CryptoKey_DecryptWithMAC(key, pair->mac, pair->encryptedData, pair->encryptedSize, data,
                                size))
      return KEYLOC_ERROR_CRYPTO;
   // Reached only after decryption succeeded, so a key that doesn't fit isn't remembered.
   if (auto const& indirect = pair->locator->indirect; state && useCache && indirect)
      state->cache.Add(indirect->uniqueId, key);
   return KEYLOC_ERROR_SUCCESS;
}
