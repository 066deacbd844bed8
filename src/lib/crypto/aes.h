#pragma once

#include <tavrik/lib/cryptoAes.h>
#include <tavrik/lib/cryptoKey.h>

namespace Tavrik::Lib {

size_t constexpr kAesBlockSize = 16;

// The state of an AES key.
struct AesSchedules {
   CryptoAESSchedule encryption;
   CryptoAESSchedule decryption;
};

// Only the expansion of a 256-bit key gives these three words this relation; the shorter ones leave
// room to note their number.
inline int Rounds(CryptoAESSchedule const* schedule) {
   uint32_t const* words = schedule->words;
   return (words[52] ^ words[45]) == words[53] ? 14 : words[52];
}

using AesBlockFunction = void(CryptoAESSchedule const* schedule, void const* input, void* output);
AesBlockFunction AesEncryptWithTables;
AesBlockFunction AesDecryptWithTables;

// The same with instructions that not every processor has.
bool HasAesInstructions();
AesBlockFunction AesEncryptNative;
AesBlockFunction AesDecryptNative;

// With them, whole buffers go several times as fast as block after block.
using CbcFunction = void(CryptoKey const* key, void const* input, void* output, void* iv,
                         size_t blocks);
CbcFunction AesCbcEncryptNative;
CbcFunction AesCbcDecryptNative;
bool IsNativeAes(CryptoCipher const* cipher);

}
