#include "lib/keyLocator/locator.h"

#include "lib/crypto/derivation.h"
#include "lib/crypto/encodings.h"
#include "lib/misc/fatal.h"

using namespace Tavrik::Lib;

namespace {

char const* const kErrorTexts[] = {
   "The operation completed successfully.",
   "Memory exhausted.",
   "Unknown error.",
   "Key locator cache not enabled.",
   "Collision in key locator cache.",
   "Exported cache is bad.",
   "Key locator is of the wrong type.",
   "Exported key locator is invalid.",
   "Illegal locator type.",
   "Invalid element building URL.",
   "Crypto operation failed.",
   "KeyLocator module not initialized.",
   "NULL callback prevents locator follow.",
};

size_t constexpr kPhraseSaltSize = 16;

// `make` gives null when the cryptography fails.
template <class Make>
KeyLocError Create(KeyLocator** locator, Make make) try {
   *locator = nullptr;
   *locator = make().release();
   return *locator ? KEYLOC_ERROR_SUCCESS : KEYLOC_ERROR_CRYPTO;
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_NOMEM;
}

// Empty when the random source fails.
Secret KeyLocatorGenerateUniqueId() {
   uint8_t bytes[8];
   if (CryptoRandom_GetPrettyGoodRandomBytes(bytes, sizeof bytes)) return {};
   return EncodeBase64(ViewOf(bytes, sizeof bytes));
}

KeyLocError CreateIndirect(KeyLocatorIndirect fields, KeyLocator** locator) {
   return Create(locator, [&] {
      Secret const id = KeyLocatorGenerateUniqueId();
      fields.uniqueId = id.c_str();
      return id.empty() ? nullptr : NewIndirect(fields);
   });
}

// The records have 32-bit sizes.
uint32_t FieldSize(size_t size) {
   if (size != uint32_t(size)) throw std::bad_alloc();
   return size;
}

bool IsList(KeyLocator const* locator) {
   return locator->type == KEYLOCATOR_TYPE_LIST;
}

// Null for the list's head.
KeyLocator* ElementAt(KeyLocator const* list, DblLnkLst* link) {
   return IsList(list) && link != &list->elements ? static_cast<KeyLocator*>(link) : nullptr;
}

bool LinkBefore(KeyLocator* list, DblLnkLst* place, KeyLocator* element) {
   if (IsList(list)) DblLnkLst_Link(place, element);
   return IsList(list);
}

}

namespace Tavrik::Lib {

OwnedIndirect::OwnedIndirect(KeyLocatorIndirect const& borrowed) : KeyLocatorIndirect(borrowed) {
   uniqueId = Keep(uniqueId);
   if (type == KEYLOCATOR_TYPE_PHRASE) {
      phrase.params = Keep(phrase.params, phrase.paramsSize);
   } else if (type == KEYLOCATOR_TYPE_LDAP) {
      ldap.textA = Keep(ldap.textA);
      ldap.textB = Keep(ldap.textB);
      ldap.textC = Keep(ldap.textC);
   } else if (type == KEYLOCATOR_TYPE_SCRIPT) {
      script.script = Keep(script.script);
      script.data = Keep(script.data, script.dataSize);
   }
}

char const* OwnedIndirect::Keep(void const* bytes, size_t size) {
   return bytes ? _kept.emplace_back(bytes, size).c_str() : nullptr;
}

char const* OwnedIndirect::Keep(char const* text) {
   return Keep(text, text ? std::strlen(text) : 0);
}

OwnedPair::OwnedPair(LocatorPtr finder, CryptoKeyedHash const* keyedHash,
                     std::string_view encrypted)
   : _locator(std::move(finder)), _encrypted(encrypted) {
   locator = _locator.get();
   mac = keyedHash;
   encryptedData = _encrypted.data();
   encryptedSize = FieldSize(_encrypted.size());
}

LocatorPtr NewRawKey(KeyRef key) {
   auto locator = std::make_unique<KeyLocator>(KEYLOCATOR_TYPE_RAWKEY);
   locator->key = std::move(key);
   return locator;
}

LocatorPtr NewIndirect(KeyLocatorIndirect const& fields) {
   auto locator = std::make_unique<KeyLocator>(fields.type);
   locator->indirect = std::make_unique<OwnedIndirect>(fields);
   return locator;
}

LocatorPtr NewPair(LocatorPtr finder, CryptoKeyedHash const* mac, std::string_view encrypted) {
   auto locator = std::make_unique<KeyLocator>(KEYLOCATOR_TYPE_PAIR);
   locator->pair = std::make_unique<OwnedPair>(std::move(finder), mac, encrypted);
   return locator;
}

LocatorPtr CloneLocator(KeyLocator const* locator) {
   if (locator->key) return NewRawKey(Share(locator->key.get()));
   if (locator->indirect) return NewIndirect(*locator->indirect);
   if (auto const& pair = locator->pair) {
      return NewPair(CloneLocator(pair->locator), pair->mac,
                     ViewOf(pair->encryptedData, pair->encryptedSize));
   }
   auto copy = std::make_unique<KeyLocator>(locator->type);
   for (auto each = KeyLocator_ListFirst(locator); each;
        each = KeyLocator_ListNext(locator, each)) {
      KeyLocator_ListAddLast(copy.get(), CloneLocator(each).release());
   }
   return copy;
}

}

KeyLocator::KeyLocator(KeyLocatorType locatorType) : type(locatorType) {
   DblLnkLst_Init(this);
   DblLnkLst_Init(&elements);
}

KeyLocator::~KeyLocator() {
   if (!KeyLocatorIsTypeLegal(type)) NotReached();
   DblLnkLst_Unlink1(this);
   while (KeyLocator* element = KeyLocator_ListFirst(this)) delete element;
}

char const* KeyLocError_ToString(KeyLocError error) {
   return error < std::size(kErrorTexts) ? kErrorTexts[error] : "Unknown KeyLocator error.";
}

KeyLocError KeyLocator_CreateNull(KeyLocator** locator) {
   return Create(locator, [] { return std::make_unique<KeyLocator>(KEYLOCATOR_TYPE_NULL); });
}

KeyLocError KeyLocator_CreateLeaf(CryptoKey* key, KeyLocator** locator) {
   return Create(locator, [&] { return NewRawKey(Share(key)); });
}

KeyLocError KeyLocator_CreateList(KeyLocator** locator) {
   return Create(locator, [] { return std::make_unique<KeyLocator>(KEYLOCATOR_TYPE_LIST); });
}

KeyLocError KeyLocator_CreateLinkToPassphrase(KeyLocator** locator) {
   return Create(locator, []() -> LocatorPtr {
      Secret const id = KeyLocatorGenerateUniqueId();
      Derivation derivation;
      if (id.empty() || derivation.DrawSalt(kPhraseSaltSize)) return nullptr;
      CryptoDict dict;
      derivation.WriteTo(dict);
      Secret const params = dict.Export();
      return NewIndirect({.type = KEYLOCATOR_TYPE_PHRASE,
                          .uniqueId = id.c_str(),
                          .phrase = {params.c_str(), FieldSize(params.size())}});
   });
}

KeyLocError KeyLocator_CreateLinkToLDAP(char const* textA, char const* textB, int32_t number,
                                        Bool flag, char const* textC, KeyLocator** locator) {
   return CreateIndirect(
      {.type = KEYLOCATOR_TYPE_LDAP, .ldap = {textA, textB, number, flag, textC}}, locator);
}

KeyLocError KeyLocator_CreateLinkToScript(char const* script, void const* data, size_t dataSize,
                                          KeyLocator** locator) try {
   *locator = nullptr;
   return CreateIndirect(
      {.type = KEYLOCATOR_TYPE_SCRIPT, .script = {script, data, data ? FieldSize(dataSize) : 0}},
      locator);
} catch (std::bad_alloc const&) {
   return KEYLOC_ERROR_NOMEM;
}

KeyLocError KeyLocator_CreateLinkToRole(KeyLocatorRole role, KeyLocator** locator) {
   return CreateIndirect({.type = KEYLOCATOR_TYPE_ROLE, .role = role}, locator);
}

KeyLocError KeyLocator_CreatePair(KeyLocator const* locator, CryptoKey const* key, void const* data,
                                  size_t size, KeyLocator** pair) {
   return Create(pair, [&]() -> LocatorPtr {
      CryptoKeyedHash const* mac = &CryptoKeyedHash_HMAC_SHA_1;
      Received encrypted;
      if (CryptoKey_EncryptWithMAC(key, mac, data, size, &encrypted.data, &encrypted.size))
         return nullptr;
      return NewPair(CloneLocator(locator), mac, encrypted.View());
   });
}

KeyLocError KeyLocator_Clone(KeyLocator const* locator, KeyLocator** copy) {
   return Create(copy, [&] { return CloneLocator(locator); });
}

void KeyLocator_Destroy(KeyLocator* locator) {
   delete locator;
}

KeyLocatorType KeyLocator_GetType(KeyLocator const* locator) {
   return locator->type;
}

KeyLocatorClass KeyLocator_GetClass(KeyLocator const* locator) {
   return KeyLocatorTypeToClass(locator->type);
}

KeyLocatorIndirect const* KeyLocator_GetIndirect(KeyLocator const* locator) {
   return locator->indirect.get();
}

KeyLocatorPair const* KeyLocator_GetPair(KeyLocator const* locator) {
   return locator->pair.get();
}

KeyLocError KeyLocator_Extract(KeyLocator const* locator, CryptoKey** key) {
   *key = locator->key ? CryptoKey_Clone(locator->key.get()) : nullptr;
   return *key ? KEYLOC_ERROR_SUCCESS : KEYLOC_ERROR_WRONG_TYPE;
}

Bool KeyLocatorIsTypeLegal(KeyLocatorType type) {
   return type >= KEYLOCATOR_TYPE_NULL && type <= KEYLOCATOR_TYPE_PAIR;
}

Bool KeyLocatorCanCacheType(KeyLocatorType type) {
   return type >= KEYLOCATOR_TYPE_PHRASE && type <= KEYLOCATOR_TYPE_ROLE;
}

KeyLocatorClass KeyLocatorTypeToClass(KeyLocatorType type) {
   if (!KeyLocatorIsTypeLegal(type)) NotReached();
   if (type <= KEYLOCATOR_TYPE_RAWKEY) return KEYLOCATOR_CLASS_LEAF;
   return type <= KEYLOCATOR_TYPE_ROLE ? KEYLOCATOR_CLASS_INDIRECT : KEYLOCATOR_CLASS_COMPOUND;
}

Bool KeyLocator_ListIsEmpty(KeyLocator const* list) {
   return IsList(list) && !KeyLocator_ListFirst(list);
}

KeyLocator* KeyLocator_ListFirst(KeyLocator const* list) {
   return ElementAt(list, list->elements.next);
}

KeyLocator* KeyLocator_ListLast(KeyLocator const* list) {
   return ElementAt(list, list->elements.prev);
}

KeyLocator* KeyLocator_ListNext(KeyLocator const* list, KeyLocator const* element) {
   return ElementAt(list, element->next);
}

KeyLocator* KeyLocator_ListPrev(KeyLocator const* list, KeyLocator const* element) {
   return ElementAt(list, element->prev);
}

Bool KeyLocator_ListAddFirst(KeyLocator* list, KeyLocator* element) {
   return LinkBefore(list, list->elements.next, element);
}

Bool KeyLocator_ListAddLast(KeyLocator* list, KeyLocator* element) {
   return LinkBefore(list, &list->elements, element);
}

Bool KeyLocator_ListAddBefore(KeyLocator* list, KeyLocator* reference, KeyLocator* element) {
   return LinkBefore(list, reference, element);
}

Bool KeyLocator_ListAddAfter(KeyLocator* list, KeyLocator* reference, KeyLocator* element) {
   return LinkBefore(list, reference->next, element);
}

Bool KeyLocator_ListRemove(KeyLocator* list, KeyLocator* element) {
   if (IsList(list)) DblLnkLst_Unlink1(element);
   return IsList(list);
}
