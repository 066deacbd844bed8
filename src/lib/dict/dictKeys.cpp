/*
 * Locks and unlocks the contents of a dictionary. Dictionary_Rekey puts a new key and the safe
 * that seals it into the dictionary, and DictionaryEncryptData later writes the safe and the
 * encrypted text as two ordinary definitions. Dictionary_Unlock goes the other way: it opens the
 * safe, decrypts the text, drops what the clear lines defined and reads the decrypted lines
 * instead. Both build new keys in a local DictKeys and move them in at the end, so a failure keeps
 * the old ones.
 */
#include <tavrik/lib/log.h>

#include "lib/crypto/encodings.h"
#include "lib/dict/dictLine.h"
#include "lib/dict/dictionary.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kSafeName[] = "encryption.keySafe";
char constexpr kDataName[] = "encryption.data";
CryptoKeyedHash const* const kMac = &CryptoKeyedHash_HMAC_SHA_1;

char const* TextOf(Dictionary const* dict, char const* name) {
   char const* text = Dictionary_GetAsString(dict, name);
   // Callers make a string_view or decode from this, and a string_view can't be made from null.
   return text ? text : "";
}

bool Decrypt(CryptoKey const* key, char const* base64, Received<>& plain) {
   auto const encrypted = DecodeBase64(base64);
   if (!encrypted) {
      Warning("Dictionary_Unlock: base-64 decoding failed");
      return false;
   }
   // The keyed hash is checked with the decryption, so damaged data gives an error and not garbled
   // text.
   auto const error = CryptoKey_DecryptWithMAC(key, kMac, encrypted->data(), encrypted->size(),
                                               &plain.data, &plain.size);
   if (error)
      Warning("Dictionary_Unlock: CryptoKey_DecryptWithMAC failed (%s)\n",
              CryptoError_ToString(error));
   return !error;
}

// Anybody may have written the clear lines. Marks come from the program alone, with their values.
void KeepOnlyMarked(Dictionary* dict) {
   // Lines point to entries and the index is searched by their names, so both must let go of an
   // entry before the last step destroys it.
   dict->lines.remove_if(
      [](DictLine const& line) { return !line.entry || !line.entry->IsMarked(); });
   for (DictEntry const& entry : dict->entries) {
      if (!entry.IsMarked()) Hash_Delete(dict->index.get(), entry.name.c_str());
   }
   dict->entries.remove_if([](DictEntry const& entry) { return !entry.IsMarked(); });
}

}

bool Tavrik::Lib::DictionaryEncryptData(DictKeys const& keys, std::string_view plain,
                                        Secret& file) {
   Received encrypted;
   if (auto error = CryptoKey_EncryptWithMAC(keys.key.get(), kMac, plain.data(), plain.size(),
                                             &encrypted.data, &encrypted.size)) {
      Warning("DictionaryEncryptData: error encrypting data (%s)\n", CryptoError_ToString(error));
      return false;
   }
   Received<char> safe;
   if (auto error = KeySafe_Export(keys.safe.get(), &safe.data, &safe.size)) {
      Warning("DictionaryEncryptData: error exporting key safe (%s)\n",
              KeySafeError_ToString(error));
      return false;
   }
   // Both lines are added only after encryption and export have succeeded, so a failure leaves the
   // file text as it was.
   AppendLine(DefinitionLine(kSafeName, safe.View()).View(), file);
   AppendLine(DefinitionLine(kDataName, EncodeBase64(encrypted.View()).View()).View(), file);
   return true;
}

bool Dictionary::IsLocked() const {
   DictEntry const* safe = Find(kSafeName);
   // A safe that came on a line locks the dictionary even if keys are held already. One without a
   // line counts only while there are no keys, and not as a default.
   return safe && (safe->onLine || (!keys.safe && safe->level != DictDefault));
}

Bool Dictionary_IsEncrypted(Dictionary const* dict) {
   return dict->keys.safe ||
          (Dictionary_IsDefined(dict, kDataName) && Dictionary_IsDefined(dict, kSafeName));
}

KeySafe* Dictionary_GetKeySafe(Dictionary const* dict) {
   return dict->keys.safe.get();
}

Bool Dictionary_Rekey(Dictionary* dict, KeySafeUserRing const* userRing) {
   DictKeys keys;
   // A null ring skips all this and leaves the keys empty, which makes the next write a plain one.
   if (userRing && (KeySafeUserRing_IsEmpty(userRing) ||
                    KeySafe_Seal(userRing, Out(keys.key), Out(keys.safe), nullptr, nullptr))) {
      return false;
   }
   if (dict->IsLocked()) {
      Warning("Dictionary_Rekey called on a locked, encrypted dictionary.");
      // The content was never unlocked and is given up here. A safe left on its line would keep
      // the dictionary locked despite the new keys.
      Dictionary_Unset(dict, kSafeName);
      Dictionary_Unset(dict, kDataName);
   }
   dict->keys = std::move(keys);
   return true;
}

Bool Dictionary_Unlock(Dictionary* dict, KeyLocatorState* locatorState,
                       KeySafeUserRing const* userRing, int level) {
   if (!dict->IsLocked()) return true;
   if (!locatorState && !userRing) return false;
   DictKeys keys;
   std::string_view const safe = TextOf(dict, kSafeName);
   if (KeySafe_Unseal(locatorState, safe.data(), safe.size(), userRing, Out(keys.safe),
                      Out(keys.key)))
      return false;
   Received plain;
   // Without a data definition there is nothing to decrypt: the unlock succeeds and only marked
   // entries remain.
   if (Dictionary_IsDefined(dict, kDataName) &&
       !Decrypt(keys.key.get(), TextOf(dict, kDataName), plain))
      return false;
   // Nothing below can fail, so this is the first change to the dictionary. It has to precede the
   // reading, or names from clear lines would count as already defined.
   KeepOnlyMarked(dict);
   ReadDecrypted(*dict, plain.View(), level);
   dict->keys = std::move(keys);
   return true;
}

Bool Dictionary_LoadAndUnlock(Dictionary* dict, char const* path, KeyLocatorState* locatorState,
                              KeySafeUserRing const* userRing, int level) {
   // A file with a broken line or a repeated name is not unlocked, though what was read from it
   // stays loaded.
   return Dictionary_Load(dict, path, level) &&
          Dictionary_Unlock(dict, locatorState, userRing, level);
}
