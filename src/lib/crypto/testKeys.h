#pragma once

#include <string>

#include <gtest/gtest.h>

#include "lib/crypto/owners.h"

// For tests.
namespace Tavrik::Lib {

inline std::string Hex(std::string_view bytes) {
   std::string hex;
   for (unsigned char byte : bytes)
      hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
   return hex;
}

// The bytes 0, 1, 2, ...
inline std::string Counting(size_t size) {
   std::string bytes(size, 0);
   for (size_t i = 0; i < size; ++i) bytes[i] = char(i);
   return bytes;
}

inline KeyRef KeyOf(std::string_view data, CryptoCipher const* cipher = &CryptoCipherAES_128) {
   KeyRef key;
   EXPECT_EQ(CryptoKey_Create(cipher, data.data(), data.size(), Out(key)), CRYPTO_ERROR_SUCCESS);
   return key;
}

inline KeyRef NewKey(CryptoCipher const* cipher = &CryptoCipherAES_128) {
   KeyRef key;
   EXPECT_EQ(CryptoKey_Generate(cipher, Out(key)), CRYPTO_ERROR_SUCCESS);
   return key;
}

inline std::string Replaced(std::string text, std::string const& from, std::string const& to) {
   return text.replace(text.find(from), from.size(), to);
}

// The current random source while it lives.
class SeededRandom {
public:
   SeededRandom() { CryptoRandom_SetPRNG(CryptoPRNG_CreateInsecureReproducible("seed", 4)); }
   ~SeededRandom() {
      CryptoPRNG* source = CryptoRandom_GetPRNG();
      CryptoRandom_SetPRNG(nullptr);
      CryptoPRNG_Destroy(source);
   }
};

}
