/*
 * Supplies the MD5 compression function. CompressMD5 hands the MD5 type to the CompressBlocks
 * template, which takes the sizes, the loading of message words and the single step from it. The
 * step number is a template argument, so round, message index and shift are settled at compile
 * time.
 */
#include <bit>

#include "lib/crypto/steps.h"

namespace Tavrik::Lib {

namespace {

uint32_t constexpr kSines[64] = {
   0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
   0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
   0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
   0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
   0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
   0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
   0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
   0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

// The row is the round and the column step % 4: step 18 is in round 1, column 2, and rotates by
// 14.
int constexpr kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

struct MD5 {
   static int constexpr kWords = 4;
   static int constexpr kSteps = 64;

   static uint32_t Load(uint8_t const* bytes) { return LoadLittle(bytes); }

   template <int step>
   static void Step(uint32_t (&words)[kWords], uint32_t const (&message)[16]) {
      // The step number decides which word plays which part. Only a is written, so nothing has to
      // be moved between steps.
      uint32_t& a = Word<step, 0>(words);
      uint32_t const b = Word<step, 1>(words);
      uint32_t const c = Word<step, 2>(words);
      uint32_t const d = Word<step, 3>(words);
      int constexpr kRound = step / 16;
      a += kSines[step];
      if constexpr (kRound == 0) {
         // Takes the bit of c where b is 1 and that of d where b is 0.
         a += message[step] + (d ^ (b & (c ^ d)));
      } else if constexpr (kRound == 1) {
         // Two sums: the first does not wait for b, the word that comes last.
         a += message[(5 * step + 1) % 16] + (c & ~d);
         // The sums can't carry into each other: the first has bits only where d is 0, this one
         // only where d is 1. Adding them therefore equals OR.
         a += b & d;
      } else if constexpr (kRound == 2) {
         a += message[(3 * step + 5) % 16] + (b ^ (c ^ d));
      } else {
         a += message[7 * step % 16] + (c ^ (b | ~d));
      }
      a = b + std::rotl(a, kShifts[kRound][step % 4]);
   }
};

}

// Updates the four state words in place from count blocks of 64 bytes; padding and the length
// field are up to the caller.
void CompressMD5(uint32_t* state, uint8_t const* blocks, size_t count) {
   CompressBlocks<MD5>(state, blocks, count);
}

}
