#pragma once

#include <tavrik/lib/cryptoKey.h>

// Passwords: asking for them, making keys of them, protecting data with them.

struct CryptoPass2Key {
   char const* name;
   CryptoError (*deriveKey)(CryptoPass2Key const* pass2key, int32_t rounds, void const* password,
                            size_t passwordLength, void const* salt, size_t saltLength,
                            void* output, size_t outputLength);
};

extern "C" {

extern TAVRIK_API CryptoPass2Key const CryptoPass2Key_PBKDF2_HMAC_SHA_1;  // "PBKDF2-HMAC-SHA-1"

TAVRIK_API CryptoError CryptoPass2Key_FromString(char const* name, CryptoPass2Key const** pass2key);
TAVRIK_API char const* CryptoPass2Key_ToString(CryptoPass2Key const* pass2key);

// New key data, or a key, for a symmetric cipher. Where `*salt` is null, success leaves a new
// random salt of 8 bytes there.
TAVRIK_API CryptoError CryptoPass2Key_Compute(CryptoPass2Key const* pass2key,
                                              CryptoCipher const* cipher, int32_t rounds,
                                              void const* password, size_t passwordLength,
                                              void** salt, size_t* saltLength, void** keyData,
                                              size_t* keyDataLength);
TAVRIK_API CryptoError CryptoPass2Key_MakeKey(CryptoPass2Key const* pass2key,
                                              CryptoCipher const* cipher, int32_t rounds,
                                              void const* password, size_t passwordLength,
                                              void** salt, size_t* saltLength, CryptoKey** key);

// A new one-line text that names its own algorithms; its length doesn't count the NUL.
TAVRIK_API CryptoError Crypto_PasswordWrapData(void const* password, size_t passwordLength,
                                               void const* data, size_t size, char** text,
                                               size_t* textLength);
// New data. A wrong password and changed data give CRYPTO_ERROR_BAD_PASS; a text that asks for more
// than 10,000,000 rounds fails at once.
TAVRIK_API CryptoError Crypto_PasswordUnwrapData(void const* password, size_t passwordLength,
                                                 char const* text, size_t textLength, void** data,
                                                 size_t* size);

// Reads a line without echo from the terminal on standard input; the prompt, if any, goes to
// standard error. With `confirm`, asks until a line is empty or is repeated. A new text, or null
// without a terminal and at the end of the input. SIGINT, SIGQUIT, SIGTERM and SIGTSTP take effect
// once the echo is back; a process that lives on gets null, or after SIGTSTP is asked again. One
// thread at a time.
TAVRIK_API char* Crypto_GetPassword(char const* prompt, Bool confirm);

// A new text of 24 characters, the same for the same passphrase and CryptoSettings::manglingSalt.
TAVRIK_API CryptoError Crypto_ManglePassphrase(void const* passphrase, size_t length, char** text);
}
