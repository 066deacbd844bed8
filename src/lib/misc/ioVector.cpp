#include <tavrik/lib/ioVector.h>

#include <algorithm>
#include <cinttypes>
#include <cstdlib>
#include <cstring>

#include <tavrik/lib/log.h>

#include "lib/misc/fatal.h"

using namespace Tavrik::Lib;

namespace {

// A vector with this first entry stands for sectors without any memory.
bool IsPlaceholder(IOVector const* vector) {
   return vector->numEntries > 0 && vector->entries[0].iov_len == 0 &&
          reinterpret_cast<uintptr_t>(vector->entries[0].iov_base) == 0xF0F0;
}

// Room for a header and entries behind it.
void* AllocateEntries(size_t headerSize, size_t count) {
   size_t size;
   bool tooLarge = __builtin_mul_overflow(count, sizeof(iovec), &size) ||
                   __builtin_add_overflow(size, headerSize, &size);
   void* memory = tooLarge ? nullptr : malloc(size);
   if (!memory) PanicUnrecoverableAllocation();
   return memory;
}

// The same fields, and inline room for as many entries.
IOVector* AllocateLike(IOVector const& fields) {
   auto* vector = static_cast<IOVector*>(AllocateEntries(sizeof(IOVector), fields.numEntries));
   *vector = fields;
   vector->entries = reinterpret_cast<iovec*>(vector + 1);
   vector->allocEntries = nullptr;
   return vector;
}

struct Position {
   int entry = 0;
   size_t inner = 0;
};

// Beyond all entries when the vector ends before the offset.
Position Find(iovec const* entries, int count, size_t offset, Here here = Here::current()) {
   size_t sum = 0;
   int entry = 0;
   while (entry < count && entries[entry].iov_len <= offset - sum) sum += entries[entry++].iov_len;
   if (entry == count) {
      Log("IOV: %s:%d i %d (of %d), offsets: entry %zu, iov %zu invalid iov offset\n",
          here.file_name(), int(here.line()), entry, count, sum, offset);
   }
   return {entry, offset - sum};
}

// Calls visit(memory, done, size) for each piece of the next `length` bytes, where `done` are those
// before it. Returns how many there were.
template <class Visit>
size_t ForEachPiece(iovec const* entries, int count, Position start, size_t length, Visit visit) {
   size_t done = 0;
   for (auto [entry, inner] = start; entry < count && done < length; ++entry, inner = 0) {
      size_t size = std::min(entries[entry].iov_len - inner, length - done);
      if (size > 0) {
         AssertBug(entries[entry].iov_base, 33859);
         visit(static_cast<char*>(entries[entry].iov_base) + inner, done, size);
      }
      done += size;
   }
   return done;
}

size_t CopyIn(void const* buffer, size_t length, iovec const* entries, int count, Position start) {
   return ForEachPiece(entries, count, start, length, [&](char* memory, size_t done, size_t size) {
      memcpy(memory, static_cast<char const*>(buffer) + done, size);
   });
}

size_t CopyOut(iovec const* entries, int count, Position start, void* buffer, size_t length) {
   return ForEachPiece(entries, count, start, length, [&](char* memory, size_t done, size_t size) {
      memcpy(static_cast<char*>(buffer) + done, memory, size);
   });
}

}

IOVector* IOV_Allocate(int count) {
   return AllocateLike({.numEntries = uint32_t(count)});
}

void IOV_Free(IOVector* vector) {
   free(vector->allocEntries);
   free(vector);
}

IOVector* IOV_Duplicate(IOVector const* vector) {
   IOVector* copy = AllocateLike(*vector);
   std::copy_n(vector->entries, vector->numEntries, copy->entries);
   return copy;
}

void IOV_DuplicateStatic(IOVector const* vector, int staticCount, iovec* staticEntries,
                         IOVector* target) {
   *target = *vector;
   target->allocEntries = nullptr;
   target->entries = staticEntries;
   if (vector->numEntries > uint32_t(staticCount)) {
      target->allocEntries = static_cast<iovec*>(AllocateEntries(0, vector->numEntries));
      target->entries = target->allocEntries;
   }
   std::copy_n(vector->entries, vector->numEntries, target->entries);
}

void IOV_MakeSingleIOV(IOVector* target, iovec* entry, uint64_t startSector, uint64_t numSectors,
                       uint32_t sectorSize, void* buffer, Bool read) {
   size_t size;
   // No buffer can be that large.
   if (__builtin_mul_overflow(numSectors, sectorSize, &size)) NotImplemented();
   *entry = {buffer, size};
   *target = {read, startSector, numSectors, size, 1, entry, entry};
}

IOVector* IOV_Split(IOVector* vector, uint64_t numSectors, uint32_t sectorSize) {
   uint64_t const wanted = numSectors * sectorSize;
   IOVector* first = IOV_Duplicate(vector);
   first->numSectors = numSectors;

   if (IsPlaceholder(vector)) {
      first->numEntries = 1;
      first->numBytes = wanted;
   } else if (numSectors == vector->numSectors) {
      vector->numEntries = 0;
   } else {
      first->numEntries = 0;
      first->numBytes = 0;
      while (first->numBytes < wanted && vector->numEntries > 0) {
         first->numBytes += vector->entries->iov_len;
         ++first->numEntries;
         ++vector->entries;
         --vector->numEntries;
      }
      if (first->numBytes > wanted) {
         // The last entry is cut in two.
         size_t const excess = first->numBytes - wanted;
         iovec& head = first->entries[first->numEntries - 1];
         head.iov_len -= excess;
         first->numBytes = wanted;
         *--vector->entries = {static_cast<char*>(head.iov_base) + head.iov_len, excess};
         ++vector->numEntries;
      }
   }
   vector->startSector += numSectors;
   vector->numSectors -= numSectors;
   vector->numBytes -= first->numBytes;
   return first;
}

void IOV_Zero(IOVector* vector) {
   size_t cleared =
      ForEachPiece(vector->entries, vector->numEntries, {}, vector->numBytes,
                   [](char* memory, size_t, size_t size) { memset(memory, 0, size); });
   if (cleared < vector->numBytes) NotImplemented();
}

Bool IOV_IsZero(IOVector const* vector) {
   return std::all_of(vector->entries, vector->entries + vector->numEntries,
                      [](iovec const& entry) {
                         auto* bytes = static_cast<char const*>(entry.iov_base);
                         return entry.iov_len == 0 ||
                                (*bytes == 0 && memcmp(bytes, bytes + 1, entry.iov_len - 1) == 0);
                      });
}

void IOV_WriteBufToIov(void const* buffer, size_t length, iovec const* entries, int count) {
   AssertBug(buffer, 29009);
   CopyIn(buffer, length, entries, count, {});
}

void IOV_WriteIovToBuf(iovec const* entries, int count, void* buffer, size_t length) {
   CopyOut(entries, count, {}, buffer, length);
}

size_t IOV_WriteBufToIovPlus(void const* buffer, size_t length, iovec const* entries, int count,
                             size_t offset) {
   AssertBug(buffer, 29009);
   return CopyIn(buffer, length, entries, count, Find(entries, count, offset));
}

size_t IOV_WriteIovToBufPlus(iovec const* entries, int count, void* buffer, size_t length,
                             size_t offset) {
   AssertBug(buffer, 29009);
   return CopyOut(entries, count, Find(entries, count, offset), buffer, length);
}

size_t IOV_WriteIovToIov(IOVector const* source, IOVector* target, uint32_t sectorShift) {
   uint64_t const sourceStart = source->startSector << sectorShift;
   uint64_t const targetStart = target->startSector << sectorShift;
   uint64_t const start = std::max(sourceStart, targetStart);
   uint64_t const end = std::min(sourceStart + source->numBytes, targetStart + target->numBytes);
   if (start >= end) {
      Here here = Here::current();
      Log("IOV: %s:%d iov [%" PRIu64 ":%" PRIu64 "] and [%" PRIu64 ":%" PRIu64 "] - no overlap!\n",
          here.file_name(), int(here.line()), source->startSector, source->numSectors,
          target->startSector, target->numSectors);
      return 0;
   }
   size_t copied = 0;
   ForEachPiece(source->entries, source->numEntries,
                Find(source->entries, source->numEntries, start - sourceStart), end - start,
                [&](char const* memory, size_t done, size_t size) {
                   if (copied < done) return;  // the target has ended
                   copied += IOV_WriteBufToIovPlus(memory, size, target->entries,
                                                   target->numEntries, start - targetStart + done);
                });
   return copied;
}

void IOV_Log(IOVector const* vector) {
   if (!vector) {
      Log("###### iov is NULL!! ######\n");
      return;
   }
   Log("###### dumping content of iov ######\n");
   Log("%s\n", vector->read ? "READ" : "WRITE");
   Log("startSector = %" PRId64 "\n", vector->startSector);
   Log("numSectors = %" PRId64 "\n", vector->numSectors);
   Log("numBytes = %" PRId64 "\n", vector->numBytes);
   Log("numEntries = %d\n", vector->numEntries);
   for (uint32_t i = 0; i < vector->numEntries; ++i) {
      Log("  entries[%d] = %p / %zu\n", i, vector->entries[i].iov_base, vector->entries[i].iov_len);
   }
}

void IOV_Assert(IOVector const* vector) {}
