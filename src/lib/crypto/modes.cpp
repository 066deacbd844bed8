/*
 * Runs symmetric ciphers in ECB, CBC and CTR mode. The public functions choose an implementation:
 * the cipher's own if it has one, for CBC the native AES code if that applies, and otherwise the
 * generic loops here, which need only encryptBlock and decryptBlock. Cbc checks sizes before
 * either CBC direction runs, so the block functions can count on whole blocks and at least one of
 * them. CBC leaves the last encrypted block in the caller's IV, so that a further call continues
 * the chain.
 */
#include <algorithm>

#include <tavrik/lib/log.h>

#include "lib/crypto/aes.h"
#include "lib/misc/secret.h"

using namespace Tavrik::Lib;

namespace {

bool IsSymmetric(CryptoKey const* key) {
   return key->cipher->type == CRYPTO_CIPHER_SYMMETRIC;
}

// Two blocks of zeros, on the stack unless a cipher's blocks are unusually large.
class WorkBlocks {
   // Enough for two blocks of up to 32 bytes; AES with its 16 uses half of it.
   uint8_t _local[64] = {};
   Secret _heap;

public:
   explicit WorkBlocks(size_t blockSize)
      : _heap(2 * blockSize > sizeof _local ? Secret(2 * blockSize) : Secret()),
        first(_heap.empty() ? _local : _heap.data()),
        second(first + blockSize) {}
   ~WorkBlocks() { Wipe(_local, sizeof _local); }

   // These point into the object itself when _local is used, so it must not be copied. They also
   // have to be declared after _heap, and second after first, as members are initialized in that
   // order.
   uint8_t* const first;
   uint8_t* const second;
};

// Works on 8 bytes at a time and then on single ones: 20 bytes take two rounds and four steps. The
// memcpy calls allow for unaligned pointers. The output may be the same as a or b, because each
// piece is read before it is written.
void Xor(uint8_t const* a, uint8_t const* b, uint8_t* output, size_t size) {
   size_t i = 0;
   for (uint64_t x, y; size - i >= sizeof x; i += sizeof x) {
      std::memcpy(&x, a + i, sizeof x);
      std::memcpy(&y, b + i, sizeof y);
      x ^= y;
      std::memcpy(output + i, &x, sizeof x);
   }
   for (; i < size; ++i) output[i] = a[i] ^ b[i];
}

// Handles a single block, or nothing at all; the caller has to loop over longer data.
CryptoError Ecb(CryptoKey const* key, decltype(CryptoCipher::encryptBlock) crypt, void const* input,
                void* output, size_t size) {
   if (!IsSymmetric(key)) return CRYPTO_ERROR_INVALID;
   if (size == 0) return CRYPTO_ERROR_SUCCESS;
   if (size != key->cipher->blockSize) return CRYPTO_ERROR_BUFFER;
   crypt(key, input, output);
   return CRYPTO_ERROR_SUCCESS;
}

void CbcEncryptBlocks(CryptoKey const* key, void const* input, void* output, void* iv,
                      size_t blocks) {
   size_t const blockSize = key->cipher->blockSize;
   auto in = static_cast<uint8_t const*>(input);
   auto out = static_cast<uint8_t*>(output);
   // Starts at the IV and then follows the block just written, so nothing is copied between
   // rounds. Input and output may be the same buffer, as each input block is read before its place
   // is overwritten.
   auto previous = static_cast<uint8_t const*>(iv);
   for (; blocks > 0; --blocks, previous = out, in += blockSize, out += blockSize) {
      Xor(in, previous, out, blockSize);
      key->cipher->encryptBlock(key, out, out);
   }
   std::memcpy(iv, previous, blockSize);
}

void CbcDecryptBlocks(CryptoKey const* key, void const* input, void* output, void* iv,
                      size_t blocks) {
   size_t const blockSize = key->cipher->blockSize;
   auto in = static_cast<uint8_t const*>(input);
   auto out = static_cast<uint8_t*>(output);
   WorkBlocks work(blockSize);
   uint8_t* previous = work.first;
   uint8_t* current = work.second;
   std::memcpy(previous, iv, blockSize);
   for (; blocks > 0; --blocks, std::swap(previous, current), in += blockSize, out += blockSize) {
      // Saved before decrypting, because with input and output in one buffer the encrypted block
      // is about to be overwritten, and the next round needs it for its Xor. The swap then makes
      // it the previous one.
      std::memcpy(current, in, blockSize);
      key->cipher->decryptBlock(key, current, out);
      Xor(out, previous, out, blockSize);
   }
   std::memcpy(iv, previous, blockSize);
}

CryptoError Cbc(char const* caller, CbcFunction* crypt, CryptoKey const* key, void* iv,
                size_t ivSize, void const* input, void* output, size_t size) try {
   if (!IsSymmetric(key)) return CRYPTO_ERROR_INVALID;
   uint32_t const blockSize = key->cipher->blockSize;
   if (ivSize != blockSize) {
      Log("%s: wrong IV size (expected %u bytes, got %u)\n", caller, blockSize, unsigned(ivSize));
   } else if (size % blockSize != 0) {
      Log("%s: text size (%u bytes) not a multiple of block size (%u bytes)\n", caller,
          unsigned(size), blockSize);
   } else {
      // Empty data succeeds and leaves the IV untouched.
      if (size != 0) crypt(key, input, output, iv, size / blockSize);
      return CRYPTO_ERROR_SUCCESS;
   }
   // Reached when a size was wrong; the output is cleared so that a caller who misses the error
   // finds no old contents there.
   Wipe(output, size);
   return CRYPTO_ERROR_BUFFER;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

// The counter block is the index of the block, in 8 little-endian bytes, and zeros.
void CtrBlocks(CryptoKey const* key, uint64_t offset, void const* input, void* output,
               size_t size) {
   size_t const blockSize = key->cipher->blockSize;
   auto in = static_cast<uint8_t const*>(input);
   auto out = static_cast<uint8_t*>(output);
   WorkBlocks work(blockSize);
   // Only the first 8 bytes are written below, so the others depend on WorkBlocks starting out as
   // zeros, and a block can't be shorter than 8 bytes.
   uint8_t* const counter = work.first;
   uint8_t* const stream = work.second;
   // Lets a call start inside a block: with blocks of 16 bytes, offset 20 means index 1 with 4
   // bytes skipped, so the first round handles up to 12 bytes and later ones start at 0.
   size_t skipped = offset % blockSize;
   for (uint64_t index = offset / blockSize; size > 0; ++index, skipped = 0) {
      // Copies the index as it lies in memory, so the little-endian layout comes from the host's
      // byte order.
      std::memcpy(counter, &index, sizeof index);
      key->cipher->encryptBlock(key, counter, stream);
      size_t const count = std::min(size, blockSize - skipped);
      Xor(in, stream + skipped, out, count);
      in += count;
      out += count;
      size -= count;
   }
}

}

CryptoError CryptoKey_ECBEncrypt(CryptoKey const* key, void const* input, void* output,
                                 size_t size) {
   return Ecb(key, key->cipher->encryptBlock, input, output, size);
}

CryptoError CryptoKey_ECBDecrypt(CryptoKey const* key, void const* input, void* output,
                                 size_t size) {
   return Ecb(key, key->cipher->decryptBlock, input, output, size);
}

CryptoError CryptoKey_CBCEncrypt(CryptoKey const* key, void* iv, size_t ivSize, void const* input,
                                 void* output, size_t size) {
   CbcFunction* crypt = key->cipher->cbcEncrypt;
   // The generic loop comes last, for ciphers with neither their own function nor native AES
   // support.
   if (!crypt) crypt = IsNativeAes(key->cipher) ? AesCbcEncryptNative : CbcEncryptBlocks;
   return Cbc(__func__, crypt, key, iv, ivSize, input, output, size);
}

CryptoError CryptoKey_CBCDecrypt(CryptoKey const* key, void* iv, size_t ivSize, void const* input,
                                 void* output, size_t size) {
   CbcFunction* crypt = key->cipher->cbcDecrypt;
   if (!crypt) crypt = IsNativeAes(key->cipher) ? AesCbcDecryptNative : CbcDecryptBlocks;
   return Cbc(__func__, crypt, key, iv, ivSize, input, output, size);
}

// The stream depends on the key and the offset alone, so a text can be processed in pieces, in any
// order, if each piece gets its own offset. Using a key twice at one offset repeats the stream.
CryptoError CryptoKey_CTREncrypt(CryptoKey const* key, uint64_t offset, void const* input,
                                 void* output, size_t size) try {
   if (!IsSymmetric(key)) return CRYPTO_ERROR_INVALID;
   auto const crypt = key->cipher->ctrCrypt ? key->cipher->ctrCrypt : CtrBlocks;
   crypt(key, offset, input, output, size);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

CryptoError CryptoKey_CTRDecrypt(CryptoKey const* key, uint64_t offset, void const* input,
                                 void* output, size_t size) {
   // Applying Xor with the same stream twice restores the text, so both directions are one
   // operation and decryptBlock isn't needed.
   return CryptoKey_CTREncrypt(key, offset, input, output, size);
}
