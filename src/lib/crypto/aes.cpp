#include "lib/crypto/aes.h"

#include <array>
#include <bit>

#include <tavrik/lib/log.h>

#include "lib/crypto/owners.h"

using namespace Tavrik::Lib;

namespace {

// A column is a word whose first byte is the lowest: blocks are simply copied.
static_assert(std::endian::native == std::endian::little);

using Box = std::array<uint8_t, 256>;

// In GF(2^8).
constexpr uint8_t Times(uint8_t a, uint8_t b) {
   uint8_t product = 0;
   for (; b != 0; b >>= 1, a = a << 1 ^ (a & 0x80 ? 0x1b : 0)) product ^= b & 1 ? a : 0;
   return product;
}

Box constexpr kSBox = [] {
   Box box{0x63};
   // The powers of 3 are all numbers but 0, and 0xf6 is its inverse.
   uint8_t x = 1, inverse = 1;
   do {
      box[x] = 0x63;
      for (int bits = 0; bits < 5; ++bits) box[x] ^= std::rotl(inverse, bits);
      x = Times(x, 3);
      inverse = Times(inverse, 0xf6);
   } while (x != 1);
   return box;
}();

Box constexpr kInverseSBox = [] {
   Box box{};
   for (int x = 0; x < 256; ++x) box[kSBox[x]] = x;
   return box;
}();

Box constexpr kIdentity = [] {
   Box box{};
   for (int x = 0; x < 256; ++x) box[x] = x;
   return box;
}();

constexpr CryptoAESTable MakeTable(Box const& box, std::array<uint8_t, 4> factors) {
   CryptoAESTable table{};
   for (int x = 0; x < 256; ++x) {
      uint32_t word = 0;
      for (int k = 0; k < 4; ++k) word |= uint32_t(Times(box[x], factors[k])) << 8 * k;
      for (int k = 0; k < 4; ++k) table.rows[k][x] = std::rotl(word, 8 * k);
   }
   return table;
}

// Byte k comes from the k-th word.
inline uint32_t LookUp(CryptoAESTable const& table, uint32_t a, uint32_t b, uint32_t c,
                       uint32_t d) {
   return table[0][a & 0xff] ^ table[1][b >> 8 & 0xff] ^ table[2][c >> 16 & 0xff] ^
          table[3][d >> 24];
}

uint32_t LookUp(CryptoAESTable const& table, uint32_t word) {
   return LookUp(table, word, word, word, word);
}

using State = std::array<uint32_t, 4>;

// `shift` is 1 for ShiftRows and 3 for its inverse.
template <int shift>
inline State Round(CryptoAESTable const& table, State const& in, uint32_t const* key) {
   State out;
#pragma GCC unroll 4
   for (int i = 0; i < 4; ++i) {
      out[i] = key[i] ^
               LookUp(table, in[i], in[(i + shift) % 4], in[(i + 2) % 4], in[(i + 3 * shift) % 4]);
   }
   return out;
}

// Walks the round keys from `key` on, `step` words at a time.
template <int shift, int step>
inline void Crypt(CryptoAESTable const& normal, CryptoAESTable const& last, uint32_t const* key,
                  int rounds, void const* input, void* output) {
   State state;
   std::memcpy(state.data(), input, sizeof state);
   for (int i = 0; i < 4; ++i) state[i] ^= key[i];
#pragma GCC unroll 13
   for (int round = 1; round < 14; ++round) {
      if (round == rounds) break;
      state = Round<shift>(normal, state, key += step);
   }
   state = Round<shift>(last, state, key + step);
   std::memcpy(output, state.data(), sizeof state);
}

// 0 for a length that is none.
int KeyWords(size_t length) {
   if (length == 16 || length == 24 || length == 32) return length / 4;
   if (length == 128 || length == 192 || length == 256) return length / 32;
   return 0;
}

void Expand(void const* key, int keyWords, uint32_t* words) {
   std::memcpy(words, key, 4 * keyWords);
   for (int i = keyWords; i < 4 * (keyWords + 7); ++i) {
      uint32_t word = words[i - 1];
      if (i % keyWords == 0) {
         word = LookUp(CryptoAEStFL, std::rotr(word, 8)) ^ CryptoAEStRC[i / keyWords - 1];
      } else if (keyWords == 8 && i % keyWords == 4) {
         word = LookUp(CryptoAEStFL, word);
      }
      words[i] = words[i - keyWords] ^ word;
   }
}

void NoteRounds(int rounds, uint32_t* words) {
   if (rounds == 14) return;
   if (rounds == 10) words[45] = 0;
   words[52] = rounds;
   words[53] = words[45];
}

CryptoError InitKey(CryptoKey* key) {
   if (key->keyDataSize != key->cipher->keySize) {
      Log("can't use %u-bit key with %u-bit cipher\n", 8 * key->keyDataSize,
          8 * key->cipher->keySize);
      return CRYPTO_ERROR_FAILED;
   }
   auto schedules = new (std::nothrow) AesSchedules{};
   if (!schedules) return CRYPTO_ERROR_MEM;
   CryptoAESEncryptKey(key->keyData, key->keyDataSize, &schedules->encryption);
   CryptoAESDecryptKey(key->keyData, key->keyDataSize, &schedules->decryption);
   key->state = schedules;
   return CRYPTO_ERROR_SUCCESS;
}

CryptoError GenerateKey(CryptoCipher const* cipher, void** data, size_t* size) try {
   HandOutNothing(data, size);
   Secret bytes(cipher->keySize);
   if (auto error = CryptoRandom_GetPrettyGoodRandomBytes(bytes.data(), bytes.size())) return error;
   HandOut(std::move(bytes), data, size);
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

void FreeSchedules(CryptoKey* key) {
   Wipe(key->state, sizeof(AesSchedules));
   delete static_cast<AesSchedules*>(key->state);
}

void EncryptBlock(CryptoKey const* key, void const* input, void* output) {
   CryptoAESEncrypt(&static_cast<AesSchedules const*>(key->state)->encryption, input, output);
}

void DecryptBlock(CryptoKey const* key, void const* input, void* output) {
   CryptoAESDecrypt(&static_cast<AesSchedules const*>(key->state)->decryption, input, output);
}

constexpr CryptoCipher Describe(char const* name, uint32_t keySize) {
   return {.name = name,
           .type = CRYPTO_CIPHER_SYMMETRIC,
           .blockSize = kAesBlockSize,
           .keySize = keySize,
           .initKey = InitKey,
           .generateKey = GenerateKey,
           .freeKey = FreeSchedules,
           .encryptBlock = EncryptBlock,
           .decryptBlock = DecryptBlock};
}

}

constexpr CryptoAESTable CryptoAEStFN = MakeTable(kSBox, {2, 1, 1, 3});
constexpr CryptoAESTable CryptoAEStFL = MakeTable(kSBox, {1, 0, 0, 0});
constexpr CryptoAESTable CryptoAEStIN = MakeTable(kInverseSBox, {14, 9, 13, 11});
constexpr CryptoAESTable CryptoAEStIL = MakeTable(kInverseSBox, {1, 0, 0, 0});
constexpr CryptoAESTable CryptoAEStIM = MakeTable(kIdentity, {14, 9, 13, 11});
constexpr uint32_t CryptoAEStRC[10] = {0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x40, 0x80, 0x1b, 0x36};

constexpr CryptoCipher CryptoCipherAES_128 = Describe("AES-128", 16);
constexpr CryptoCipher CryptoCipherAES_192 = Describe("AES-192", 24);
constexpr CryptoCipher CryptoCipherAES_256 = Describe("AES-256", 32);

namespace Tavrik::Lib {

void AesEncryptWithTables(CryptoAESSchedule const* schedule, void const* input, void* output) {
   Crypt<1, 4>(CryptoAEStFN, CryptoAEStFL, schedule->words, Rounds(schedule), input, output);
}

void AesDecryptWithTables(CryptoAESSchedule const* schedule, void const* input, void* output) {
   int const rounds = Rounds(schedule);
   Crypt<3, -4>(CryptoAEStIN, CryptoAEStIL, schedule->words + 4 * rounds, rounds, input, output);
}

bool IsNativeAes(CryptoCipher const* cipher) {
   return cipher->encryptBlock == EncryptBlock && HasAesInstructions();
}

}

void CryptoAESEncryptKey(void const* key, size_t length, CryptoAESSchedule* schedule) {
   int const keyWords = KeyWords(length);
   if (keyWords == 0) return;
   Expand(key, keyWords, schedule->words);
   NoteRounds(keyWords + 6, schedule->words);
}

void CryptoAESDecryptKey(void const* key, size_t length, CryptoAESSchedule* schedule) {
   int const keyWords = KeyWords(length);
   if (keyWords == 0) return;
   int const rounds = keyWords + 6;
   uint32_t* words = schedule->words;
   Expand(key, keyWords, words);
   for (int i = 4; i < 4 * rounds; ++i) words[i] = LookUp(CryptoAEStIM, words[i]);
   NoteRounds(rounds, words);
}

void CryptoAESEncrypt(CryptoAESSchedule const* schedule, void const* input, void* output) {
   static auto const best = HasAesInstructions() ? AesEncryptNative : AesEncryptWithTables;
   best(schedule, input, output);
}

void CryptoAESDecrypt(CryptoAESSchedule const* schedule, void const* input, void* output) {
   static auto const best = HasAesInstructions() ? AesDecryptNative : AesDecryptWithTables;
   best(schedule, input, output);
}
