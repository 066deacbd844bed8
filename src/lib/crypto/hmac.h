#pragma once

#include <tavrik/lib/digest.h>

#include "lib/misc/secret.h"

namespace Tavrik::Lib {

size_t constexpr kSHA1Size = 20;

// HMAC (RFC 2104) over SHA-1. A copy goes on from where the original is, without hashing the key
// again.
struct HmacSha1 {
   HmacSha1(void const* key, size_t keyLength);
   HmacSha1(HmacSha1 const&) = default;
   ~HmacSha1() { Wipe(this, sizeof *this); }

   void Process(void const* data, size_t length);
   // Once.
   void Finish(uint8_t tag[kSHA1Size]);

   // Each begins with one block made of the key.
   SHA1Context inner;
   SHA1Context outer;
};

}
