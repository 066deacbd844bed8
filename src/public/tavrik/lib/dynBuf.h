#pragma once

#include <tavrik/lib/basicTypes.h>

// A growable byte buffer; a zeroed record is an empty one. Functions that return false ran out of
// memory or of 32-bit sizes and left the buffer as it was.
struct DynBuf {
   char* data;
   uint32_t size;
   uint32_t allocated;
};

extern "C" {

TAVRIK_API void DynBuf_Init(DynBuf* buffer);
// Frees the storage; the record must be initialised before it is used again.
TAVRIK_API void DynBuf_Destroy(DynBuf* buffer);

// Hands malloc()ed storage to the buffer, or from the buffer to the caller.
TAVRIK_API void DynBuf_Attach(DynBuf* buffer, size_t size, void* data);
TAVRIK_API void* DynBuf_Detach(DynBuf* buffer);
// A new copy of the used bytes, or null.
TAVRIK_API void* DynBuf_AllocGet(DynBuf const* buffer);

TAVRIK_API void* DynBuf_Get(DynBuf const* buffer);
TAVRIK_API size_t DynBuf_GetSize(DynBuf const* buffer);
TAVRIK_API size_t DynBuf_GetAllocatedSize(DynBuf const* buffer);
// The caller keeps the size within what is allocated.
TAVRIK_API void DynBuf_SetSize(DynBuf* buffer, size_t size);

TAVRIK_API Bool DynBuf_Append(DynBuf* buffer, void const* bytes, size_t count);
// At least doubles the storage.
TAVRIK_API Bool DynBuf_Enlarge(DynBuf* buffer, size_t minimum);
TAVRIK_API Bool DynBuf_Trim(DynBuf* buffer);
// Does not free what the destination held.
TAVRIK_API Bool DynBuf_Copy(DynBuf const* source, DynBuf* destination);
}
