#pragma once

#include <tavrik/lib/crypto.h>

// Hashes and keyed hashes, chosen by descriptor or by name. A state is created, fed and finished
// once; the finish frees it, whatever its result.

struct CryptoHashState;
struct CryptoKeyedHashState;

struct CryptoHash {
   char const* name;
   uint32_t blockSize;
   uint32_t outputSize;
   CryptoError (*init)(CryptoHashState* state);
   void (*process)(CryptoHashState* state, void const* data, size_t length);
   // Destroys the context. `output` may be null.
   void (*finish)(CryptoHashState* state, void* output);
};

struct CryptoHashState {
   CryptoHash const* hash;
   void* context;
};

struct CryptoKeyedHash {
   char const* name;
   uint32_t outputSize;
   CryptoError (*init)(CryptoKeyedHashState* state, void const* key, size_t keyLength);
   void (*process)(CryptoKeyedHashState* state, void const* data, size_t length);
   CryptoError (*finish)(CryptoKeyedHashState* state, void* output);
};

struct CryptoKeyedHashState {
   CryptoKeyedHash const* keyedHash;
   void* context;
};

extern "C" {

extern TAVRIK_API CryptoHash const CryptoHash_SHA_1;    // "SHA-1"
extern TAVRIK_API CryptoHash const CryptoHash_SHA_256;  // "SHA-256"

// Names must match exactly.
TAVRIK_API CryptoError CryptoHash_FromString(char const* name, CryptoHash const** hash);
TAVRIK_API char const* CryptoHash_ToString(CryptoHash const* hash);
TAVRIK_API size_t CryptoHash_GetBlockSize(CryptoHash const* hash);
TAVRIK_API size_t CryptoHash_GetOutputSize(CryptoHash const* hash);
TAVRIK_API CryptoError CryptoHash_Compute(CryptoHash const* hash, void const* data, size_t length,
                                          void* output, size_t outputLength);

// Null on failure.
TAVRIK_API CryptoHashState* CryptoHashState_Create(CryptoHash const* hash);
TAVRIK_API void CryptoHashState_Process(CryptoHashState* state, void const* data, size_t length);
// Any length but the hash's gives CRYPTO_ERROR_BUFFER and leaves the output alone. To abandon a
// state, pass null and 0.
TAVRIK_API CryptoError CryptoHashState_Finish(CryptoHashState* state, void* output,
                                              size_t outputLength);
TAVRIK_API CryptoHash const* CryptoHashState_GetHash(CryptoHashState const* state);

// The same for keyed hashes.
extern TAVRIK_API CryptoKeyedHash const CryptoKeyedHash_HMAC_SHA_1;      // "HMAC-SHA-1"
extern TAVRIK_API CryptoKeyedHash const CryptoKeyedHash_HMAC_SHA_1_128;  // "HMAC-SHA-1-128"

TAVRIK_API CryptoError CryptoKeyedHash_FromString(char const* name,
                                                  CryptoKeyedHash const** keyedHash);
TAVRIK_API char const* CryptoKeyedHash_ToString(CryptoKeyedHash const* keyedHash);
TAVRIK_API size_t CryptoKeyedHash_GetOutputSize(CryptoKeyedHash const* keyedHash);
TAVRIK_API CryptoError CryptoKeyedHash_Compute(CryptoKeyedHash const* keyedHash, void const* key,
                                               size_t keyLength, void const* data, size_t length,
                                               void* output, size_t outputLength);

TAVRIK_API CryptoKeyedHashState* CryptoKeyedHashState_Create(CryptoKeyedHash const* keyedHash,
                                                             void const* key, size_t keyLength);
TAVRIK_API void CryptoKeyedHashState_Process(CryptoKeyedHashState* state, void const* data,
                                             size_t length);
TAVRIK_API CryptoError CryptoKeyedHashState_Finish(CryptoKeyedHashState* state, void* output,
                                                   size_t outputLength);
TAVRIK_API CryptoKeyedHash const* CryptoKeyedHashState_GetKeyedHash(
   CryptoKeyedHashState const* state);

// The operations of the two HMAC descriptors.
TAVRIK_API CryptoError CryptoHMAC_Init(CryptoKeyedHashState* state, void const* key,
                                       size_t keyLength);
TAVRIK_API void CryptoHMAC_Process(CryptoKeyedHashState* state, void const* data, size_t length);
TAVRIK_API CryptoError CryptoHMAC_Finish(CryptoKeyedHashState* state, void* output);
TAVRIK_API CryptoError CryptoHMAC_SHA1_128_Finish(CryptoKeyedHashState* state, void* output);
}
