/*
 * Implements hashing and HMAC behind descriptors, which hold a name, sizes and function pointers.
 * A state pairs a descriptor with a context that the descriptor's own functions create, feed and
 * destroy. The order is Create, then Process as often as needed, then Finish once; Finish releases
 * the state whether it succeeds or not. The Compute functions run this sequence over a single
 * buffer. Both the plain digests and HMAC take their input through Feed, which splits long
 * buffers.
 */
#include <tavrik/lib/cryptoHash.h>

#include <algorithm>

#include <tavrik/lib/log.h>

#include "lib/crypto/blocks.h"
#include "lib/crypto/descriptors.h"
#include "lib/crypto/hmac.h"

using namespace Tavrik::Lib;

namespace {

// The digests take 32-bit lengths.
template <auto update, class Context>
void Feed(Context* context, void const* data, size_t length) {
   // Fits in 32 bits and is a multiple of the 64-byte block, so the pieces leave no partial block
   // between them. For example, 2^31 + 5 bytes go in as two pieces of 2^30 and one of 5.
   size_t constexpr kPiece = 1 << 30;
   for (auto bytes = static_cast<uint8_t const*>(data); length > 0;) {
      size_t const piece = std::min(length, kPiece);
      update(context, bytes, piece);
      bytes += piece;
      length -= piece;
   }
}

// Builds a descriptor from a digest's three functions; the lambdas capture nothing, so they
// convert to plain function pointers. The output size is that of the context's state, which is
// right only for digests that output their whole state, as SHA-1 and SHA-256 do. SHA-224, which
// drops a part, could not be described this way.
template <class Context, auto init, auto update, auto finish>
constexpr CryptoHash Describe(char const* name) {
   return {name,
           kBlockSize,
           sizeof Context::state,
           [](CryptoHashState* state) {
              auto context = new (std::nothrow) Context;
              if (!context) return CRYPTO_ERROR_MEM;
              init(context);
              state->context = context;
              return CRYPTO_ERROR_SUCCESS;
           },
           [](CryptoHashState* state, void const* data, size_t length) {
              Feed<update>(static_cast<Context*>(state->context), data, length);
           },
           [](CryptoHashState* state, void* output) {
              // Frees the context on return, after the Wipe. A null output means that the digest
              // isn't wanted, but the context still has to go.
              std::unique_ptr<Context> const context(static_cast<Context*>(state->context));
              if (output) finish(static_cast<uint8_t*>(output), context.get());
              Wipe(context.get(), sizeof *context);
           }};
}

// Destroys the HMAC even if output is null. HmacSha1::Finish writes all 20 bytes, while a caller
// of the 128-bit variant provides just 16, so the tag is made locally and its first size bytes are
// copied.
CryptoError FinishHmac(CryptoKeyedHashState* state, void* output, size_t size) {
   std::unique_ptr<HmacSha1> const hmac(static_cast<HmacSha1*>(state->context));
   if (output) {
      uint8_t tag[kSHA1Size];
      hmac->Finish(tag);
      std::memcpy(output, tag, size);
      Wipe(tag, sizeof tag);
   }
   return CRYPTO_ERROR_SUCCESS;
}

}

namespace Tavrik::Lib {

HmacSha1::HmacSha1(void const* key, size_t keyLength) {
   uint8_t pad[kBlockSize] = {};
   if (keyLength > sizeof pad) {
      // Here inner only serves to hash the long key, and start sets it up anew below. A key of 64
      // bytes is still used as it is; one of 65 is replaced by its 20-byte digest, with zeros
      // after it.
      SHA1Init(&inner);
      Process(key, keyLength);
      SHA1Final(pad, &inner);
   } else {
      std::copy_n(static_cast<uint8_t const*>(key), keyLength, pad);
   }
   auto const start = [&](SHA1Context& context, uint8_t mask) {
      for (uint8_t& byte : pad) byte ^= mask;
      SHA1Init(&context);
      SHA1Update(&context, pad, sizeof pad);
   };
   start(inner, 0x36);
   // The pad still carries 0x36 from the call before, so this mask takes that off and puts 0x5c on
   // in one pass. The two calls can't be swapped or made independent without changing the masks.
   start(outer, 0x36 ^ 0x5c);
   Wipe(pad, sizeof pad);
}

void HmacSha1::Process(void const* data, size_t length) {
   Feed<SHA1Update>(&inner, data, length);
}

void HmacSha1::Finish(uint8_t tag[kSHA1Size]) {
   // The tag first holds the inner digest, which goes into the outer one, and is then overwritten
   // with the result.
   SHA1Final(tag, &inner);
   SHA1Update(&outer, tag, kSHA1Size);
   SHA1Final(tag, &outer);
}

}

constexpr CryptoHash CryptoHash_SHA_1 =
   Describe<SHA1Context, SHA1Init, SHA1Update, SHA1Final>("SHA-1");
constexpr CryptoHash CryptoHash_SHA_256 =
   Describe<SHA256Context, SHA256_Init, SHA256_Update, SHA256_Final>("SHA-256");

CryptoError CryptoHash_FromString(char const* name, CryptoHash const** hash) {
   static CryptoHash const* const kHashes[] = {&CryptoHash_SHA_1, &CryptoHash_SHA_256, nullptr};
   // The result points to a static descriptor, which the caller must not free.
   return FindDescriptor(kHashes, name, hash);
}

char const* CryptoHash_ToString(CryptoHash const* hash) {
   return hash->name;
}

size_t CryptoHash_GetBlockSize(CryptoHash const* hash) {
   return hash->blockSize;
}

size_t CryptoHash_GetOutputSize(CryptoHash const* hash) {
   return hash->outputSize;
}

// Needs no cleanup of its own, since Finish frees the state even when outputLength is wrong; that
// mistake is reported only after the data has been hashed.
CryptoError CryptoHash_Compute(CryptoHash const* hash, void const* data, size_t length,
                               void* output, size_t outputLength) {
   CryptoHashState* state = CryptoHashState_Create(hash);
   if (!state) return CRYPTO_ERROR_MEM;
   CryptoHashState_Process(state, data, length);
   return CryptoHashState_Finish(state, output, outputLength);
}

CryptoHashState* CryptoHashState_Create(CryptoHash const* hash) {
   std::unique_ptr<CryptoHashState> state(new (std::nothrow) CryptoHashState{hash, nullptr});
   // A failed init has stored no context, so it is enough to free the state. Running out of memory
   // is the one way these inits fail, which is why callers turn null into CRYPTO_ERROR_MEM.
   if (!state || hash->init(state.get())) return nullptr;
   return state.release();
}

void CryptoHashState_Process(CryptoHashState* state, void const* data, size_t length) {
   state->hash->process(state, data, length);
}

// Ends the state in every case, so it must not be used again. The length has to match exactly: a
// 32-byte buffer for SHA-1 is refused like a 16-byte one, and nothing is written to it. A null
// output with length 0 is the way to discard a state; it returns CRYPTO_ERROR_BUFFER but logs
// nothing.
CryptoError CryptoHashState_Finish(CryptoHashState* state, void* output, size_t outputLength) {
   std::unique_ptr<CryptoHashState> const owner(state);
   uint32_t const size = state->hash->outputSize;
   bool const fits = outputLength == size;
   if (output && !fits) {
      Log("hash outputs %u bytes but buffer is %u bytes\n", size, unsigned(outputLength));
   }
   state->hash->finish(state, fits ? output : nullptr);
   return fits ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_BUFFER;
}

CryptoHash const* CryptoHashState_GetHash(CryptoHashState const* state) {
   return state->hash;
}

constexpr CryptoKeyedHash CryptoKeyedHash_HMAC_SHA_1 = {"HMAC-SHA-1", kSHA1Size, CryptoHMAC_Init,
                                                        CryptoHMAC_Process, CryptoHMAC_Finish};
// The same computation as HMAC-SHA-1, of which it outputs the first 16 of the 20 bytes.
constexpr CryptoKeyedHash CryptoKeyedHash_HMAC_SHA_1_128 = {
   "HMAC-SHA-1-128", 16, CryptoHMAC_Init, CryptoHMAC_Process, CryptoHMAC_SHA1_128_Finish};

CryptoError CryptoHMAC_Init(CryptoKeyedHashState* state, void const* key, size_t keyLength) {
   state->context = new (std::nothrow) HmacSha1(key, keyLength);
   return state->context ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_MEM;
}

void CryptoHMAC_Process(CryptoKeyedHashState* state, void const* data, size_t length) {
   static_cast<HmacSha1*>(state->context)->Process(data, length);
}

CryptoError CryptoHMAC_Finish(CryptoKeyedHashState* state, void* output) {
   return FinishHmac(state, output, CryptoKeyedHash_HMAC_SHA_1.outputSize);
}

CryptoError CryptoHMAC_SHA1_128_Finish(CryptoKeyedHashState* state, void* output) {
   return FinishHmac(state, output, CryptoKeyedHash_HMAC_SHA_1_128.outputSize);
}

CryptoError CryptoKeyedHash_FromString(char const* name, CryptoKeyedHash const** keyedHash) {
   static CryptoKeyedHash const* const kKeyedHashes[] = {&CryptoKeyedHash_HMAC_SHA_1,
                                                         &CryptoKeyedHash_HMAC_SHA_1_128, nullptr};
   return FindDescriptor(kKeyedHashes, name, keyedHash);
}

char const* CryptoKeyedHash_ToString(CryptoKeyedHash const* keyedHash) {
   return keyedHash->name;
}

size_t CryptoKeyedHash_GetOutputSize(CryptoKeyedHash const* keyedHash) {
   return keyedHash->outputSize;
}

CryptoError CryptoKeyedHash_Compute(CryptoKeyedHash const* keyedHash, void const* key,
                                    size_t keyLength, void const* data, size_t length, void* output,
                                    size_t outputLength) {
   CryptoKeyedHashState* state = CryptoKeyedHashState_Create(keyedHash, key, keyLength);
   if (!state) return CRYPTO_ERROR_MEM;
   CryptoKeyedHashState_Process(state, data, length);
   return CryptoKeyedHashState_Finish(state, output, outputLength);
}

CryptoKeyedHashState* CryptoKeyedHashState_Create(CryptoKeyedHash const* keyedHash, void const* key,
                                                  size_t keyLength) {
   std::unique_ptr<CryptoKeyedHashState> state(new (std::nothrow)
                                                  CryptoKeyedHashState{keyedHash, nullptr});
   // As with plain hashes, the unique_ptr frees the state if init fails, and null tells the caller
   // so.
   if (!state || keyedHash->init(state.get(), key, keyLength)) return nullptr;
   return state.release();
}

void CryptoKeyedHashState_Process(CryptoKeyedHashState* state, void const* data, size_t length) {
   state->keyedHash->process(state, data, length);
}

CryptoError CryptoKeyedHashState_Finish(CryptoKeyedHashState* state, void* output,
                                        size_t outputLength) {
   std::unique_ptr<CryptoKeyedHashState> const owner(state);
   uint32_t const size = state->keyedHash->outputSize;
   if (outputLength == size) return state->keyedHash->finish(state, output);
   if (output)
      Log("keyedHash outputs %u bytes but buffer is %u bytes\n", size, unsigned(outputLength));
   // The context is known only to the descriptor's functions, so finish has to run even for a
   // wrong length; null makes it free the context without writing a tag.
   state->keyedHash->finish(state, nullptr);
   return CRYPTO_ERROR_BUFFER;
}

CryptoKeyedHash const* CryptoKeyedHashState_GetKeyedHash(CryptoKeyedHashState const* state) {
   return state->keyedHash;
}
