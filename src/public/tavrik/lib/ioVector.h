#pragma once

#include <sys/uio.h>

#include <tavrik/lib/basicTypes.h>

// The pieces of memory that hold a run of sectors. A vector never owns the memory.
struct IOVector {
   Bool read;
   uint64_t startSector;
   uint64_t numSectors;
   uint64_t numBytes;
   uint32_t numEntries;
   iovec* entries;
   iovec* allocEntries;  // owned, or null
};

extern "C" {

TAVRIK_API IOVector* IOV_Allocate(int count);
TAVRIK_API void IOV_Free(IOVector* vector);
TAVRIK_API IOVector* IOV_Duplicate(IOVector const* vector);
// Uses the caller's entries when they suffice.
TAVRIK_API void IOV_DuplicateStatic(IOVector const* vector, int staticCount, iovec* staticEntries,
                                    IOVector* target);
// Fills the caller's records; not for IOV_Free.
TAVRIK_API void IOV_MakeSingleIOV(IOVector* target, iovec* entry, uint64_t startSector,
                                  uint64_t numSectors, uint32_t sectorSize, void* buffer,
                                  Bool read);
// A new vector for the first sectors; `vector` keeps the rest.
TAVRIK_API IOVector* IOV_Split(IOVector* vector, uint64_t numSectors, uint32_t sectorSize);

TAVRIK_API void IOV_Zero(IOVector* vector);
TAVRIK_API Bool IOV_IsZero(IOVector const* vector);

TAVRIK_API void IOV_WriteBufToIov(void const* buffer, size_t length, iovec const* entries,
                                  int count);
TAVRIK_API void IOV_WriteIovToBuf(iovec const* entries, int count, void* buffer, size_t length);
// From an offset within the vector on; the bytes copied.
TAVRIK_API size_t IOV_WriteBufToIovPlus(void const* buffer, size_t length, iovec const* entries,
                                        int count, size_t offset);
TAVRIK_API size_t IOV_WriteIovToBufPlus(iovec const* entries, int count, void* buffer,
                                        size_t length, size_t offset);
// Copies the sectors that both cover; the bytes copied.
TAVRIK_API size_t IOV_WriteIovToIov(IOVector const* source, IOVector* target, uint32_t sectorShift);

TAVRIK_API void IOV_Log(IOVector const* vector);
TAVRIK_API void IOV_Assert(IOVector const* vector);
}
