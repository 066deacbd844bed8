#pragma once

#include <sys/mman.h>

#include <climits>
#include <cstdlib>

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/sync.h>

namespace Tavrik::Qudb {

// For tests: a shared heap that child processes share too.
class TestHeap : public MemPool {
public:
   explicit TestHeap(uint32_t size, char const* mutexName = nullptr)
      : _size(sizeof(SyncMutex) + size),
        _start(static_cast<SyncMutex*>(
           mmap(nullptr, _size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {
      SyncMutex_Init(_start, mutexName);
      MemPool_InitOnSharedHeap(this, _start + 1, size, _start);
   }
   ~TestHeap() { munmap(_start, _size); }
   TestHeap(TestHeap const&) = delete;

private:
   size_t const _size;
   SyncMutex* const _start;
};

// For tests: the process heap, but it counts its blocks and gives only so many.
class MeteredPool : public MemPool {
public:
   static inline int blocks, allowed;

   explicit MeteredPool(int limit = INT_MAX)
      : MemPool{[](MemPool*, size_t size) { return Resize(nullptr, size); },
                [](MemPool*, size_t count, size_t size) {
                   return Grant() ? (++blocks, std::calloc(count, size)) : nullptr;
                },
                [](MemPool*, void* block, size_t size) { return Resize(block, size); },
                [](MemPool*, void* block) { Resize(block, 0); }} {
      blocks = 0;
      allowed = limit;
   }

private:
   static bool Grant() { return allowed > 0 && allowed--; }
   static void* Resize(void* block, size_t size) {
      if (size != 0 && !Grant()) return nullptr;
      blocks += (size != 0) - (block != nullptr);
      if (size != 0) return std::realloc(block, size);
      std::free(block);
      return nullptr;
   }
};

}
