#include <tavrik/lib/digest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "lib/crypto/blocks.h"
#include "lib/crypto/sha0.h"
#include "lib/misc/secret.h"

using namespace Tavrik::Lib;

namespace {

template <class Context, size_t size>
void Start(Context* context, uint32_t const (&state)[size]) {
   static_assert(sizeof context->state == sizeof state);
   *context = {};
   std::copy_n(state, size, context->state);
}

template <class Context>
uint64_t BitCount(Context const* context) {
   return uint64_t(context->count[1]) << 32 | context->count[0];
}

// The bytes that wait in the buffer for the rest of their block.
template <class Context>
size_t Waiting(Context const* context) {
   return BitCount(context) / 8 % kBlockSize;
}

template <class Context>
void Feed(Context* context, void const* data, size_t length, Compress* compress) {
   if (length == 0) return;
   auto bytes = static_cast<uint8_t const*>(data);
   size_t const waiting = Waiting(context);
   uint64_t const bits = BitCount(context) + uint64_t(length) * 8;
   context->count[0] = bits;
   context->count[1] = bits >> 32;

   if (waiting > 0) {
      size_t const taken = std::min(length, kBlockSize - waiting);
      memcpy(context->buffer + waiting, bytes, taken);
      if (waiting + taken < kBlockSize) return;
      compress(context->state, context->buffer, 1);
      bytes += taken;
      length -= taken;
   }
   size_t const blocks = length / kBlockSize;
   compress(context->state, bytes, blocks);
   memcpy(context->buffer, bytes + blocks * kBlockSize, length % kBlockSize);
}

// Writes a number of any size in one byte order or the other.
template <std::endian order, class Number>
void Write(uint8_t* out, Number number) {
   for (size_t i = 0; i < sizeof number; ++i) {
      out[order == std::endian::little ? i : sizeof number - 1 - i] = number >> 8 * i;
   }
}

template <std::endian order, class Context>
void Finish(uint8_t* digest, Context* context, Compress* compress) {
   // A one bit, zeros up to the last 8 bytes of a block, and there the bit count.
   uint8_t padding[kBlockSize + 8] = {0x80};
   size_t const waiting = Waiting(context);
   size_t const zeros = (waiting < 56 ? 56 : 120) - waiting;
   Write<order>(padding + zeros, BitCount(context));
   Feed(context, padding, zeros + 8, compress);
   for (uint32_t word : context->state) {
      Write<order>(digest, word);
      digest += sizeof word;
   }
   Tavrik::Lib::Wipe(context, sizeof *context);
}

Compress* SHA1Compression() {
   static Compress* const best = HasShaInstructions() ? CompressSHA1Native : CompressSHA1;
   return best;
}

Compress* SHA256Compression() {
   static Compress* const best = HasShaInstructions() ? CompressSHA256Native : CompressSHA256;
   return best;
}

}

void MD5Init(MD5Context* context) {
   Start(context, {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476});
}

void MD5Update(MD5Context* context, void const* data, uint32_t length) {
   Feed(context, data, length, CompressMD5);
}

void MD5Final(uint8_t digest[16], MD5Context* context) {
   Finish<std::endian::little>(digest, context, CompressMD5);
}

void SHA1Init(SHA1Context* context) {
   Start(context, {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0});
}

void SHA1Update(SHA1Context* context, void const* data, uint32_t length) {
   Feed(context, data, length, SHA1Compression());
}

void SHA1Final(uint8_t digest[20], SHA1Context* context) {
   Finish<std::endian::big>(digest, context, SHA1Compression());
}

void SHA1Transform(uint32_t state[5], uint8_t const block[64]) {
   SHA1Compression()(state, block, 1);
}

void Tavrik::Lib::SHA0Update(SHA1Context* context, void const* data, uint32_t length) {
   Feed(context, data, length, CompressSHA0);
}

void Tavrik::Lib::SHA0Final(uint8_t digest[20], SHA1Context* context) {
   Finish<std::endian::big>(digest, context, CompressSHA0);
}

void SHA256_Init(SHA256Context* context) {
   Start(context, {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c,
                   0x1f83d9ab, 0x5be0cd19});
}

void SHA256_Update(SHA256Context* context, void const* data, uint32_t length) {
   Feed(context, data, length, SHA256Compression());
}

void SHA256_Final(uint8_t digest[32], SHA256Context* context) {
   Finish<std::endian::big>(digest, context, SHA256Compression());
}
