#pragma once

#include <tavrik/lib/basicTypes.h>

// AES (FIPS 197), one block of 16 bytes at a time. Most callers want <tavrik/lib/cryptoKey.h>.

// The round keys as little-endian words; words 45, 52 and 53 also tell the number of rounds.
struct CryptoAESSchedule {
   uint32_t words[64];
};

// Row k is row 0 with each entry rotated left by 8k bits.
struct CryptoAESTable {
   uint32_t rows[4][256];
   constexpr uint32_t const* operator[](size_t row) const { return rows[row]; }
};

extern "C" {

// The length is 16, 24 or 32 bytes, or 128, 192 or 256 bits; with any other nothing is written.
TAVRIK_API void CryptoAESEncryptKey(void const* key, size_t length, CryptoAESSchedule* schedule);
TAVRIK_API void CryptoAESDecryptKey(void const* key, size_t length, CryptoAESSchedule* schedule);
// Input and output may be the same. Threads may share a schedule.
TAVRIK_API void CryptoAESEncrypt(CryptoAESSchedule const* schedule, void const* input,
                                 void* output);
TAVRIK_API void CryptoAESDecrypt(CryptoAESSchedule const* schedule, void const* input,
                                 void* output);

// Forward and inverse, for normal rounds and the last one; InvMixColumns; the round constants.
extern TAVRIK_API CryptoAESTable const CryptoAEStFN;
extern TAVRIK_API CryptoAESTable const CryptoAEStFL;
extern TAVRIK_API CryptoAESTable const CryptoAEStIN;
extern TAVRIK_API CryptoAESTable const CryptoAEStIL;
extern TAVRIK_API CryptoAESTable const CryptoAEStIM;
extern TAVRIK_API uint32_t const CryptoAEStRC[10];
}
