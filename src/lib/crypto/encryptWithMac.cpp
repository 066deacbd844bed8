/*
 * Encrypts a buffer together with a MAC and undoes this, for symmetric and for public keys. Both
 * entry points go through Transform, which picks a routine by the cipher's type, collects the
 * output in a Secret and hands it out only when there was no error. A symmetric key yields the IV,
 * the padded CBC blocks and a tag of the plain text. A public key wraps a newly generated session
 * key, puts that in front and leaves the rest to the symmetric routines.
 */
#include <algorithm>

#include <tavrik/lib/log.h>

#include "lib/crypto/owners.h"

using namespace Tavrik::Lib;

namespace {

// What a public key encrypts with.
CryptoCipher const* const kSessionCipher = &CryptoCipherAES_128;
// Decryption takes this pair for granted instead of reading it from the input, so changing either
// one makes existing ciphertexts unreadable.
CryptoKeyedHash const* const kSessionMac = &CryptoKeyedHash_HMAC_SHA_1;

// The tag needs room for mac->outputSize bytes.
CryptoError Authenticate(CryptoKey const* key, CryptoKeyedHash const* mac, std::string_view plain,
                         uint8_t* tag) {
   return CryptoKeyedHash_Compute(mac, key->keyData, key->keyDataSize, plain.data(), plain.size(),
                                  tag, mac->outputSize);
}

// Takes the same time wherever they differ.
bool TagsEqual(uint8_t const* a, uint8_t const* b, size_t size) {
   // Being volatile, it has to be read and written in each round, so the compiler can't end the
   // loop at the first difference.
   uint8_t volatile difference = 0;
   for (size_t i = 0; i < size; ++i) difference = difference | (a[i] ^ b[i]);
   return difference == 0;
}

// The last block is filled with the number of bytes that it lacks, from 1 to all.
CryptoError EncryptWithPadding(CryptoKey const* key, Secret iv, std::string_view plain,
                               uint8_t* output) {
   size_t const blockSize = iv.size();
   // With blocks of 16 bytes, a text of 20 gives whole = 16 and then 12 bytes of value 12; a text
   // of 32 gives whole = 32 and one more block made of sixteen 16s.
   size_t const whole = plain.size() / blockSize * blockSize;
   if (auto error = CryptoKey_CBCEncrypt(key, iv.data(), blockSize, plain.data(), output, whole))
      return error;
   Secret last(plain.substr(whole));
   size_t const padding = blockSize - last.size();
   std::fill_n(last.Extend(padding), padding, padding);
   // The first call left its last encrypted block in iv, or left iv alone if whole is 0, so this
   // call carries on the same chain.
   return CryptoKey_CBCEncrypt(key, iv.data(), blockSize, last.data(), output + whole, blockSize);
}

// Needs at least one encrypted block, which the caller's minimum size ensures, and an empty plain,
// because the final Resize counts from its start.
CryptoError DecryptWithPadding(CryptoKey const* key, Secret iv, std::string_view encrypted,
                               Secret& plain) {
   uint32_t const blockSize = iv.size();
   size_t const size = encrypted.size();
   if (size % blockSize != 0) {
      Log("DecryptWithPadding: ciphertext (%u bytes) not a multiple of block size (%u bytes)\n",
          unsigned(size), blockSize);
      return CRYPTO_ERROR_BUFFER;
   }
   uint8_t* const bytes = plain.Extend(size);
   if (auto error = CryptoKey_CBCDecrypt(key, iv.data(), blockSize, encrypted.data(), bytes, size))
      return error;
   unsigned const padding = bytes[size - 1];
   // This range has to hold before the count below, which would otherwise start outside the last
   // block.
   if (padding == 0 || padding > blockSize) {
      Log("DecryptWithPadding: bad number of pad bytes (%u)\n", padding);
      return CRYPTO_ERROR_FAILED;
   }
   if (std::count(bytes + size - padding, bytes + size, padding) != ptrdiff_t(padding)) {
      Log("DecryptWithPadding: padding fails to verify\n");
      return CRYPTO_ERROR_FAILED;
   }
   plain.Resize(size - padding);
   return CRYPTO_ERROR_SUCCESS;
}

// Appends the IV, the encrypted blocks and the tag.
CryptoError SymmetricEncryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                    std::string_view plain, Secret& output) {
   size_t const blockSize = key->cipher->blockSize;
   // There is one block more than the whole ones: with blocks of 16 bytes, 20 become 32, and 32
   // become 48.
   size_t const padded = (plain.size() / blockSize + 1) * blockSize;
   // A single Extend makes room for all three parts, so the pointer stays good until the tag is
   // written. The output may already hold a wrapped key, which stays in front.
   uint8_t* const iv = output.Extend(blockSize + padded + mac->outputSize);
   if (auto error = CryptoRandom_GetPrettyGoodRandomBytes(iv, blockSize)) return error;
   // The IV is passed as a copy, since the encryption overwrites it while chaining and the one in
   // the output has to stay as it is.
   if (auto error = EncryptWithPadding(key, Secret(iv, blockSize), plain, iv + blockSize))
      return error;
   return Authenticate(key, mac, plain, iv + blockSize + padded);
}

CryptoError SymmetricDecryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                    std::string_view input, Secret& plain) {
   uint32_t const blockSize = key->cipher->blockSize;
   // The IV, one encrypted block, which even an empty text has, and the tag: for AES with
   // HMAC-SHA-1 these are 2 * 16 + 20 = 52 bytes.
   uint32_t const minimum = 2 * blockSize + mac->outputSize;
   if (input.size() < minimum) {
      Log("SymmetricDecryptWithMAC: inputSize (%u bytes) less than minimum (%u bytes)\n",
          unsigned(input.size()), minimum);
      return CRYPTO_ERROR_FAILED;
   }
   size_t const tagStart = input.size() - mac->outputSize;
   std::string_view const encrypted = input.substr(blockSize, tagStart - blockSize);
   // The tag was computed from the plain text, so decryption has to come first. If a later step
   // fails, plain is already filled, and Transform drops it.
   if (auto error = DecryptWithPadding(key, Secret(input.data(), blockSize), encrypted, plain))
      return error;
   Secret tag(mac->outputSize);
   if (auto error = Authenticate(key, mac, plain.View(), tag.data())) return error;
   if (!TagsEqual(tag.data(), reinterpret_cast<uint8_t const*>(&input[tagStart]), tag.size())) {
      Log("SymmetricDecryptWithMAC: MAC verification failed\n");
      return CRYPTO_ERROR_FAILED;
   }
   return CRYPTO_ERROR_SUCCESS;
}

CryptoError HybridEncrypt(CryptoKey const* key, std::string_view plain, Secret& output) {
   KeyRef session;
   if (auto error = CryptoKey_Generate(kSessionCipher, Out(session))) return error;
   Received wrapped;
   if (auto error = key->cipher->publicEncrypt(key, session->keyData, session->keyDataSize,
                                               &wrapped.data, &wrapped.size))
      return error;
   output.Append(wrapped.View());
   return SymmetricEncryptWithMAC(session.get(), kSessionMac, plain, output);
}

CryptoError HybridDecrypt(CryptoKey const* key, std::string_view input, Secret& plain) {
   if (!key->hasPrivateKey) {
      Log("CryptoKey_DecryptWithMAC: can't decrypt without private key\n");
      return CRYPTO_ERROR_INVALID;
   }
   // Goes in as the size of the input and comes back as the length of the wrapped key, which is
   // where the symmetric part begins.
   size_t consumed = input.size();
   Received bytes;
   if (auto error =
          key->cipher->privateDecrypt(key, input.data(), &consumed, &bytes.data, &bytes.size))
      return error;
   KeyRef session;
   if (auto error = CryptoKey_Create(kSessionCipher, bytes.data, bytes.size, Out(session)))
      return error;
   return SymmetricDecryptWithMAC(session.get(), kSessionMac, input.substr(consumed), plain);
}

// The two directions differ only in the routines given as template arguments. The outputs are
// cleared before anything can fail, and std::bad_alloc becomes an error code, as callers expect no
// exceptions. The mac is used for symmetric keys only; the hybrid routines bring their own.
template <auto symmetric, auto hybrid>
CryptoError Transform(CryptoKey const* key, CryptoKeyedHash const* mac, std::string_view input,
                      void** output, size_t* outputSize) try {
   HandOutNothing(output, outputSize);
   Secret result;
   CryptoError const error = key->cipher->type == CRYPTO_CIPHER_SYMMETRIC
                                ? symmetric(key, mac, input, result)
                                : hybrid(key, input, result);
   if (!error) HandOut(std::move(result), output, outputSize);
   return error;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

}

CryptoError CryptoKey_EncryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                     void const* data, size_t size, void** output,
                                     size_t* outputSize) {
   return Transform<SymmetricEncryptWithMAC, HybridEncrypt>(key, mac, ViewOf(data, size), output,
                                                            outputSize);
}

CryptoError CryptoKey_DecryptWithMAC(CryptoKey const* key, CryptoKeyedHash const* mac,
                                     void const* input, size_t inputSize, void** data,
                                     size_t* size) {
   return Transform<SymmetricDecryptWithMAC, HybridDecrypt>(key, mac, ViewOf(input, inputSize),
                                                            data, size);
}
