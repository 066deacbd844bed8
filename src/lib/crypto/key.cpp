/*
 * Manages reference-counted keys and carries out the operations that their cipher descriptors
 * provide. Keys are built by CryptoKey_Create; CryptoKey_Generate and CryptoKey_GetPublicKey get
 * raw bytes from the cipher and pass them on to it. CryptoKey_Clone adds an owner and
 * CryptoKey_Free removes one. Signing and verifying both hash the data in a CryptoHashState
 * through Start, Process and Finish, and the Finish step uses up that state before the cipher sees
 * the digest.
 */
#include <tavrik/lib/cryptoKey.h>

#include <tavrik/lib/log.h>

#include "lib/crypto/descriptors.h"
#include "lib/crypto/owners.h"

using namespace Tavrik::Lib;

namespace {

// For a key whose cipher holds no state.
struct DeleteKey {
   void operator()(CryptoKey* key) const {
      Wipe(key->keyData, key->keyDataSize);
      // The bytes come from Secret::Release in CryptoKey_Create, so that has to give memory which
      // std::free accepts.
      std::free(key->keyData);
      Wipe(key, sizeof *key);
      delete key;
   }
};

// Finishes the state in any case.
CryptoError Digest(CryptoHashState* state, bool keyIsFit, Received<>& digest) {
   // Read before finishing, which frees the state.
   size_t const size = state->hash->outputSize;
   if (keyIsFit && (digest.data = std::malloc(size))) {
      digest.size = size;
      return CryptoHashState_Finish(state, digest.data, size);
   }
   // Reached with an unfit key or without memory. The call only releases the state, so its error
   // is ignored and the real reason returned.
   CryptoHashState_Finish(state, nullptr, 0);
   return keyIsFit ? CRYPTO_ERROR_MEM : CRYPTO_ERROR_INVALID;
}

}

// Ciphers that share an importKey have to stay next to each other, because CryptoKey_Import skips
// a function only if it was the last one tried. The null ends that loop.
CryptoCipher const* const allCiphers[] = {
   &CryptoCipherAES_128,  &CryptoCipherAES_192,  &CryptoCipherAES_256,  &CryptoCipherRSA_512,
   &CryptoCipherRSA_1024, &CryptoCipherRSA_2048, &CryptoCipherRSA_4096, nullptr};

CryptoError CryptoCipher_FromString(char const* name, CryptoCipher const** cipher) {
   return FindDescriptor(allCiphers, name, cipher);
}

char const* CryptoCipher_ToString(CryptoCipher const* cipher) {
   return cipher->name;
}

CryptoCipherType CryptoCipher_GetType(CryptoCipher const* cipher) {
   return cipher->type;
}

// CBC takes an IV of exactly one block.
size_t CryptoCipher_GetIVSize(CryptoCipher const* cipher) {
   return cipher->blockSize;
}

CryptoError CryptoKey_Create(CryptoCipher const* cipher, void const* data, size_t size,
                             CryptoKey** key) try {
   *key = nullptr;
   // The size is kept in 32 bits, so anything from 2^32 bytes up is refused rather than cut short.
   if (size != uint32_t(size)) return CRYPTO_ERROR_BUFFER;
   // The count starts at 1, for the caller. Until the release below, a failure destroys the key
   // through DeleteKey, which doesn't call the cipher's freeKey; an initKey that fails therefore
   // has to clean up its own state.
   std::unique_ptr<CryptoKey, DeleteKey> created(new CryptoKey{1, cipher});
   created->keyData = Secret(data, size).Release();
   created->keyDataSize = size;
   if (auto error = cipher->initKey(created.get())) return error;
   *key = created.release();
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError CryptoKey_Generate(CryptoCipher const* cipher, CryptoKey** key) {
   *key = nullptr;
   Received bytes;
   if (auto error = cipher->generateKey(cipher, &bytes.data, &bytes.size)) {
      Log("CryptoKey_Generate: generation of %s key failed\n", cipher->name);
      return error;
   }
   return CryptoKey_Create(cipher, bytes.data, bytes.size, key);
}

// Returns the same key, not a copy, and each clone needs its own CryptoKey_Free.
CryptoKey* CryptoKey_Clone(CryptoKey* key) {
   ++key->refCount;
   return key;
}

void CryptoKey_Free(CryptoKey* key) {
   if (!key || --key->refCount != 0) return;
   // The cipher's state goes first, while the key and its bytes are still there for freeKey to
   // use.
   key->cipher->freeKey(key);
   DeleteKey()(key);
}

CryptoCipher const* CryptoKey_GetCipher(CryptoKey const* key) {
   return key->cipher;
}

// Gives a pointer into the key, not a copy, so it is good only while the key lives.
void CryptoKey_GetKeyData(CryptoKey const* key, void const** data, size_t* size) {
   *data = key->keyData;
   *size = key->keyDataSize;
}

Bool CryptoKey_HasPrivateKey(CryptoKey const* key) {
   return key->hasPrivateKey;
}

// A key without a private part is returned itself, with one more reference; otherwise a new key is
// made. Either way the caller owns one reference to the result.
CryptoError CryptoKey_GetPublicKey(CryptoKey* key, CryptoKey** publicKey) {
   if (!key->hasPrivateKey) {
      *publicKey = CryptoKey_Clone(key);
      return CRYPTO_ERROR_SUCCESS;
   }
   *publicKey = nullptr;
   Received bytes;
   if (auto error = key->cipher->getPublicKey(key, &bytes.data, &bytes.size)) return error;
   return CryptoKey_Create(key->cipher, bytes.data, bytes.size, publicKey);
}

CryptoError CryptoKey_SignStart(CryptoHash const* hash, CryptoHashState** state) {
   *state = CryptoHashState_Create(hash);
   return *state ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_MEM;
}

void CryptoKey_SignProcess(CryptoHashState* state, void const* data, size_t size) {
   CryptoHashState_Process(state, data, size);
}

CryptoError CryptoKey_SignFinish(CryptoHashState* state, CryptoKey const* key, void** signature,
                                 size_t* signatureSize) {
   if (signature) *signature = nullptr;
   if (signatureSize) *signatureSize = 0;
   // Taken now, since Digest frees the state and the cipher still needs to know the hash.
   CryptoHash const* hash = state->hash;
   bool const canSign = key->cipher->type == CRYPTO_CIPHER_PUBLIC_KEY && key->hasPrivateKey;
   Received digest;
   if (auto error = Digest(state, canSign, digest)) return error;
   // A null signature is a way to abandon the operation: the state is gone by now, and an unfit
   // key has been reported above.
   if (!signature) return CRYPTO_ERROR_SUCCESS;
   return key->cipher->sign(key, hash, digest.data, digest.size, signature, signatureSize);
}

CryptoError CryptoKey_Sign(CryptoKey const* key, void const* data, size_t size,
                           CryptoHash const* hash, void** signature, size_t* signatureSize) {
   CryptoHashState* state;
   if (auto error = CryptoKey_SignStart(hash, &state)) {
      // CryptoKey_SignFinish, which otherwise clears the outputs, is not reached on this path.
      if (signature) HandOutNothing(signature, signatureSize);
      return error;
   }
   CryptoKey_SignProcess(state, data, size);
   return CryptoKey_SignFinish(state, key, signature, signatureSize);
}

CryptoError CryptoKey_VerifyStart(CryptoHash const* hash, CryptoHashState** state) {
   return CryptoKey_SignStart(hash, state);
}

void CryptoKey_VerifyProcess(CryptoHashState* state, void const* data, size_t size) {
   CryptoHashState_Process(state, data, size);
}

CryptoError CryptoKey_VerifyFinish(CryptoHashState* state, CryptoKey const* key,
                                   void const* signature, size_t signatureSize) {
   CryptoHash const* hash = state->hash;
   Received digest;
   // Checking needs no private part, only a public-key cipher. This comes before the test for an
   // empty signature so that the state is released in that case too.
   if (auto error = Digest(state, key->cipher->type == CRYPTO_CIPHER_PUBLIC_KEY, digest))
      return error;
   if (signatureSize == 0) return CRYPTO_ERROR_FAILED;
   return key->cipher->verify(key, hash, digest.data, digest.size, signature, signatureSize);
}

CryptoError CryptoKey_Verify(CryptoKey const* key, void const* data, size_t size,
                             CryptoHash const* hash, void const* signature, size_t signatureSize) {
   CryptoHashState* state;
   if (auto error = CryptoKey_VerifyStart(hash, &state)) return error;
   CryptoKey_VerifyProcess(state, data, size);
   return CryptoKey_VerifyFinish(state, key, signature, signatureSize);
}
