/*
 * Writes keys as text and reads them back. The default format is a dictionary with a type, a
 * cipher name and the key bytes in Base64, wrapped under a password if one is given. A cipher may
 * bring its own export and import functions: export prefers the cipher's, while import tries the
 * default format first and then the ciphers' in turn. SetWrappedKey and GetWrappedKey store such a
 * text as an entry of another dictionary.
 */
#include "lib/crypto/keyText.h"

#include <tavrik/lib/cryptoPassword.h>
#include <tavrik/lib/log.h>

#include "main/logger/loggedText.h"

using namespace Tavrik::Lib;

namespace {

CryptoError ImportEncryptedKey(std::string_view text, char const* password, CryptoKey** key) {
   if (!password) {
      Log("ImportEncryptedKey: cannot import encrypted key without password\n");
      return CRYPTO_ERROR_PASSWORD;
   }
   Received plain;
   if (auto error = Crypto_PasswordUnwrapData(password, std::strlen(password), text.data(),
                                              text.size(), &plain.data, &plain.size))
      return error;
   // The inner text is imported without a password, so if it is wrapped again, the default import
   // refuses it with CRYPTO_ERROR_PASSWORD instead of unwrapping layer after layer.
   return CryptoKey_Import(plain.data, plain.size, nullptr, key);
}

CryptoError ImportPlainKey(CryptoDict const& dict, CryptoKey** key) {
   CryptoCipher const* cipher;
   if (auto error = CryptoCipher_FromString(dict.Get("cipher"), &cipher)) return error;
   Secret bytes;
   if (auto error = dict.GetBase64("key", bytes)) return error;
   return CryptoKey_Create(cipher, bytes.data(), bytes.size(), key);
}

}

namespace Tavrik::Lib {

CryptoError SetWrappedKey(CryptoDict& dict, std::string_view name, CryptoKey const* key,
                          char const* password) {
   Received<char> text;
   if (auto error = CryptoKey_Export(key, password, &text.data, &text.size)) return error;
   dict.SetBase64(name, text.View());
   return CRYPTO_ERROR_SUCCESS;
}

CryptoError GetWrappedKey(CryptoDict const& dict, std::string_view name, char const* password,
                          KeyRef& key) {
   Secret text;
   if (auto error = dict.GetBase64(name, text)) return error;
   return CryptoKey_Import(text.data(), text.size(), password, Out(key));
}

}

CryptoError CryptoKey_Export(CryptoKey const* key, char const* password, char** text,
                             size_t* size) {
   auto const exportKey = key->cipher->exportKey ? key->cipher->exportKey : CryptoKey_DefaultExport;
   return exportKey(key, password, text, size);
}

CryptoError CryptoKey_DefaultExport(CryptoKey const* key, char const* password, char** text,
                                    size_t* size) try {
   // Clears the outputs before anything can throw, so they are defined even when CRYPTO_ERROR_MEM
   // is returned.
   HandOutNothing(text, size);
   CryptoDict dict;
   dict.Set("type", "key");
   dict.Set("cipher", key->cipher->name);
   dict.SetBase64("key", KeyData(key));
   Secret plain = dict.Export();
   if (password)
      return Crypto_PasswordWrapData(password, std::strlen(password), plain.data(), plain.size(),
                                     text, size);
   HandOut(std::move(plain), text, size);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

// Stops at the first format that succeeds. If none does, the error is that of the last attempt,
// not necessarily of the one that came closest.
CryptoError CryptoKey_Import(void const* data, size_t size, char const* password, CryptoKey** key) {
   CryptoError error = CryptoKey_DefaultImport(data, size, password, key);
   decltype(CryptoCipher::importKey) tried = nullptr;  // the sizes of one cipher share it
   for (auto cipher = allCiphers; error && *cipher; ++cipher) {
      // Passes over ciphers without an import function and those that would repeat the last
      // attempt; this relies on the order of allCiphers.
      if (!(*cipher)->importKey || (*cipher)->importKey == tried) continue;
      tried = (*cipher)->importKey;
      error = tried(data, size, password, key);
   }
   return error;
}

CryptoError CryptoKey_DefaultImport(void const* data, size_t size, char const* password,
                                    CryptoKey** key) try {
   *key = nullptr;
   CryptoDict const dict(ViewOf(data, size));
   char const* type = dict.Get("type");
   if (std::strcmp(type, "wrappedData") == 0)
      return ImportEncryptedKey(ViewOf(data, size), password, key);
   if (std::strcmp(type, "key") == 0) return ImportPlainKey(dict, key);
   // A missing entry is told by the address of CryptoDict_NotFound, not by its characters. It must
   // still be a proper string, since strcmp has read it above.
   if (type == CryptoDict_NotFound) {
      Log("CryptoKey_Import: not in export format\n");
   } else {
      Log("CryptoKey_Import: don't know import key type '%s'\n", Tavrik::LoggedText(type).c_str());
   }
   return CRYPTO_ERROR_ALGORITHM;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}
