#pragma once

#include <tavrik/lib/keyLocator.h>

// A key safe keeps data, as a rule one key, so that each of several users can open it. A user ring
// lists such users, each as a locator with the key that it leads to. Both are used by one thread at
// a time. On failure results are null and 0. Texts are new; their lengths don't count the NUL.
struct KeySafe;
struct KeySafeUserRing;

enum KeySafeError : uint32_t {
   KEYSAFE_ERROR_SUCCESS = 0,
   KEYSAFE_ERROR_MEM = 1,
   KEYSAFE_ERROR_FAILED = 2,
   KEYSAFE_ERROR_NEED_KEY = 3,
   KEYSAFE_ERROR_BAD_FORMAT = 4,
   KEYSAFE_ERROR_UNKNOWN = 5,
   KEYSAFE_ERROR_LOCKED = 6,
   KEYSAFE_ERROR_EMPTY = 7,
   KEYSAFE_ERROR_IO = 8,
   KEYSAFE_ERROR_LOCATOR = 9,
   KEYSAFE_ERROR_PARAM = 10,
};

extern "C" {

// With and without the message id.
TAVRIK_API char const* KeySafeError_ToMsgString(KeySafeError error);
TAVRIK_API char const* KeySafeError_ToString(KeySafeError error);

// Puts `*dataKey` into a safe for the ring's users; where it is null, a new AES-128 key, which is
// left there. `ring`, `safe` and `text` may be null.
TAVRIK_API KeySafeError KeySafe_Seal(KeySafeUserRing const* ring, CryptoKey** dataKey,
                                     KeySafe** safe, char** text, size_t* length);
// Imports and unlocks. `safe` and `dataKey` may be null.
TAVRIK_API KeySafeError KeySafe_Unseal(KeyLocatorState* state, char const* text, size_t length,
                                       KeySafeUserRing const* ring, KeySafe** safe,
                                       CryptoKey** dataKey);

// An unlocked safe with a copy of the data. `ring` may be null.
TAVRIK_API KeySafeError KeySafe_Create(KeySafeUserRing const* ring, void const* data, size_t size,
                                       KeySafe** safe);
TAVRIK_API KeySafeError KeySafe_Clone(KeySafe const* safe, KeySafe** copy);
// Takes null.
TAVRIK_API void KeySafe_Destroy(KeySafe* safe);
// An imported safe is locked.
TAVRIK_API KeySafeError KeySafe_Export(KeySafe const* safe, char** text, size_t* length);
TAVRIK_API KeySafeError KeySafe_Import(char const* text, size_t length, KeySafe** safe);

// Tries the ring's keys and passphrases, then the state's cache and callback: for roles, scripts,
// directories and last for passphrases. Either may be null. A wrong answer doesn't stay in the
// cache, so the next call asks again.
TAVRIK_API KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe,
                                       KeySafeUserRing const* ring);
TAVRIK_API void KeySafe_Lock(KeySafe* safe);
// These two need an unlocked safe. The data stays the safe's.
TAVRIK_API KeySafeError KeySafe_GetData(KeySafe const* safe, void const** data, size_t* size);
TAVRIK_API KeySafeError KeySafe_AddLocators(KeySafe* safe, KeySafeUserRing const* ring);
// The safe's own list of pairs.
TAVRIK_API KeyLocator* KeySafe_GetLocators(KeySafe const* safe);
// A new ring of those of the safe's users whose keys the state can find. A passphrase that doesn't
// open the safe counts as not found: compare the ring's size before you seal with it.
TAVRIK_API KeySafeError KeySafe_RegenerateUserRing(KeySafe const* safe, KeyLocatorState* state,
                                                   KeySafeUserRing** ring);

TAVRIK_API KeySafeError KeySafeUserRing_Create(KeySafeUserRing** ring);
// Takes null.
TAVRIK_API void KeySafeUserRing_Destroy(KeySafeUserRing* ring);
TAVRIK_API Bool KeySafeUserRing_IsEmpty(KeySafeUserRing const* ring);
TAVRIK_API uint32_t KeySafeUserRing_GetNumKeys(KeySafeUserRing const* ring);
// A new reference.
TAVRIK_API KeySafeError KeySafeUserRing_GetKey(KeySafeUserRing const* ring, int index,
                                               CryptoKey** key);

// The ring takes copies and references. A rawkey locator becomes a null one, so that no safe holds
// the key that opens it.
TAVRIK_API KeySafeError KeySafeUserRing_AddKey(KeySafeUserRing* ring, CryptoKey* key);
TAVRIK_API KeySafeError KeySafeUserRing_AddLocator(KeySafeUserRing* ring, KeyLocator const* locator,
                                                   CryptoKey* key);
TAVRIK_API KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring,
                                                      char const* passphrase);
// Also puts the derived key into the state's cache.
TAVRIK_API KeySafeError KeySafeUserRing_AddPassphraseWithCaching(KeySafeUserRing* ring,
                                                                 char const* passphrase,
                                                                 KeyLocatorState* state);

// Copies and texts lack the passphrases: such a user can seal, but can't open.
TAVRIK_API KeySafeError KeySafeUserRing_AddRing(KeySafeUserRing* ring,
                                                KeySafeUserRing const* other);
TAVRIK_API KeySafeError KeySafeUserRing_Clone(KeySafeUserRing const* ring, KeySafeUserRing** copy);
// The text is as secret as the keys: they are only hidden, by CryptoSettings::ringPassword.
TAVRIK_API KeySafeError KeySafeUserRing_Export(KeySafeUserRing const* ring, char** text,
                                               size_t* length);
TAVRIK_API KeySafeError KeySafeUserRing_Import(char const* text, size_t length,
                                               KeySafeUserRing** ring);
}
