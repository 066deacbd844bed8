#include <tavrik/lib/checksum.h>

#include <gtest/gtest.h>

TEST(WordSizeChecksum, MatchesKnownSums) {
   EXPECT_EQ(CRC_Compute(reinterpret_cast<uint8_t const*>("123456789"), 9), 0xcbf43926);
   EXPECT_EQ(CRC_Compute(nullptr, 0), 0u);
   uint8_t const bytes[] = {1, 2, 3, 4, 5, 6, 0xf7, 0xf8};
   uint32_t const sums[] = {0,          0x01000000, 0x02010000, 0x01030200, 0x04030201,
                            0x01030201, 0x02060201, 0x01f40401, 0xfcf40404};
   for (int length = 0; length <= 8; ++length)
      EXPECT_EQ(Util_Checksum(bytes, length), sums[length]);
   Util_ChecksumPiece const pieces[] = {{bytes, 4}, {bytes + 4, 4}};
   EXPECT_EQ(Util_Checksumv(pieces, 2), sums[8]);
}
