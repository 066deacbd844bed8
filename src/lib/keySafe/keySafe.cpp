#include <tavrik/lib/keySafe.h>

#include "lib/keyLocator/keyCache.h"
#include "lib/keySafe/userRing.h"
#include "lib/user/msg/messageText.h"

using namespace Tavrik::Lib;

struct KeySafe {
   LocatorPtr locators;
   std::optional<Secret> data;  // while it is unlocked
};

namespace {

char const* const kMessages[] = {
   "@&!*@*@(msg.keysafe.success)The operation completed successfully.",
   "@&!*@*@(msg.keysafe.mem)Memory exhausted.",
   "@&!*@*@(msg.keysafe.failed)Cryptography failed.",
   "@&!*@*@(msg.keysafe.needKey)Required key was not supplied.",
   "@&!*@*@(msg.keysafe.badFormat)Import data format not recognized.",
   "@&!*@*@(msg.keysafe.unknown)Unknown error.",
   "@&!*@*@(msg.keysafe.locked)Operation not valid on locked key safe.",
   "@&!*@*@(msg.keysafe.empty)Key safe contains no locators.",
   "@&!*@*@(msg.keysafe.io)I/O error.",
   "@&!*@*@(msg.keysafe.locator)Key locator error.",
   "@&!*@*@(msg.keysafe.param)Bad parameter.",
};

// What needs no person comes first.
KeyLocatorType constexpr kAskingOrder[] = {KEYLOCATOR_TYPE_ROLE, KEYLOCATOR_TYPE_SCRIPT,
                                           KEYLOCATOR_TYPE_LDAP, KEYLOCATOR_TYPE_PHRASE};

// An imported list may hold anything.
std::vector<KeyLocator const*> PairsOf(KeySafe const* safe) {
   std::vector<KeyLocator const*> pairs;
   KeyLocator const* list = safe->locators.get();
   for (auto each = KeyLocator_ListFirst(list); each; each = KeyLocator_ListNext(list, each)) {
      if (each->pair) pairs.push_back(each);
   }
   return pairs;
}

KeyLocator const* FinderOf(KeyLocator const* pair) {
   return pair->pair->locator;
}

std::optional<Secret> OpenWithKey(KeyLocatorState* state, KeyLocator const* pair, CryptoKey* key) {
   Received data;
   if (KeyLocator_UnlockPair(state, pair, key, true, &data.data, &data.size)) return {};
   return Secret(data.View());
}

std::optional<Secret> OpenAsUser(KeyLocatorState* state, KeyLocator const* pair,
                                 KeySafeUserRingEntry const& user) {
   if (FinderOf(pair)->type != KEYLOCATOR_TYPE_PHRASE ||
       user.locator->type != KEYLOCATOR_TYPE_PHRASE) {
      return OpenWithKey(state, pair, user.key.get());
   }
   if (!user.passphrase) return {};
   KeyRef const key = FollowPassphrase(nullptr, FinderOf(pair), user.passphrase->c_str());
   return key ? OpenWithKey(state, pair, key.get()) : std::nullopt;
}

// A key that doesn't open the pair leaves the cache: else a mistyped passphrase would never be
// asked for again.
std::optional<Secret> OpenOrForget(KeyLocatorState* state, KeyLocator const* pair, CryptoKey* key) {
   auto data = OpenWithKey(state, pair, key);
   if (auto const& indirect = FinderOf(pair)->indirect; !data && state && indirect) {
      state->cache.Forget(indirect->uniqueId, key);
   }
   return data;
}

std::optional<Secret> OpenFromCache(KeyLocatorState* state, KeyLocator const* pair) {
   auto const& indirect = FinderOf(pair)->indirect;
   KeyRef const key = indirect ? state->cache.Find(indirect->uniqueId) : nullptr;
   return key ? OpenOrForget(state, pair, key.get()) : std::nullopt;
}

struct Followed {
   KeyRef key;
   std::optional<Secret> data;
};

Followed FollowAndOpen(KeyLocatorState* state, KeyLocator const* pair) {
   Followed result;
   if (KeyLocator_FollowExtract(state, FinderOf(pair), true, nullptr, nullptr, Out(result.key)))
      return result;
   result.data = OpenOrForget(state, pair, result.key.get());
   return result;
}

std::optional<Secret> Open(KeyLocatorState* state, KeySafe const* safe,
                           KeySafeUserRing const* ring) {
   auto const pairs = PairsOf(safe);
   if (ring) {
      for (KeySafeUserRingEntry const& user : ring->entries) {
         for (KeyLocator const* pair : pairs) {
            if (auto data = OpenAsUser(state, pair, user)) return std::move(*data);
         }
      }
   }
   if (!state) return {};
   // Nobody is asked for a key while another one is at hand.
   for (KeyLocator const* pair : pairs) {
      if (auto data = OpenFromCache(state, pair)) return std::move(*data);
   }
   for (KeyLocatorType type : kAskingOrder) {
      for (KeyLocator const* pair : pairs) {
         if (FinderOf(pair)->type != type) continue;
         Followed followed = FollowAndOpen(state, pair);
         if (followed.data) return std::move(*followed.data);
      }
   }
   return {};
}

}

char const* KeySafeError_ToMsgString(KeySafeError error) {
   if (error < std::size(kMessages)) return kMessages[error];
   return "@&!*@*@(msg.keysafe.inval)Unknown KeySafe error.";
}

char const* KeySafeError_ToString(KeySafeError error) {
   return EnglishText(KeySafeError_ToMsgString(error));
}

KeySafeError KeySafe_Create(KeySafeUserRing const* ring, void const* data, size_t size,
                            KeySafe** safe) try {
   *safe = nullptr;
   auto created = std::make_unique<KeySafe>(nullptr, Secret(data, size));
   if (KeyLocator_CreateList(Out(created->locators))) return KEYSAFE_ERROR_LOCATOR;
   if (auto error = KeySafe_AddLocators(created.get(), ring)) return error;
   *safe = created.release();
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}

KeySafeError KeySafe_AddLocators(KeySafe* safe, KeySafeUserRing const* ring) {
   if (!safe->data) return KEYSAFE_ERROR_LOCKED;
   if (!ring) return KEYSAFE_ERROR_SUCCESS;
   for (KeySafeUserRingEntry const& user : ring->entries) {
      KeyLocator* pair;
      if (KeyLocator_CreatePair(user.locator.get(), user.key.get(), safe->data->data(),
                                safe->data->size(), &pair))
         return KEYSAFE_ERROR_LOCATOR;
      KeyLocator_ListAddFirst(safe->locators.get(), pair);
   }
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Clone(KeySafe const* safe, KeySafe** copy) try {
   *copy = nullptr;
   LocatorPtr locators;
   if (KeyLocator_Clone(safe->locators.get(), Out(locators))) return KEYSAFE_ERROR_LOCATOR;
   *copy = new KeySafe{std::move(locators), safe->data};
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}

void KeySafe_Destroy(KeySafe* safe) {
   delete safe;
}

KeySafeError KeySafe_Export(KeySafe const* safe, char** text, size_t* length) {
   *length = 0;
   if (KeyLocator_Export(safe->locators.get(), text)) return KEYSAFE_ERROR_LOCATOR;
   *length = std::strlen(*text);
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Import(char const* text, size_t length, KeySafe** safe) try {
   *safe = nullptr;
   LocatorPtr locators;
   if (KeyLocator_Import(Secret(text, length).c_str(), Out(locators))) return KEYSAFE_ERROR_LOCATOR;
   *safe = new KeySafe{std::move(locators)};
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}

KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe,
                            KeySafeUserRing const* ring) try {
   if (safe->data) return KEYSAFE_ERROR_SUCCESS;
   if (KeyLocator_ListIsEmpty(safe->locators.get())) return KEYSAFE_ERROR_EMPTY;
   safe->data = Open(state, safe, ring);
   return safe->data ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_NEED_KEY;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}

void KeySafe_Lock(KeySafe* safe) {
   safe->data.reset();
}

KeySafeError KeySafe_GetData(KeySafe const* safe, void const** data, size_t* size) {
   HandOutNothing(data, size);
   if (!safe->data) return KEYSAFE_ERROR_LOCKED;
   *data = safe->data->data();
   *size = safe->data->size();
   return KEYSAFE_ERROR_SUCCESS;
}

KeyLocator* KeySafe_GetLocators(KeySafe const* safe) {
   return safe->locators.get();
}

KeySafeError KeySafe_Seal(KeySafeUserRing const* ring, CryptoKey** dataKey, KeySafe** safe,
                          char** text, size_t* length) {
   if (safe) *safe = nullptr;
   if (text) *text = nullptr;
   if (length) *length = 0;
   KeyRef generated;
   if (!*dataKey && CryptoKey_Generate(&CryptoCipherAES_128, Out(generated)))
      return KEYSAFE_ERROR_FAILED;
   Received<char> data;
   if (CryptoKey_Export(generated ? generated.get() : *dataKey, nullptr, &data.data, &data.size))
      return KEYSAFE_ERROR_FAILED;
   std::unique_ptr<KeySafe> sealed;
   if (auto error = KeySafe_Create(ring, data.data, data.size, Out(sealed))) return error;
   if (size_t ignored; text) {
      if (auto error = KeySafe_Export(sealed.get(), text, length ? length : &ignored)) return error;
   }
   if (generated) *dataKey = generated.release();
   if (safe) *safe = sealed.release();
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Unseal(KeyLocatorState* state, char const* text, size_t length,
                            KeySafeUserRing const* ring, KeySafe** safe, CryptoKey** dataKey) {
   if (safe) *safe = nullptr;
   if (dataKey) *dataKey = nullptr;
   std::unique_ptr<KeySafe> opened;
   if (auto error = KeySafe_Import(text, length, Out(opened))) return error;
   if (auto error = KeySafe_Unlock(state, opened.get(), ring)) return error;
   if (dataKey && CryptoKey_Import(opened->data->data(), opened->data->size(), nullptr, dataKey))
      return KEYSAFE_ERROR_FAILED;
   if (safe) *safe = opened.release();
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_RegenerateUserRing(KeySafe const* safe, KeyLocatorState* state,
                                        KeySafeUserRing** ring) try {
   *ring = nullptr;
   auto result = std::make_unique<KeySafeUserRing>();
   for (KeyLocator const* pair : PairsOf(safe)) {
      Followed const followed = FollowAndOpen(state, pair);
      // A key that can't open may still seal: a public key, or a role's new one. But a passphrase
      // that doesn't open was mistyped.
      bool const mistyped = !followed.data && FinderOf(pair)->type == KEYLOCATOR_TYPE_PHRASE;
      if (!followed.key || mistyped) continue;
      if (auto error = KeySafeUserRing_AddLocator(result.get(), FinderOf(pair), followed.key.get()))
         return error;
   }
   *ring = result.release();
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}
