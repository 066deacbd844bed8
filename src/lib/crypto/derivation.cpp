#include "lib/crypto/derivation.h"

#include <algorithm>

#include <tavrik/lib/log.h>

#include "lib/crypto/blocks.h"
#include "lib/crypto/descriptors.h"
#include "lib/crypto/hmac.h"

using namespace Tavrik::Lib;

namespace {

// Replaces the digest at the start of a padded block by the hash of the key's block and this one.
void HashAgain(SHA1Context const& keyed, uint32_t (&state)[5], uint8_t* block) {
   std::copy_n(keyed.state, 5, state);
   SHA1Transform(state, block);
   uint32_t words[5];
   for (int i = 0; i < 5; ++i) words[i] = __builtin_bswap32(state[i]);
   std::memcpy(block, words, sizeof words);
}

// RFC 2898. After the first round every message has the same length, and so the same padding.
CryptoError PBKDF2(CryptoPass2Key const*, int32_t rounds, void const* password,
                   size_t passwordLength, void const* salt, size_t saltLength, void* output,
                   size_t outputLength) {
   if (rounds < 1) {
      Log("PBKDF2: at least one round required (%d requested)\n", rounds);
      Wipe(output, outputLength);
      return CRYPTO_ERROR_FAILED;
   }
   struct {
      uint8_t block[kBlockSize];
      uint32_t state[5];
      uint8_t sum[kSHA1Size];
   } work = {};
   size_t constexpr kBits = 8 * (kBlockSize + kSHA1Size);
   work.block[kSHA1Size] = 0x80;
   work.block[kBlockSize - 2] = kBits >> 8;
   work.block[kBlockSize - 1] = kBits & 0xff;

   HmacSha1 const keyed(password, passwordLength);
   for (size_t done = 0; done < outputLength; done += kSHA1Size) {
      uint32_t const index = __builtin_bswap32(done / kSHA1Size + 1);
      HmacSha1 first = keyed;
      first.Process(salt, saltLength);
      first.Process(&index, sizeof index);
      first.Finish(work.block);
      std::copy_n(work.block, kSHA1Size, work.sum);
      for (int32_t round = 1; round < rounds; ++round) {
         HashAgain(keyed.inner, work.state, work.block);
         HashAgain(keyed.outer, work.state, work.block);
         for (size_t i = 0; i < kSHA1Size; ++i) work.sum[i] ^= work.block[i];
      }
      std::memcpy(static_cast<uint8_t*>(output) + done, work.sum,
                  std::min(kSHA1Size, outputLength - done));
   }
   Wipe(&work, sizeof work);
   return CRYPTO_ERROR_SUCCESS;
}

CryptoError Derive(CryptoPass2Key const* pass2key, CryptoCipher const* cipher, int32_t rounds,
                   std::string_view password, std::string_view salt, Secret& keyData) {
   if (cipher->keySize == UINT32_MAX) return CRYPTO_ERROR_MEM;
   if (rounds < 1) {
      Log("CryptoPass2Key_Compute: at least one round required (%d requested)\n", rounds);
      return CRYPTO_ERROR_FAILED;
   }
   keyData.Resize(cipher->keySize);
   return pass2key->deriveKey(pass2key, rounds, password.data(), password.size(), salt.data(),
                              salt.size(), keyData.data(), keyData.size());
}

// Gives `use` the caller's salt or a new one, which the caller gets only when `use` succeeds.
template <class Use>
CryptoError WithSalt(void** salt, size_t* saltLength, Use use) try {
   if (*salt) return use(ViewOf(*salt, *saltLength));
   *saltLength = 0;
   Derivation fresh;
   if (auto error = fresh.DrawSalt()) return error;
   if (auto error = use(fresh.salt.View())) return error;
   HandOut(std::move(fresh.salt), salt, saltLength);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

}

namespace Tavrik::Lib {

CryptoError Derivation::DrawSalt(size_t size) {
   salt.Resize(size);
   return CryptoRandom_GetPrettyGoodRandomBytes(salt.data(), size);
}

CryptoError Derivation::ReadFrom(CryptoDict const& dict) {
   if (auto error = CryptoPass2Key_FromString(dict.Get("pass2key"), &pass2key)) return error;
   if (auto error = CryptoCipher_FromString(dict.Get("cipher"), &cipher)) return error;
   if (auto error = dict.GetUint32("rounds", rounds)) return error;
   return dict.GetBase64("salt", salt);
}

void Derivation::WriteTo(CryptoDict& dict) const {
   dict.Set("pass2key", pass2key->name);
   dict.Set("cipher", cipher->name);
   dict.SetUint32("rounds", rounds);
   dict.SetBase64("salt", salt.View());
}

CryptoError Derivation::MakeKey(std::string_view password, KeyRef& key) const {
   if (rounds > kMaxStoredRounds) {
      Log("CryptoPass2Key_Compute: at most %u rounds allowed (%u requested)\n", kMaxStoredRounds,
          rounds);
      return CRYPTO_ERROR_FAILED;
   }
   Secret keyData;
   if (auto error = Derive(pass2key, cipher, rounds, password, salt.View(), keyData)) return error;
   return CryptoKey_Create(cipher, keyData.data(), keyData.size(), Out(key));
}

}

constexpr CryptoPass2Key CryptoPass2Key_PBKDF2_HMAC_SHA_1 = {"PBKDF2-HMAC-SHA-1", PBKDF2};

CryptoError CryptoPass2Key_FromString(char const* name, CryptoPass2Key const** pass2key) {
   static CryptoPass2Key const* const kAll[] = {&CryptoPass2Key_PBKDF2_HMAC_SHA_1, nullptr};
   return FindDescriptor(kAll, name, pass2key);
}

char const* CryptoPass2Key_ToString(CryptoPass2Key const* pass2key) {
   return pass2key->name;
}

CryptoError CryptoPass2Key_Compute(CryptoPass2Key const* pass2key, CryptoCipher const* cipher,
                                   int32_t rounds, void const* password, size_t passwordLength,
                                   void** salt, size_t* saltLength, void** keyData,
                                   size_t* keyDataLength) {
   HandOutNothing(keyData, keyDataLength);
   return WithSalt(salt, saltLength, [&](std::string_view usedSalt) {
      Secret bytes;
      auto const error =
         Derive(pass2key, cipher, rounds, ViewOf(password, passwordLength), usedSalt, bytes);
      if (!error) HandOut(std::move(bytes), keyData, keyDataLength);
      return error;
   });
}

CryptoError CryptoPass2Key_MakeKey(CryptoPass2Key const* pass2key, CryptoCipher const* cipher,
                                   int32_t rounds, void const* password, size_t passwordLength,
                                   void** salt, size_t* saltLength, CryptoKey** key) {
   *key = nullptr;
   return WithSalt(salt, saltLength, [&](std::string_view usedSalt) {
      Secret bytes;
      auto const error =
         Derive(pass2key, cipher, rounds, ViewOf(password, passwordLength), usedSalt, bytes);
      return error ? error : CryptoKey_Create(cipher, bytes.data(), bytes.size(), key);
   });
}
