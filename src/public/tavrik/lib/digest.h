#pragma once

#include <tavrik/lib/basicTypes.h>

// MD5, SHA-1 and SHA-256: init, any number of updates, one final, which also clears the context.
// They have C++ names, because libcrypto exports some of the plain ones.

struct MD5Context {
   uint32_t state[4];
   uint32_t count[2];  // bits, low word first
   uint8_t buffer[64];
};

struct SHA1Context {
   uint32_t state[5];
   uint32_t count[2];
   uint8_t buffer[64];
};

struct SHA256Context {
   uint32_t state[8];
   uint32_t count[2];
   uint8_t buffer[64];
};

TAVRIK_API void MD5Init(MD5Context* context);
TAVRIK_API void MD5Update(MD5Context* context, void const* data, uint32_t length);
TAVRIK_API void MD5Final(uint8_t digest[16], MD5Context* context);

TAVRIK_API void SHA1Init(SHA1Context* context);
TAVRIK_API void SHA1Update(SHA1Context* context, void const* data, uint32_t length);
TAVRIK_API void SHA1Final(uint8_t digest[20], SHA1Context* context);
// One block, into the chaining state.
TAVRIK_API void SHA1Transform(uint32_t state[5], uint8_t const block[64]);

TAVRIK_API void SHA256_Init(SHA256Context* context);
TAVRIK_API void SHA256_Update(SHA256Context* context, void const* data, uint32_t length);
TAVRIK_API void SHA256_Final(uint8_t digest[32], SHA256Context* context);
