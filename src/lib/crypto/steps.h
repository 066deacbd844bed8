#pragma once

#include <algorithm>
#include <utility>

#include "lib/crypto/blocks.h"

namespace Tavrik::Lib {

// With every step the words of the state change their roles: each takes the next one, the last
// becomes the first. Here the roles move, not the words; the compiler knows the step.
template <int step, int role, size_t count>
uint32_t& Word(uint32_t (&words)[count]) {
   return words[(role + count - step % count) % count];
}

// The frame that all digests share. A digest has the size of its state, its number of steps, the
// byte order of its words and Step<number>(words, message).
template <class Digest>
void CompressBlocks(uint32_t* state, uint8_t const* blocks, size_t count) {
   for (; count > 0; --count, blocks += kBlockSize) {
      uint32_t message[16];
      for (int i = 0; i < 16; ++i) message[i] = Digest::Load(blocks + 4 * i);
      uint32_t words[Digest::kWords];
      std::copy_n(state, Digest::kWords, words);
      [&]<int... steps>(std::integer_sequence<int, steps...>) {
         (Digest::template Step<steps>(words, message), ...);
      }
      (std::make_integer_sequence<int, Digest::kSteps>());
      for (int i = 0; i < Digest::kWords; ++i) state[i] += words[i];
   }
}

inline uint32_t LoadBig(uint8_t const* bytes) {
   return uint32_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

inline uint32_t LoadLittle(uint8_t const* bytes) {
   return uint32_t(bytes[3]) << 24 | bytes[2] << 16 | bytes[1] << 8 | bytes[0];
}

}
