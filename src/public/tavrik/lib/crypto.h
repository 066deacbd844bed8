#pragma once

#include <tavrik/lib/basicTypes.h>

// What the whole cryptography library shares: result codes, wiping, the random source, settings.
// A function that fails sets its results to null and 0. Wipe a secret before you free() it.

enum CryptoError : uint32_t {
   CRYPTO_ERROR_SUCCESS = 0,
   CRYPTO_ERROR_FAILED = 1,
   CRYPTO_ERROR_ALGORITHM = 2,
   CRYPTO_ERROR_BUFFER = 3,
   CRYPTO_ERROR_INVALID = 4,
   CRYPTO_ERROR_RANDOM = 5,
   CRYPTO_ERROR_MEM = 6,
   CRYPTO_ERROR_PASSWORD = 7,
   CRYPTO_ERROR_BAD_PASS = 8,
   CRYPTO_ERROR_IO = 9,
   CRYPTO_ERROR_UNKNOWN = 10,
   CRYPTO_ERROR_NAME = 11,
   CRYPTO_ERROR_NO_CRYPTO = 12,
};

// A source of random bytes. It may carry state of its own after these fields.
struct CryptoPRNG {
   CryptoError (*GetPrettyGoodRandomBytes)(CryptoPRNG* source, void* buffer, size_t length);
   CryptoError (*GetBytesForKey)(CryptoPRNG* source, void* buffer, size_t length);
   void (*Destroy)(CryptoPRNG* source);
};

// Everybody can read the defaults here: they hide keys from a glance and don't protect them. They
// never change, since a stored text reads back only under the value that it was written with.
struct CryptoSettings {
   // Wraps the keys in locator texts and in exports of the key cache.
   char const* locatorPassword = "{6f1c8a52-93d7-4e0b-a5c4-2b7e90d3f816}";
   // Wraps the keys in exports of a user ring.
   char const* ringPassword = "{c04e7b19-5a26-48f3-8d91-e7a3650bc2d4}";
   // For Crypto_ManglePassphrase.
   uint8_t manglingSalt[16] = {0x3b, 0xd2, 0x87, 0x5e, 0x14, 0xa9, 0x60, 0xcf,
                               0x72, 0x0d, 0xe8, 0x41, 0x9c, 0x35, 0xb6, 0xfa};
};

extern "C" {

// With and without the message id.
TAVRIK_API char const* CryptoError_ToMsgString(CryptoError error);
TAVRIK_API char const* CryptoError_ToString(CryptoError error);

// Copies the settings. Call it before their first use, and while no other thread uses them.
TAVRIK_API CryptoError Crypto_SetSettings(CryptoSettings const* settings);

// Never optimized away.
TAVRIK_API void Crypto_Zero(void* buffer, size_t length);
// A new block, or null. The old one, if any, is wiped and freed either way.
TAVRIK_API void* Crypto_ZeroRealloc(void* buffer, size_t oldSize, size_t newSize);

// The operating system's random bytes. Any thread; never destroyed.
extern TAVRIK_API CryptoPRNG CryptoDefaultPRNG;

// From the current source. After a failure the buffer is zero.
TAVRIK_API CryptoError CryptoRandom_GetPrettyGoodRandomBytes(void* buffer, size_t length);
TAVRIK_API CryptoError CryptoRandom_GetBytesForKey(void* buffer, size_t length);
// Null stands for the default source. A source stays the caller's, and must live while it is
// current.
TAVRIK_API CryptoPRNG* CryptoRandom_GetPRNG();
TAVRIK_API void CryptoRandom_SetPRNG(CryptoPRNG* source);

// For tests only: once an RSA key has been made, the current source feeds TLS too. The same seed
// gives the same bytes. One thread at a time. Null when memory ran out.
TAVRIK_API CryptoPRNG* CryptoPRNG_CreateInsecureReproducible(void const* seed, size_t length);
TAVRIK_API void CryptoPRNG_Destroy(CryptoPRNG* source);
}
