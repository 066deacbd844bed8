#pragma once

#include <cstddef>
#include <cstdint>

// The compression functions behind the message digests.
namespace Tavrik::Lib {

size_t constexpr kBlockSize = 64;

// Works whole blocks into the chaining state.
using Compress = void(uint32_t* state, uint8_t const* blocks, size_t count);

Compress CompressMD5;
Compress CompressSHA0;
Compress CompressSHA1;
Compress CompressSHA256;

// The same with instructions that not every processor has.
Compress CompressSHA1Native;
Compress CompressSHA256Native;
bool HasShaInstructions();

extern uint32_t const kSHA256Constants[64];

}
