#pragma once

#include <cstddef>

#include <tavrik/http/response.h>

namespace Tavrik::Http {

// A response holds back up to a block of its body: so many bytes, less room for head and chunk
// lines. For the whole process; a response takes the size when its first block begins.
constexpr int kMinBufferSize = 544;

// The bytes of body in a block.
size_t GetBlockSize();

}
