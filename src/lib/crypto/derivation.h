#pragma once

#include <tavrik/lib/cryptoPassword.h>

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/owners.h"

namespace Tavrik::Lib {

uint32_t constexpr kMaxStoredRounds = 10'000'000;

// How a password becomes a key, as wrapped data and passphrase locators store it. Its methods throw
// std::bad_alloc.
struct Derivation {
   CryptoError DrawSalt(size_t size = 8);
   CryptoError ReadFrom(CryptoDict const& dict);
   void WriteTo(CryptoDict& dict) const;
   // Refuses more rounds than an honest text asks for.
   CryptoError MakeKey(std::string_view password, KeyRef& key) const;

   CryptoPass2Key const* pass2key = &CryptoPass2Key_PBKDF2_HMAC_SHA_1;
   CryptoCipher const* cipher = &CryptoCipherAES_128;
   uint32_t rounds = 1000;
   Secret salt;
};

}
