#pragma once

#include <tavrik/lib/basicTypes.h>

// A bit for every 32-bit index; runs of equal bits take no room.
struct Bitmap;

extern "C" {

TAVRIK_API Bitmap* Bitmap_CreateEmpty();
// Clears the pointer.
TAVRIK_API void Bitmap_Free(Bitmap** bitmap);

TAVRIK_API Bool Bitmap_Get(Bitmap const* bitmap, uint32_t index);
// The previous value.
TAVRIK_API Bool Bitmap_Set(Bitmap* bitmap, uint32_t index, Bool value);
// The next index after `index` with this value; `index` when there is none.
TAVRIK_API uint32_t Bitmap_Next(Bitmap const* bitmap, uint32_t index, Bool value);
// 2052 for each node of the tree, whatever the word size.
TAVRIK_API uint32_t Bitmap_Size(Bitmap const* bitmap);
}
