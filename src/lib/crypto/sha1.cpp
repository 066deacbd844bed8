#include <bit>

#include "lib/crypto/steps.h"

namespace Tavrik::Lib {

namespace {

uint32_t constexpr kConstants[4] = {0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xca62c1d6};

// SHA-0 differs only in that it doesn't rotate the message.
template <int rotation>
struct SHA {
   static int constexpr kWords = 5;
   static int constexpr kSteps = 80;

   static uint32_t Load(uint8_t const* bytes) { return LoadBig(bytes); }

   template <int step>
   static void Step(uint32_t (&words)[kWords], uint32_t (&message)[16]) {
      uint32_t const a = Word<step, 0>(words);
      uint32_t& b = Word<step, 1>(words);
      uint32_t const c = Word<step, 2>(words);
      uint32_t const d = Word<step, 3>(words);
      uint32_t& e = Word<step, 4>(words);
      uint32_t& next = message[step % 16];
      if constexpr (step >= 16) {
         next ^= message[(step + 2) % 16] ^ message[(step + 8) % 16] ^ message[(step + 13) % 16];
         next = std::rotl(next, rotation);
      }
      e += next + kConstants[step / 20];
      if constexpr (step < 20) {
         e += d ^ (b & (c ^ d));
      } else if constexpr (step >= 40 && step < 60) {
         e += (b & c) + (d & (b ^ c));
      } else {
         e += b ^ c ^ d;
      }
      e += std::rotl(a, 5);
      b = std::rotl(b, 30);
   }
};

}

void CompressSHA1(uint32_t* state, uint8_t const* blocks, size_t count) {
   CompressBlocks<SHA<1>>(state, blocks, count);
}

void CompressSHA0(uint32_t* state, uint8_t const* blocks, size_t count) {
   CompressBlocks<SHA<0>>(state, blocks, count);
}

}
