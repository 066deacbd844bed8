#include <cpuid.h>
#include <immintrin.h>

#include <bit>

#include "lib/crypto/blocks.h"

#define SHA_INSTRUCTIONS __attribute__((target("sha,sse4.1")))

namespace Tavrik::Lib {

namespace {

SHA_INSTRUCTIONS inline __m128i Load(void const* words) {
   return _mm_loadu_si128(static_cast<__m128i const*>(words));
}

SHA_INSTRUCTIONS inline void Store(void* words, __m128i value) {
   _mm_storeu_si128(static_cast<__m128i*>(words), value);
}

// Twenty steps with one function, four at a time. Of the fifth word, the instructions want the
// first word of four steps before: `before` holds it.
template <int function>
SHA_INSTRUCTIONS inline void TwentySteps(__m128i& words, __m128i& before, __m128i (&message)[4]) {
#pragma GCC unroll 5
   for (int i = 5 * function; i < 5 * function + 5; ++i) {
      __m128i& next = message[i % 4];
      if (i >= 4) {
         next = _mm_sha1msg1_epu32(next, message[(i + 1) % 4]);
         next = _mm_xor_si128(next, message[(i + 2) % 4]);
         next = _mm_sha1msg2_epu32(next, message[(i + 3) % 4]);
      }
      __m128i const fifth = _mm_sha1nexte_epu32(before, next);
      before = words;
      words = _mm_sha1rnds4_epu32(words, fifth, function);
   }
}

}

bool HasShaInstructions() {
   unsigned a, b, c, d;
   return __get_cpuid_count(7, 0, &a, &b, &c, &d) && b & bit_SHA;
}

SHA_INSTRUCTIONS void CompressSHA1Native(uint32_t* state, uint8_t const* blocks, size_t count) {
   __m128i const bigEndian = _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
   int constexpr kReversed = 0x1B;
   __m128i words = _mm_shuffle_epi32(Load(state), kReversed);
   for (; count > 0; --count, blocks += kBlockSize) {
      __m128i message[4];
      for (int i = 0; i < 4; ++i) message[i] = _mm_shuffle_epi8(Load(blocks + 16 * i), bigEndian);
      __m128i const start = words;
      __m128i before = _mm_set_epi32(std::rotl(state[4], 2), 0, 0, 0);
      TwentySteps<0>(words, before, message);
      TwentySteps<1>(words, before, message);
      TwentySteps<2>(words, before, message);
      TwentySteps<3>(words, before, message);
      words = _mm_add_epi32(words, start);
      state[4] += std::rotl(uint32_t(_mm_extract_epi32(before, 3)), 30);
   }
   Store(state, _mm_shuffle_epi32(words, kReversed));
}

SHA_INSTRUCTIONS void CompressSHA256Native(uint32_t* state, uint8_t const* blocks, size_t count) {
   __m128i const bigEndian = _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3);
   // The instructions want the words a, b, e, f together, and c, d, g, h.
   __m128i const badc = _mm_shuffle_epi32(Load(state), 0xB1);
   __m128i const hgfe = _mm_shuffle_epi32(Load(state + 4), 0x1B);
   __m128i abef = _mm_alignr_epi8(badc, hgfe, 8);
   __m128i cdgh = _mm_blend_epi16(hgfe, badc, 0xF0);
   for (; count > 0; --count, blocks += kBlockSize) {
      __m128i message[4];
      for (int i = 0; i < 4; ++i) message[i] = _mm_shuffle_epi8(Load(blocks + 16 * i), bigEndian);
      __m128i const abefStart = abef;
      __m128i const cdghStart = cdgh;
#pragma GCC unroll 16
      for (int i = 0; i < 16; ++i) {
         __m128i& next = message[i % 4];
         if (i >= 4) {
            __m128i const last = message[(i + 3) % 4];
            next = _mm_sha256msg1_epu32(next, message[(i + 1) % 4]);
            next = _mm_add_epi32(next, _mm_alignr_epi8(last, message[(i + 2) % 4], 4));
            next = _mm_sha256msg2_epu32(next, last);
         }
         __m128i const input = _mm_add_epi32(next, Load(kSHA256Constants + 4 * i));
         cdgh = _mm_sha256rnds2_epu32(cdgh, abef, input);
         abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(input, 0x0E));
      }
      abef = _mm_add_epi32(abef, abefStart);
      cdgh = _mm_add_epi32(cdgh, cdghStart);
   }
   __m128i const feba = _mm_shuffle_epi32(abef, 0x1B);
   __m128i const dchg = _mm_shuffle_epi32(cdgh, 0xB1);
   Store(state, _mm_blend_epi16(feba, dchg, 0xF0));
   Store(state + 4, _mm_alignr_epi8(dchg, feba, 8));
}

}
