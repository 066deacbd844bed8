#include <bit>

#include "lib/crypto/steps.h"

namespace Tavrik::Lib {

alignas(16) uint32_t const kSHA256Constants[64] = {
   0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
   0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
   0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
   0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
   0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
   0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
   0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
   0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

namespace {

// Three rotations, or two and a shift, of one word.
template <int first, int second, int third>
uint32_t Rotations(uint32_t word) {
   return std::rotr(word, first) ^ std::rotr(word, second) ^ std::rotr(word, third);
}
template <int first, int second, int shift>
uint32_t RotationsAndShift(uint32_t word) {
   return std::rotr(word, first) ^ std::rotr(word, second) ^ word >> shift;
}

struct SHA256 {
   static int constexpr kWords = 8;
   static int constexpr kSteps = 64;

   static uint32_t Load(uint8_t const* bytes) { return LoadBig(bytes); }

   template <int step>
   static void Step(uint32_t (&words)[kWords], uint32_t (&message)[16]) {
      uint32_t const a = Word<step, 0>(words);
      uint32_t const b = Word<step, 1>(words);
      uint32_t const c = Word<step, 2>(words);
      uint32_t& d = Word<step, 3>(words);
      uint32_t const e = Word<step, 4>(words);
      uint32_t const f = Word<step, 5>(words);
      uint32_t const g = Word<step, 6>(words);
      uint32_t& h = Word<step, 7>(words);
      uint32_t& next = message[step % 16];
      if constexpr (step >= 16) {
         next += RotationsAndShift<7, 18, 3>(message[(step + 1) % 16]) + message[(step + 9) % 16] +
                 RotationsAndShift<17, 19, 10>(message[(step + 14) % 16]);
      }
      h += next + kSHA256Constants[step] + Rotations<6, 11, 25>(e) + (g ^ (e & (f ^ g)));
      d += h;
      h += Rotations<2, 13, 22>(a) + (a & b) + (c & (a ^ b));
   }
};

}

void CompressSHA256(uint32_t* state, uint8_t const* blocks, size_t count) {
   CompressBlocks<SHA256>(state, blocks, count);
}

}
