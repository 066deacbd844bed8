#pragma once

#include <tavrik/lib/basicTypes.h>

struct SyncMutex;

// A link, key or value in a pool's memory. A link is the distance from the pool's `heap`, 0 for
// none, so that processes can map the same data at different addresses. On the process heap that
// distance is the address.
using PoolWord = uintptr_t;

// Where the database and its containers get their memory. Any thread. A copy is as good as the
// original.
struct MemPool {
   void* (*Malloc)(MemPool* pool, size_t size);
   void* (*Calloc)(MemPool* pool, size_t count, size_t size);
   // A null block allocates; size 0 frees and gives null. After a failure the block is still valid.
   void* (*Realloc)(MemPool* pool, void* block, size_t size);
   void (*Free)(MemPool* pool, void* block);
   PoolWord heap;     // the address of a shared heap in this process, else 0
   SyncMutex* mutex;  // of a shared heap, else null
};

using PoolFreeValFn = void (*)(PoolWord value);
using PoolMpFreeValFn = void (*)(MemPool* pool, PoolWord value);

// What the descriptors of trees and arrays begin with. A descriptor belongs to one process; any
// number of them may stand for the same data. Containers take no locks.
struct PoolContainer {
   MemPool pool;
   // Releases the value of what is removed. Both may be null; the first one set is called.
   PoolFreeValFn freeValFn;
   PoolMpFreeValFn mpFreeValFn;
   Bool ownsDescriptor;  // freeing the container frees the descriptor too
};

extern "C" {

// The process heap. Running out of memory ends the process.
TAVRIK_API Bool MemPool_InitOnStdHeap(MemPool* pool);
TAVRIK_API void* MemPoolStdHeap_Malloc(MemPool* pool, size_t size);
TAVRIK_API void* MemPoolStdHeap_Calloc(MemPool* pool, size_t count, size_t size);
TAVRIK_API void* MemPoolStdHeap_Realloc(MemPool* pool, void* block, size_t size);
TAVRIK_API void MemPoolStdHeap_Free(MemPool* pool, void* block);

// A shared heap, guarded by `mutex`, which lies in the same shared memory. A size (above 32)
// formats the heap; 0 attaches to it as it is. Blocks are aligned like `heap`, up to 16. Allocating
// gives null when the heap is full, and for ever once a process has died with one of its locks.
TAVRIK_API Bool MemPool_InitOnSharedHeap(MemPool* pool, void* heap, uint32_t size,
                                         SyncMutex* mutex);
TAVRIK_API void* MemPoolSharedHeap_Malloc(MemPool* pool, size_t size);
TAVRIK_API void* MemPoolSharedHeap_Calloc(MemPool* pool, size_t count, size_t size);
TAVRIK_API void* MemPoolSharedHeap_Realloc(MemPool* pool, void* block, size_t size);
TAVRIK_API void MemPoolSharedHeap_Free(MemPool* pool, void* block);

// The allocator below a shared heap, without a lock. The heap and each block have a header of 16
// bytes; sizes are rounded up to 4. Use a heap either through these or through a pool.
// 0, or -1 for a size of 32 or less.
TAVRIK_API int SH_Reset(void* heap, uint32_t size);
// Null when no free block fits.
TAVRIK_API void* SH_Alloc(void* heap, uint32_t size);
TAVRIK_API void* SH_Realloc(void* heap, void* block, uint32_t size);
TAVRIK_API void SH_Free(void* heap, void* block);
}
