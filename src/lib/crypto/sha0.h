#pragma once

#include <tavrik/lib/digest.h>

// SHA-1's forerunner, for signatures that are made with it. It begins with SHA1Init.
namespace Tavrik::Lib {

void SHA0Update(SHA1Context* context, void const* data, uint32_t length);
void SHA0Final(uint8_t digest[20], SHA1Context* context);

}
