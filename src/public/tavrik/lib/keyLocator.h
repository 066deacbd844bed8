#pragma once

#include <tavrik/lib/cryptoKey.h>

// A locator says where a key can be found. Locators are trees that belong to whoever created,
// cloned or imported them, and are used by one thread at a time. On failure results are null and 0.
struct KeyLocator;

// An application's callback and its cache of found keys. Threads may share it.
struct KeyLocatorState;

enum KeyLocError : uint32_t {
   KEYLOC_ERROR_SUCCESS = 0,
   KEYLOC_ERROR_NOMEM = 1,
   KEYLOC_ERROR_UNKNOWN = 2,
   KEYLOC_ERROR_CACHE_DISABLED = 3,
   KEYLOC_ERROR_CACHE_COLLISION = 4,
   KEYLOC_ERROR_BAD_CACHE = 5,
   KEYLOC_ERROR_WRONG_TYPE = 6,
   KEYLOC_ERROR_BAD_EXPORT = 7,
   KEYLOC_ERROR_ILLEGAL_TYPE = 8,
   KEYLOC_ERROR_URL_ELEMENT = 9,
   KEYLOC_ERROR_CRYPTO = 10,
   KEYLOC_ERROR_NOT_INITIALIZED = 11,
   KEYLOC_ERROR_NULL_CALLBACK = 12,
};

enum KeyLocatorType : uint32_t {
   // Leaves: a key that must be supplied, and the key itself.
   KEYLOCATOR_TYPE_NULL = 1,
   KEYLOCATOR_TYPE_RAWKEY = 2,
   // Indirect: the callback is asked.
   KEYLOCATOR_TYPE_PHRASE = 3,
   KEYLOCATOR_TYPE_LDAP = 4,
   KEYLOCATOR_TYPE_SCRIPT = 5,
   KEYLOCATOR_TYPE_ROLE = 6,
   // Compound: alternatives, and a locator with data encrypted under its key.
   KEYLOCATOR_TYPE_LIST = 7,
   KEYLOCATOR_TYPE_PAIR = 8,
};

enum KeyLocatorClass : uint32_t {
   KEYLOCATOR_CLASS_LEAF = 1,
   KEYLOCATOR_CLASS_INDIRECT = 2,
   KEYLOCATOR_CLASS_COMPOUND = 3,
};

enum KeyLocatorRole : uint32_t {
   KEYLOCATOR_ROLE_OBFUSCATION = 0,
   KEYLOCATOR_ROLE_ADMIN_IDENT = 1,
   KEYLOCATOR_ROLE_ADMIN_RECOVERY = 2,
};

// What directories, scripts and roles mean is up to the application. The fields may come from a
// stored text that nothing authenticates: check a script before you run it.
struct KeyLocatorIndirect {
   KeyLocatorType type;
   char const* uniqueId;  // names the key in the cache; clones and texts keep it
   union {
      struct {
         char const* params;  // a CryptoDict text: pass2key, cipher, rounds, salt
         uint32_t paramsSize;
      } phrase;
      struct {
         char const* textA;  // may be null
         char const* textB;  // may be null
         int32_t number;
         Bool flag;
         char const* textC;
      } ldap;
      struct {
         char const* script;
         void const* data;  // may be null; read from a text, it ends with a NUL that counts
         uint32_t dataSize;
      } script;
      KeyLocatorRole role;
   };
};

struct KeyLocatorPair {
   KeyLocator const* locator;
   CryptoKeyedHash const* mac;
   void const* encryptedData;
   uint32_t encryptedSize;
};

// Answers with a block from malloc(), which the library wipes and frees: for a phrase locator the
// passphrase, else the text of the next locator, ended by a NUL that `length` doesn't count. False
// when there is no answer. No lock is held, so it may use the state, which may be null.
typedef Bool (*KeyLocatorCallback)(KeyLocatorState* state, void* callbackData,
                                   KeyLocatorIndirect const* indirect, char** result,
                                   size_t* length);

extern "C" {

TAVRIK_API char const* KeyLocError_ToString(KeyLocError error);

// All copy what they are given, or take a reference to it.
TAVRIK_API KeyLocError KeyLocator_CreateNull(KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateLeaf(CryptoKey* key, KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateList(KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateLinkToPassphrase(KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateLinkToLDAP(char const* textA, char const* textB,
                                                   int32_t number, Bool flag, char const* textC,
                                                   KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateLinkToScript(char const* script, void const* data,
                                                     size_t dataSize, KeyLocator** locator);
TAVRIK_API KeyLocError KeyLocator_CreateLinkToRole(KeyLocatorRole role, KeyLocator** locator);
// `key` is the one that `locator` finds; the data is encrypted under it.
TAVRIK_API KeyLocError KeyLocator_CreatePair(KeyLocator const* locator, CryptoKey const* key,
                                             void const* data, size_t size, KeyLocator** pair);
TAVRIK_API KeyLocError KeyLocator_Clone(KeyLocator const* locator, KeyLocator** copy);
// Takes null.
TAVRIK_API void KeyLocator_Destroy(KeyLocator* locator);

TAVRIK_API KeyLocatorType KeyLocator_GetType(KeyLocator const* locator);
TAVRIK_API KeyLocatorClass KeyLocator_GetClass(KeyLocator const* locator);
// The locator's own records; null for another kind of locator.
TAVRIK_API KeyLocatorIndirect const* KeyLocator_GetIndirect(KeyLocator const* locator);
TAVRIK_API KeyLocatorPair const* KeyLocator_GetPair(KeyLocator const* locator);
// A new reference to the key of a rawkey locator.
TAVRIK_API KeyLocError KeyLocator_Extract(KeyLocator const* locator, CryptoKey** key);

TAVRIK_API Bool KeyLocatorIsTypeLegal(KeyLocatorType type);
TAVRIK_API Bool KeyLocatorCanCacheType(KeyLocatorType type);
// Panics for an illegal type.
TAVRIK_API KeyLocatorClass KeyLocatorTypeToClass(KeyLocatorType type);

// A list owns its elements; one that is removed is the caller's again. All give false or null when
// `list` is no list.
TAVRIK_API Bool KeyLocator_ListIsEmpty(KeyLocator const* list);
TAVRIK_API KeyLocator* KeyLocator_ListFirst(KeyLocator const* list);
TAVRIK_API KeyLocator* KeyLocator_ListLast(KeyLocator const* list);
TAVRIK_API KeyLocator* KeyLocator_ListNext(KeyLocator const* list, KeyLocator const* element);
TAVRIK_API KeyLocator* KeyLocator_ListPrev(KeyLocator const* list, KeyLocator const* element);
TAVRIK_API Bool KeyLocator_ListAddFirst(KeyLocator* list, KeyLocator* element);
TAVRIK_API Bool KeyLocator_ListAddLast(KeyLocator* list, KeyLocator* element);
TAVRIK_API Bool KeyLocator_ListAddBefore(KeyLocator* list, KeyLocator* reference,
                                         KeyLocator* element);
TAVRIK_API Bool KeyLocator_ListAddAfter(KeyLocator* list, KeyLocator* reference,
                                        KeyLocator* element);
TAVRIK_API Bool KeyLocator_ListRemove(KeyLocator* list, KeyLocator* element);

// One new line of text, "zarvel:key/...". Raw keys in it are only hidden, by
// CryptoSettings::locatorPassword. Lists and pairs nest 64 levels deep at most.
TAVRIK_API KeyLocError KeyLocator_Export(KeyLocator const* locator, char** text);
TAVRIK_API KeyLocError KeyLocator_Import(char const* text, KeyLocator** locator);

// The cache starts disabled. The callback may be null; Free takes null.
TAVRIK_API Bool KeyLocator_AllocState(KeyLocatorCallback callback, void* callbackData,
                                      KeyLocatorState** state);
TAVRIK_API void KeyLocator_FreeState(KeyLocatorState* state);

// In these three the state may be null. A null callback means the state's.
// One step from an indirect locator.
TAVRIK_API KeyLocError KeyLocator_Follow(KeyLocatorState* state, KeyLocator const* locator,
                                         KeyLocatorCallback callback, void* callbackData,
                                         KeyLocator** next);
// Up to 32 steps, to a new reference to the key.
TAVRIK_API KeyLocError KeyLocator_FollowExtract(KeyLocatorState* state, KeyLocator const* locator,
                                                Bool useCache, KeyLocatorCallback callback,
                                                void* callbackData, CryptoKey** key);
// The pair's data, new. The key that opened it goes into the cache.
TAVRIK_API KeyLocError KeyLocator_UnlockPair(KeyLocatorState* state, KeyLocator const* pair,
                                             CryptoKey* key, Bool useCache, void** data,
                                             size_t* size);

// The cache holds the 50 keys added last. While it is disabled they stay, unseen and untouched.
TAVRIK_API void KeyLocator_EnableKeyCache(KeyLocatorState* state);
TAVRIK_API void KeyLocator_DisableKeyCache(KeyLocatorState* state);
TAVRIK_API void KeyLocator_ClearKeyCache(KeyLocatorState* state);
// A new text, as secret as the keys: they are only hidden, by CryptoSettings::locatorPassword.
TAVRIK_API KeyLocError KeyLocator_ExportKeyCache(KeyLocatorState* state, char** text, size_t* size);
// Replaces the cache; a bad text leaves it empty.
TAVRIK_API KeyLocError KeyLocator_ImportKeyCache(KeyLocatorState* state, char const* text,
                                                 size_t size);
}
