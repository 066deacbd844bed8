/*
 * Serves random bytes from one process-wide source that callers can replace. Both drawing
 * functions go through Draw, which reads currentSource and calls the matching function pointer of
 * the source it finds. The default asks Random_Crypto, while HashChain gives a sequence fixed by
 * its seed. CryptoRandom_SetPRNG stores only the pointer, so a source must stay alive as long as
 * it is set.
 */
#include <atomic>

#include <tavrik/lib/cryptoHash.h>
#include <tavrik/lib/random.h>

#include "lib/misc/fatal.h"
#include "lib/misc/secret.h"

using namespace Tavrik::Lib;

namespace {

CryptoError Default_GetRandomBytes(CryptoPRNG*, void* buffer, size_t length) {
   if (Random_Crypto(length, buffer)) return CRYPTO_ERROR_SUCCESS;
   Log("Default_GetRandomBytes: could not obtain random bytes\n");
   return CRYPTO_ERROR_RANDOM;
}

// Hands out the SHA-1 of the seed, then the SHA-1 of that, and so on.
struct HashChain : CryptoPRNG {
   HashChain() : CryptoPRNG{Read, Read, Delete} {}

   // Has to run with the seed before the first Read, since value is unset until then.
   CryptoError Advance(void const* from, size_t length) {
      position = 0;
      return CryptoHash_Compute(&CryptoHash_SHA_1, from, length, value, sizeof value);
   }

   static CryptoError Read(CryptoPRNG* source, void* buffer, size_t length) {
      auto& chain = *static_cast<HashChain*>(source);
      for (uint8_t& byte : std::span(static_cast<uint8_t*>(buffer), length)) {
         // A first read of 50 bytes takes 20 from each of two values and 10 from a third. position
         // then stays at 10 and the next call goes on from there, so the split into calls doesn't
         // change the sequence.
         if (chain.position == sizeof value) {
            if (auto error = chain.Advance(chain.value, sizeof value)) return error;
         }
         byte = chain.value[chain.position++];
      }
      return CRYPTO_ERROR_SUCCESS;
   }

   static void Delete(CryptoPRNG* source) {
      auto chain = static_cast<HashChain*>(source);
      Wipe(chain, sizeof *chain);
      delete chain;
   }

   uint8_t value[20];
   uint32_t position = 0;
};

std::atomic<CryptoPRNG*> currentSource = &CryptoDefaultPRNG;

template <auto operation>
CryptoError Draw(void* buffer, size_t length) {
   // Loaded once, so that the function and the object passed to it belong together even if another
   // thread changes the source meanwhile.
   CryptoPRNG* source = currentSource;
   CryptoError const error = (source->*operation)(source, buffer, length);
   // A source may fail halfway, with part of the buffer filled.
   if (error) Wipe(buffer, length);
   return error;
}

}

constinit CryptoPRNG CryptoDefaultPRNG = {Default_GetRandomBytes, Default_GetRandomBytes,
                                          [](CryptoPRNG*) { NotReached(); }};

CryptoError CryptoRandom_GetPrettyGoodRandomBytes(void* buffer, size_t length) {
   return Draw<&CryptoPRNG::GetPrettyGoodRandomBytes>(buffer, length);
}

CryptoError CryptoRandom_GetBytesForKey(void* buffer, size_t length) {
   return Draw<&CryptoPRNG::GetBytesForKey>(buffer, length);
}

// Null stands for the default, as it does in CryptoRandom_SetPRNG, so the result can be passed
// back there to restore the source.
CryptoPRNG* CryptoRandom_GetPRNG() {
   CryptoPRNG* source = currentSource;
   return source == &CryptoDefaultPRNG ? nullptr : source;
}

void CryptoRandom_SetPRNG(CryptoPRNG* source) {
   currentSource = source ? source : &CryptoDefaultPRNG;
}

CryptoPRNG* CryptoPRNG_CreateInsecureReproducible(void const* seed, size_t length) {
   std::unique_ptr<HashChain> chain(new (std::nothrow) HashChain);
   if (!chain || chain->Advance(seed, length)) return nullptr;
   return chain.release();
}

void CryptoPRNG_Destroy(CryptoPRNG* source) {
   if (source) source->Destroy(source);
}
