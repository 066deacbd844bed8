#include <tavrik/lib/log.h>

#include "lib/crypto/derivation.h"
#include "lib/crypto/encodings.h"
#include "lib/crypto/settings.h"

using namespace Tavrik::Lib;

CryptoError Crypto_PasswordWrapData(void const* password, size_t passwordLength, void const* data,
                                    size_t size, char** text, size_t* textLength) try {
   HandOutNothing(text, textLength);
   Derivation derivation;
   if (auto error = derivation.DrawSalt()) return error;
   KeyRef key;
   if (auto error = derivation.MakeKey(ViewOf(password, passwordLength), key)) return error;
   CryptoKeyedHash const* mac = &CryptoKeyedHash_HMAC_SHA_1;
   Received encrypted;
   if (auto error =
          CryptoKey_EncryptWithMAC(key.get(), mac, data, size, &encrypted.data, &encrypted.size))
      return error;

   CryptoDict dict;
   dict.Set("type", "wrappedData");
   derivation.WriteTo(dict);
   dict.Set("mac", mac->name);
   dict.SetBase64("data", encrypted.View());
   HandOut(dict.Export(), text, textLength);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError Crypto_PasswordUnwrapData(void const* password, size_t passwordLength, char const* text,
                                      size_t textLength, void** data, size_t* size) try {
   HandOutNothing(data, size);
   CryptoDict const dict({text, textLength});
   Derivation derivation;
   if (auto error = derivation.ReadFrom(dict)) return error;
   CryptoKeyedHash const* mac;
   if (auto error = CryptoKeyedHash_FromString(dict.Get("mac"), &mac)) return error;
   Secret encrypted;
   if (auto error = dict.GetBase64("data", encrypted)) return error;

   KeyRef key;
   if (auto error = derivation.MakeKey(ViewOf(password, passwordLength), key)) return error;
   if (CryptoKey_DecryptWithMAC(key.get(), mac, encrypted.data(), encrypted.size(), data, size)) {
      Log("Crypto_PasswordUnwrapData: decryption failed\n");
      return CRYPTO_ERROR_BAD_PASS;
   }
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError Crypto_ManglePassphrase(void const* passphrase, size_t length, char** text) try {
   *text = nullptr;
   auto const& salt = CurrentCryptoSettings().manglingSalt;
   Derivation const derivation{.salt = Secret(salt, sizeof salt)};
   KeyRef key;
   if (auto error = derivation.MakeKey(ViewOf(passphrase, length), key)) return error;
   *text = EncodeBase64(KeyData(key.get())).ReleaseText();
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}
