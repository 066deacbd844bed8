#include <tavrik/lib/checksum.h>

#include <algorithm>
#include <array>

namespace {

constexpr std::array<uint32_t, 256> CrcTable() {
   std::array<uint32_t, 256> table{};
   for (uint32_t byte = 0; byte < table.size(); ++byte) {
      uint32_t value = byte;
      for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
      table[byte] = value;
   }
   return table;
}

uint32_t SumWords(uint8_t const* bytes, int length) {
   uint32_t sum = 0;
   for (; length >= 4; bytes += 4, length -= 4) {
      sum ^= bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t(bytes[3]) << 24;
   }
   return sum;
}

}

uint32_t CRC_Compute(uint8_t const* data, int length) {
   static constexpr auto kTable = CrcTable();
   uint32_t crc = ~0u;
   for (int i = 0; i < length; ++i) crc = crc >> 8 ^ kTable[(crc ^ data[i]) & 0xff];
   return ~crc;
}

uint32_t Util_Checksum32(uint32_t const* words, int length) {
   return SumWords(reinterpret_cast<uint8_t const*>(words), length);
}

uint32_t Util_Checksum(void const* data, int length) {
   if (length <= 0) return 0;
   auto const bytes = static_cast<uint8_t const*>(data);
   uint32_t const sum = SumWords(bytes, length);
   uint8_t const* rest = bytes + length / 4 * 4;
   switch (length % 4) {
      case 1:
         return sum ^ uint32_t(rest[0]) << 24;
      case 2:
         return sum ^ (rest[0] << 16 | uint32_t(rest[1]) << 24);
      case 3:
         return sum ^ (rest[1] << 8 | rest[2] << 16 | uint32_t(rest[0]) << 24);
      default:
         return sum;
   }
}

uint32_t Util_Checksumv(Util_ChecksumPiece const* pieces, int count) {
   uint32_t sum = 0;
   for (int i = 0; i < count; ++i) sum ^= Util_Checksum(pieces[i].data, pieces[i].length);
   return sum;
}
