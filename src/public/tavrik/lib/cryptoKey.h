#pragma once

#include <atomic>

#include <tavrik/lib/cryptoHash.h>

// Ciphers and their keys. A key never changes and counts its references, so threads may share it.
// Buffers and texts that come through a pointer to a pointer are new. The first use of RSA loads
// OpenSSL (<tavrik/lib/ssl.h>) unless the program has done so. Where that can't be loaded, the call
// gives CRYPTO_ERROR_FAILED, and the next one tries again.

struct CryptoKey;

enum CryptoCipherType : uint32_t { CRYPTO_CIPHER_SYMMETRIC = 0, CRYPTO_CIPHER_PUBLIC_KEY = 1 };

// What a cipher can't do is null.
struct CryptoCipher {
   char const* name;
   CryptoCipherType type;
   uint32_t blockSize;  // both sizes are 0xFFFFFFFF for a public-key cipher
   uint32_t keySize;
   CryptoError (*initKey)(CryptoKey* key);
   CryptoError (*generateKey)(CryptoCipher const* cipher, void** data, size_t* size);
   CryptoError (*getPublicKey)(CryptoKey const* key, void** data, size_t* size);
   void (*freeKey)(CryptoKey* key);
   void (*encryptBlock)(CryptoKey const* key, void const* input, void* output);
   void (*decryptBlock)(CryptoKey const* key, void const* input, void* output);
   CryptoError (*publicEncrypt)(CryptoKey const* key, void const* input, size_t inputSize,
                                void** output, size_t* outputSize);
   // `inputSize`: the bytes available, afterwards the bytes consumed.
   CryptoError (*privateDecrypt)(CryptoKey const* key, void const* input, size_t* inputSize,
                                 void** output, size_t* outputSize);
   CryptoError (*sign)(CryptoKey const* key, CryptoHash const* hash, void const* digest,
                       size_t digestSize, void** signature, size_t* signatureSize);
   CryptoError (*verify)(CryptoKey const* key, CryptoHash const* hash, void const* digest,
                         size_t digestSize, void const* signature, size_t signatureSize);
   CryptoError (*importKey)(void const* data, size_t size, char const* password, CryptoKey** key);
   CryptoError (*exportKey)(CryptoKey const* key, char const* password, char** text, size_t* size);
   // Whole buffers at once, in place of block after block.
   void (*cbcEncrypt)(CryptoKey const* key, void const* input, void* output, void* iv,
                      size_t blocks);
   void (*cbcDecrypt)(CryptoKey const* key, void const* input, void* output, void* iv,
                      size_t blocks);
   void (*ctrCrypt)(CryptoKey const* key, uint64_t offset, void const* input, void* output,
                    size_t size);
};

// The fields are for the cipher's operations.
struct CryptoKey {
   std::atomic<uint32_t> refCount;
   CryptoCipher const* cipher;
   uint8_t* keyData;  // AES: the bytes of the key. RSA: PEM, PKCS #8 if private, else PKCS #1.
   uint32_t keyDataSize;
   void* state;
   Bool hasPrivateKey;
};

extern "C" {

// Named "AES-128" ... "RSA-4096".
extern TAVRIK_API CryptoCipher const CryptoCipherAES_128;
extern TAVRIK_API CryptoCipher const CryptoCipherAES_192;
extern TAVRIK_API CryptoCipher const CryptoCipherAES_256;
extern TAVRIK_API CryptoCipher const CryptoCipherRSA_512;
extern TAVRIK_API CryptoCipher const CryptoCipherRSA_1024;
extern TAVRIK_API CryptoCipher const CryptoCipherRSA_2048;
extern TAVRIK_API CryptoCipher const CryptoCipherRSA_4096;
// In this order, ended by null.
extern TAVRIK_API CryptoCipher const* const allCiphers[];

// The name must match exactly.
TAVRIK_API CryptoError CryptoCipher_FromString(char const* name, CryptoCipher const** cipher);
TAVRIK_API char const* CryptoCipher_ToString(CryptoCipher const* cipher);
TAVRIK_API CryptoCipherType CryptoCipher_GetType(CryptoCipher const* cipher);
TAVRIK_API size_t CryptoCipher_GetIVSize(CryptoCipher const* cipher);

// Copies the data.
TAVRIK_API CryptoError CryptoKey_Create(CryptoCipher const* cipher, void const* data, size_t size,
                                        CryptoKey** key);
TAVRIK_API CryptoError CryptoKey_Generate(CryptoCipher const* cipher, CryptoKey** key);
// One more reference to the same key, and one less. Free takes null.
TAVRIK_API CryptoKey* CryptoKey_Clone(CryptoKey* key);
TAVRIK_API void CryptoKey_Free(CryptoKey* key);

TAVRIK_API CryptoCipher const* CryptoKey_GetCipher(CryptoKey const* key);
// The key's own bytes, not a copy.
TAVRIK_API void CryptoKey_GetKeyData(CryptoKey const* key, void const** data, size_t* size);
TAVRIK_API Bool CryptoKey_HasPrivateKey(CryptoKey const* key);
// A key without a private part, a symmetric one too, gives a reference to itself.
TAVRIK_API CryptoError CryptoKey_GetPublicKey(CryptoKey* key, CryptoKey** publicKey);

// The block modes, for symmetric keys. Input and output may be the same.
// One block.
TAVRIK_API CryptoError CryptoKey_ECBEncrypt(CryptoKey const* key, void const* input, void* output,
                                            size_t size);
TAVRIK_API CryptoError CryptoKey_ECBDecrypt(CryptoKey const* key, void const* input, void* output,
                                            size_t size);
// Whole blocks. The IV is updated, so that the next call continues the chain.
TAVRIK_API CryptoError CryptoKey_CBCEncrypt(CryptoKey const* key, void* iv, size_t ivSize,
                                            void const* input, void* output, size_t size);
TAVRIK_API CryptoError CryptoKey_CBCDecrypt(CryptoKey const* key, void* iv, size_t ivSize,
                                            void const* input, void* output, size_t size);
// `offset` is a byte position in the key's one stream: there is no nonce, so never encrypt two
// texts at the same position.
TAVRIK_API CryptoError CryptoKey_CTREncrypt(CryptoKey const* key, uint64_t offset,
                                            void const* input, void* output, size_t size);
TAVRIK_API CryptoError CryptoKey_CTRDecrypt(CryptoKey const* key, uint64_t offset,
                                            void const* input, void* output, size_t size);

// A random IV, the padded data in CBC, and the keyed hash of the plain data. A public key wraps a
// fresh AES-128 key in front of that and always uses HMAC-SHA-1. Decrypting fails when the key is
// wrong or a byte was changed.
TAVRIK_API CryptoError CryptoKey_EncryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                                void const* data, size_t size, void** output,
                                                size_t* outputSize);
TAVRIK_API CryptoError CryptoKey_DecryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                                void const* input, size_t inputSize, void** data,
                                                size_t* size);

// Signatures. RSA takes SHA-1 only.
TAVRIK_API CryptoError CryptoKey_Sign(CryptoKey const* key, void const* data, size_t size,
                                      CryptoHash const* hash, void** signature,
                                      size_t* signatureSize);
TAVRIK_API CryptoError CryptoKey_Verify(CryptoKey const* key, void const* data, size_t size,
                                        CryptoHash const* hash, void const* signature,
                                        size_t signatureSize);
// The same in pieces. A finish always frees the state; with a null `signature` nothing is signed.
TAVRIK_API CryptoError CryptoKey_SignStart(CryptoHash const* hash, CryptoHashState** state);
TAVRIK_API void CryptoKey_SignProcess(CryptoHashState* state, void const* data, size_t size);
TAVRIK_API CryptoError CryptoKey_SignFinish(CryptoHashState* state, CryptoKey const* key,
                                            void** signature, size_t* signatureSize);
TAVRIK_API CryptoError CryptoKey_VerifyStart(CryptoHash const* hash, CryptoHashState** state);
TAVRIK_API void CryptoKey_VerifyProcess(CryptoHashState* state, void const* data, size_t size);
TAVRIK_API CryptoError CryptoKey_VerifyFinish(CryptoHashState* state, CryptoKey const* key,
                                              void const* signature, size_t signatureSize);

// Keys as text, under a password or with null in the clear: PEM for RSA, else the default form
// "type=key:cipher=...:key=...". `size` doesn't count the NUL. Import tries all forms and reports
// the failure of the last. Nothing ever asks on the terminal. An RSA key's password has 1,024 bytes
// at most.
TAVRIK_API CryptoError CryptoKey_Export(CryptoKey const* key, char const* password, char** text,
                                        size_t* size);
TAVRIK_API CryptoError CryptoKey_Import(void const* data, size_t size, char const* password,
                                        CryptoKey** key);
TAVRIK_API CryptoError CryptoKey_DefaultExport(CryptoKey const* key, char const* password,
                                               char** text, size_t* size);
TAVRIK_API CryptoError CryptoKey_DefaultImport(void const* data, size_t size, char const* password,
                                               CryptoKey** key);

// Operations of the RSA descriptors. An imported key gets the cipher of its real size.
TAVRIK_API CryptoError CryptoRSA_Import(void const* data, size_t size, char const* password,
                                        CryptoKey** key);
TAVRIK_API CryptoError CryptoRSA_Export(CryptoKey const* key, char const* password, char** text,
                                        size_t* size);
TAVRIK_API CryptoError CryptoRSA_Verify(CryptoKey const* key, CryptoHash const* hash,
                                        void const* digest, size_t digestSize,
                                        void const* signature, size_t signatureSize);
}
