#include <cpuid.h>
#include <wmmintrin.h>

#include "lib/crypto/aes.h"

#define AES_INSTRUCTIONS __attribute__((target("aes,sse2")))

namespace Tavrik::Lib {

namespace {

AES_INSTRUCTIONS inline __m128i Load(void const* blocks, size_t index = 0) {
   return _mm_loadu_si128(static_cast<__m128i const*>(blocks) + index);
}

AES_INSTRUCTIONS inline void Store(void* blocks, size_t index, __m128i value) {
   _mm_storeu_si128(static_cast<__m128i*>(blocks) + index, value);
}

// For a block that has the first round key already.
AES_INSTRUCTIONS inline __m128i EncryptRounds(uint32_t const* keys, int rounds, __m128i block) {
#pragma GCC unroll 9
   for (int round = 1; round < 10; ++round) block = _mm_aesenc_si128(block, Load(keys, round));
   for (int round = 10; round < rounds; ++round) block = _mm_aesenc_si128(block, Load(keys, round));
   return _mm_aesenclast_si128(block, Load(keys, rounds));
}

// The processor works on several blocks in the time of one.
template <size_t count>
AES_INSTRUCTIONS inline void Decrypt(uint32_t const* keys, int rounds, __m128i (&blocks)[count]) {
#pragma GCC unroll 8
   for (__m128i& block : blocks) block ^= Load(keys, rounds);
   for (int round = rounds - 1; round > 0; --round) {
#pragma GCC unroll 8
      for (__m128i& block : blocks) block = _mm_aesdec_si128(block, Load(keys, round));
   }
#pragma GCC unroll 8
   for (__m128i& block : blocks) block = _mm_aesdeclast_si128(block, Load(keys));
}

// Goes on from block `done` in groups of `count`, as long as whole groups are left.
template <size_t count>
AES_INSTRUCTIONS inline size_t DecryptChain(CryptoAESSchedule const* schedule, void const* input,
                                            void* output, void* iv, size_t done, size_t total) {
   int const rounds = Rounds(schedule);
   __m128i previous = Load(iv);
   for (; total - done >= count; done += count) {
      __m128i blocks[count];
#pragma GCC unroll 8
      for (size_t i = 0; i < count; ++i) blocks[i] = Load(input, done + i);
      Decrypt(schedule->words, rounds, blocks);
#pragma GCC unroll 8
      for (size_t i = 0; i < count; ++i) {
         __m128i const plain = blocks[i] ^ previous;
         previous = Load(input, done + i);
         Store(output, done + i, plain);
      }
   }
   Store(iv, 0, previous);
   return done;
}

}

bool HasAesInstructions() {
   static bool const has = [] {
      unsigned a, b, c, d;
      return __get_cpuid(1, &a, &b, &c, &d) && c & bit_AES;
   }();
   return has;
}

AES_INSTRUCTIONS void AesEncryptNative(CryptoAESSchedule const* schedule, void const* input,
                                       void* output) {
   uint32_t const* keys = schedule->words;
   Store(output, 0, EncryptRounds(keys, Rounds(schedule), Load(input) ^ Load(keys)));
}

AES_INSTRUCTIONS void AesDecryptNative(CryptoAESSchedule const* schedule, void const* input,
                                       void* output) {
   __m128i blocks[] = {Load(input)};
   Decrypt(schedule->words, Rounds(schedule), blocks);
   Store(output, 0, blocks[0]);
}

AES_INSTRUCTIONS void AesCbcEncryptNative(CryptoKey const* key, void const* input, void* output,
                                          void* iv, size_t blocks) {
   auto const schedule = &static_cast<AesSchedules const*>(key->state)->encryption;
   uint32_t const* keys = schedule->words;
   int const rounds = Rounds(schedule);
   __m128i previous = Load(iv);
   for (size_t i = 0; i < blocks; ++i) {
      previous = EncryptRounds(keys, rounds, (Load(input, i) ^ Load(keys)) ^ previous);
      Store(output, i, previous);
   }
   Store(iv, 0, previous);
}

AES_INSTRUCTIONS void AesCbcDecryptNative(CryptoKey const* key, void const* input, void* output,
                                          void* iv, size_t blocks) {
   auto const schedule = &static_cast<AesSchedules const*>(key->state)->decryption;
   size_t const done = DecryptChain<8>(schedule, input, output, iv, 0, blocks);
   DecryptChain<1>(schedule, input, output, iv, done, blocks);
}

}
