/*
 * Builds, copies and stores rings of users, where an entry joins a locator to the key it leads to.
 * New entries pass through Append, which takes over the locator and keeps a reference to the key.
 * Export writes a dictionary that holds the number of entries and a dictionary for each, and
 * Import reads them in the same order through Append. A passphrase stays with the entry it was
 * added with: neither copies nor exported text carry it.
 */
#include "lib/keySafe/userRing.h"

#include <string>

#include "lib/crypto/keyText.h"
#include "lib/crypto/settings.h"

using namespace Tavrik::Lib;

namespace {

Bool AnswerWithPassphrase(KeyLocatorState*, void* passphrase, KeyLocatorIndirect const*,
                          char** result, size_t* length) {
   *length = std::strlen(static_cast<char const*>(passphrase));
   *result = strdup(static_cast<char const*>(passphrase));
   return *result != nullptr;
}

KeySafeError Append(KeySafeUserRing* ring, LocatorPtr locator, CryptoKey* key,
                    char const* passphrase = nullptr) try {
   // Some callers pass on what creating or cloning gave without a look, so a failure there is
   // noticed here.
   if (!locator) return KEYSAFE_ERROR_LOCATOR;
   KeySafeUserRingEntry entry{std::move(locator), Share(key)};
   if (passphrase) entry.passphrase.emplace(passphrase);
   ring->entries.push_back(std::move(entry));
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_MEM;
}

KeySafeError AppendCopy(KeySafeUserRing* ring, KeyLocator const* locator, CryptoKey* key) {
   LocatorPtr copy;
   KeyLocator_Clone(locator, Out(copy));
   return Append(ring, std::move(copy), key);
}

std::string EntryName(size_t index) {
   return "userkey" + std::to_string(index);
}

KeySafeError ExportEntry(KeySafeUserRingEntry const& entry, Secret& text) {
   SecretText locator;
   if (KeyLocator_Export(entry.locator.get(), Out(locator))) return KEYSAFE_ERROR_LOCATOR;
   CryptoDict dict;
   // The terminating zero is stored too, because ImportEntry insists on it.
   dict.SetBase64("locator", {locator.get(), std::strlen(locator.get()) + 1});
   if (SetWrappedKey(dict, "key", entry.key.get(), CurrentCryptoSettings().ringPassword))
      return KEYSAFE_ERROR_FAILED;
   text = dict.Export();
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError ImportEntry(std::string_view text, KeySafeUserRing* ring) {
   CryptoDict const dict(text);
   Secret locatorText;
   if (dict.GetBase64("locator", locatorText)) return KEYSAFE_ERROR_FAILED;
   // KeyLocator_Import is given no length, so the text must bring its own end. An empty one is
   // refused as well.
   if (!locatorText.View().ends_with('\0')) return KEYSAFE_ERROR_BAD_FORMAT;
   LocatorPtr locator;
   if (KeyLocator_Import(locatorText.c_str(), Out(locator))) return KEYSAFE_ERROR_LOCATOR;
   KeyRef key;
   if (GetWrappedKey(dict, "key", CurrentCryptoSettings().ringPassword, key))
      return KEYSAFE_ERROR_FAILED;
   return Append(ring, std::move(locator), key.get());
}

}

KeyRef Tavrik::Lib::FollowPassphrase(KeyLocatorState* state, KeyLocator const* locator,
                                     char const* passphrase) {
   CryptoKey* key;
   KeyLocator_FollowExtract(state, locator, true, AnswerWithPassphrase,
                            const_cast<char*>(passphrase), &key);
   return KeyRef(key);
}

KeySafeError KeySafeUserRing_Create(KeySafeUserRing** ring) {
   *ring = new (std::nothrow) KeySafeUserRing;
   return *ring ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_MEM;
}

void KeySafeUserRing_Destroy(KeySafeUserRing* ring) {
   delete ring;
}

Bool KeySafeUserRing_IsEmpty(KeySafeUserRing const* ring) {
   return ring->entries.empty();
}

uint32_t KeySafeUserRing_GetNumKeys(KeySafeUserRing const* ring) {
   return ring->entries.size();
}

KeySafeError KeySafeUserRing_GetKey(KeySafeUserRing const* ring, int index, CryptoKey** key) {
   *key = nullptr;
   if (index < 0 || size_t(index) >= ring->entries.size()) return KEYSAFE_ERROR_PARAM;
   *key = CryptoKey_Clone(ring->entries[index].key.get());
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_AddKey(KeySafeUserRing* ring, CryptoKey* key) {
   LocatorPtr locator;
   // A null locator gives no way to the key, so whoever opens a safe through this entry must bring
   // the key.
   KeyLocator_CreateNull(Out(locator));
   return Append(ring, std::move(locator), key);
}

KeySafeError KeySafeUserRing_AddLocator(KeySafeUserRing* ring, KeyLocator const* locator,
                                        CryptoKey* key) {
   // A raw key locator holds the key itself and would show it in a text sealed for the ring, so a
   // null one takes its place.
   if (locator->type == KEYLOCATOR_TYPE_RAWKEY) return KeySafeUserRing_AddKey(ring, key);
   return AppendCopy(ring, locator, key);
}

KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring, char const* passphrase) {
   return KeySafeUserRing_AddPassphraseWithCaching(ring, passphrase, nullptr);
}

KeySafeError KeySafeUserRing_AddPassphraseWithCaching(KeySafeUserRing* ring, char const* passphrase,
                                                      KeyLocatorState* state) {
   LocatorPtr locator;
   if (KeyLocator_CreateLinkToPassphrase(Out(locator))) return KEYSAFE_ERROR_LOCATOR;
   // Follows the new locator at once, so the entry has its key without a later question. The same
   // passphrase added twice gives two different keys, as each locator has its own salt.
   KeyRef const key = FollowPassphrase(state, locator.get(), passphrase);
   if (!key) return KEYSAFE_ERROR_LOCATOR;
   return Append(ring, std::move(locator), key.get(), passphrase);
}

// With both rings the same, two entries become four, as the count is read before the first is
// added. After an error the copies made so far remain.
KeySafeError KeySafeUserRing_AddRing(KeySafeUserRing* ring, KeySafeUserRing const* other) {
   // By index, since the two may be the same.
   for (size_t i = 0, count = other->entries.size(); i < count; ++i) {
      // Taken anew on each turn, since appending to the same ring may move its entries. The
      // locator and key that it points to stay where they are.
      KeySafeUserRingEntry const& entry = other->entries[i];
      if (auto error = AppendCopy(ring, entry.locator.get(), entry.key.get())) return error;
   }
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_Clone(KeySafeUserRing const* ring, KeySafeUserRing** copy) {
   *copy = nullptr;
   std::unique_ptr<KeySafeUserRing> result;
   if (auto error = KeySafeUserRing_Create(Out(result))) return error;
   if (auto error = KeySafeUserRing_AddRing(result.get(), ring)) return error;
   *copy = result.release();
   return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_Export(KeySafeUserRing const* ring, char** text, size_t* length) try {
   HandOutNothing(text, length);
   CryptoDict dict;
   for (size_t i = 0; i < ring->entries.size(); ++i) {
      Secret entry;
      if (auto error = ExportEntry(ring->entries[i], entry)) return error;
      dict.SetBase64(EntryName(i), entry.View());
   }
   dict.SetUint32("numkeys", ring->entries.size());
   HandOut(dict.Export(), text, length);
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_FAILED;
}

KeySafeError KeySafeUserRing_Import(char const* text, size_t length, KeySafeUserRing** ring) try {
   *ring = nullptr;
   CryptoDict const dict({text, length});
   // Holds the entries until all are read, so a failure frees them and the caller sees null.
   std::unique_ptr<KeySafeUserRing> result;
   if (auto error = KeySafeUserRing_Create(Out(result))) return error;
   uint32_t count;
   if (dict.GetUint32("numkeys", count)) return KEYSAFE_ERROR_FAILED;
   // A number above what is there fails at the first gap: with 3 stored and 5 announced, userkey3
   // is missing. A lower one leaves the rest unread.
   for (size_t i = 0; i < count; ++i) {
      Secret entry;
      if (dict.GetBase64(EntryName(i), entry)) return KEYSAFE_ERROR_FAILED;
      if (auto error = ImportEntry(entry.View(), result.get())) return error;
   }
   *ring = result.release();
   return KEYSAFE_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return KEYSAFE_ERROR_FAILED;
}
