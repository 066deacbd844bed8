#pragma once

#include <tavrik/lib/basicTypes.h>

struct Util_ChecksumPiece {
   void const* data;
   int length;
};

extern "C" {

// The CRC-32 of IEEE 802.3.
TAVRIK_API uint32_t CRC_Compute(uint8_t const* data, int length);

// The exclusive or of little-endian words; the same bytes in one piece or in several whole words
// give the same sum.
TAVRIK_API uint32_t Util_Checksum32(uint32_t const* words, int length);
TAVRIK_API uint32_t Util_Checksum(void const* data, int length);
TAVRIK_API uint32_t Util_Checksumv(Util_ChecksumPiece const* pieces, int count);
}
