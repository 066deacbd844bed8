#pragma once

#include <cstdint>

// The layout of a shared heap. Offsets count from its start.
namespace Tavrik::Qudb {

uint32_t constexpr kNoBlock = 0xFFFFFFFF;

// Blocks tile the heap; the free ones form a list in no particular order.
struct HeapBlock {
   uint32_t size;      // with this header
   uint32_t prevSize;  // of the block that lies before; 0 for the first
   uint32_t nextFree;  // both 0 while the block is in use
   uint32_t prevFree;

   static HeapBlock* Of(void* bytes) { return static_cast<HeapBlock*>(bytes) - 1; }
   void* Bytes() { return this + 1; }
   uint32_t Room() const { return size - sizeof(HeapBlock); }
   bool IsFree() const { return nextFree != 0 || prevFree != 0; }
};

struct SharedHeap {
   uint32_t size;  // with this header
   uint32_t freeHead;
   uint32_t reserved[2];  // the allocator leaves them alone

   HeapBlock* Block(uint32_t offset) {
      return reinterpret_cast<HeapBlock*>(reinterpret_cast<char*>(this) + offset);
   }
   uint32_t OffsetOf(HeapBlock const* block) const {
      return reinterpret_cast<char const*>(block) - reinterpret_cast<char const*>(this);
   }
};

// SH_Free. Returns the free block that the bytes are a part of now.
HeapBlock* Release(SharedHeap* heap, HeapBlock* block);

static_assert(sizeof(HeapBlock) == 16 && sizeof(SharedHeap) == 16);

}
