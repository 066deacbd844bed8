#include "lib/qudb/containers/sharedHeap.h"

#include <algorithm>
#include <cstring>

#include <tavrik/lib/memPool.h>

using namespace Tavrik::Qudb;

namespace {

uint32_t constexpr kHeader = sizeof(HeapBlock);

// Null behind the last block.
HeapBlock* Behind(SharedHeap* heap, HeapBlock const* block) {
   uint32_t const offset = heap->OffsetOf(block) + block->size;
   return offset < heap->size ? heap->Block(offset) : nullptr;
}

void Resize(SharedHeap* heap, HeapBlock* block, uint32_t size) {
   block->size = size;
   if (HeapBlock* next = Behind(heap, block)) next->prevSize = size;
}

uint32_t& LinkBehind(SharedHeap* heap, uint32_t previous) {
   return previous == kNoBlock ? heap->freeHead : heap->Block(previous)->nextFree;
}

void List(SharedHeap* heap, HeapBlock* block, uint32_t previous) {
   uint32_t& link = LinkBehind(heap, previous);
   block->prevFree = previous;
   block->nextFree = link;
   link = heap->OffsetOf(block);
   if (block->nextFree != kNoBlock) heap->Block(block->nextFree)->prevFree = link;
}

void Unlist(SharedHeap* heap, HeapBlock* block) {
   LinkBehind(heap, block->prevFree) = block->nextFree;
   if (block->nextFree != kNoBlock) heap->Block(block->nextFree)->prevFree = block->prevFree;
   block->nextFree = block->prevFree = 0;
}

void Merge(SharedHeap* heap, HeapBlock* block, HeapBlock* next) {
   Unlist(heap, next);
   Resize(heap, block, block->size + next->size);
}

// The lower of the first two that fit.
HeapBlock* FindRoom(SharedHeap* heap, uint32_t size) {
   HeapBlock* first = nullptr;
   for (uint32_t at = heap->freeHead; at != kNoBlock; at = heap->Block(at)->nextFree) {
      HeapBlock* const block = heap->Block(at);
      if (block->Room() < size) continue;
      if (first) return std::min(first, block);
      first = block;
   }
   return first;
}

}

HeapBlock* Tavrik::Qudb::Release(SharedHeap* heap, HeapBlock* block) {
   List(heap, block, kNoBlock);
   if (HeapBlock* next = Behind(heap, block); next && next->IsFree()) Merge(heap, block, next);
   if (block->prevSize == 0) return block;
   HeapBlock* const previous = heap->Block(heap->OffsetOf(block) - block->prevSize);
   if (!previous->IsFree()) return block;
   Merge(heap, previous, block);
   return previous;
}

int SH_Reset(void* memory, uint32_t size) {
   if (size <= sizeof(SharedHeap) + kHeader) return -1;
   auto const heap = static_cast<SharedHeap*>(memory);
   heap->size = size;
   heap->freeHead = sizeof(SharedHeap);
   *heap->Block(heap->freeHead) = {size - heap->freeHead, 0, kNoBlock, kNoBlock};
   return 0;
}

void* SH_Alloc(void* memory, uint32_t size) {
   if (size > UINT32_MAX - kHeader - 3) return nullptr;
   auto const heap = static_cast<SharedHeap*>(memory);
   size = (size + 3) & ~3u;
   HeapBlock* const block = FindRoom(heap, size);
   if (!block) return nullptr;

   if (uint32_t const spare = block->Room() - size; spare > kHeader) {
      block->size -= spare;
      HeapBlock* const rest = Behind(heap, block);
      rest->prevSize = block->size;
      Resize(heap, rest, spare);
      List(heap, rest, heap->OffsetOf(block));
   }
   Unlist(heap, block);
   return block->Bytes();
}

void SH_Free(void* memory, void* bytes) {
   if (bytes) Release(static_cast<SharedHeap*>(memory), HeapBlock::Of(bytes));
}

void* SH_Realloc(void* heap, void* bytes, uint32_t size) {
   if (!bytes) return SH_Alloc(heap, size);
   uint32_t const room = HeapBlock::Of(bytes)->Room();
   void* moved = nullptr;
   if (size != 0) {
      if (size == room) return bytes;
      moved = SH_Alloc(heap, size);
      if (!moved) return nullptr;
      std::memcpy(moved, bytes, std::min(size, room));
   }
   SH_Free(heap, bytes);
   return moved;
}
