#pragma once

#include <tavrik/atomic.h>
#include <tavrik/lib/basicTypes.h>

// Blocking between threads and, for records in shared memory that were given a path, between
// processes. The layouts are the same in 32-bit and 64-bit programs; fields are changed only
// through the functions.

struct SyncWaitQ {
   Bool initialized = false;
   uint8_t reserved1[7] = {};
   Tavrik::Atomic<uint64_t> seq = 0;  // counts the wake-ups
   Tavrik::Atomic<uint32_t> waiters = 0;
   char path[256] = {};  // of the FIFOs of a named queue, else empty
   uint8_t reserved2[4] = {};
   Tavrik::Atomic<uint64_t> pipe = 0;  // read end in the low half, write end in the high one
};

struct SyncMutex {
   SyncWaitQ queue;
   Tavrik::Atomic<uint32_t> unlocked = 0;  // 1 free, 0 held
   // For SyncMutex_LockWatched:
   Tavrik::Atomic<uint32_t> sleepers = 0;
   Tavrik::Atomic<uint64_t> holder = 0;  // the process whose turn it is
   uint32_t heldWatched = 0;
   Tavrik::Atomic<uint32_t> abandoned = 0;
   uint32_t reserved[2] = {};
};

struct SyncRecMutex {
   SyncMutex mutex;
   Tavrik::Atomic<int32_t> owner = -1;  // thread id, -1 when free
   uint32_t depth = 0;
};

static_assert(sizeof(SyncWaitQ) == 288 && offsetof(SyncWaitQ, seq) == 8 &&
              offsetof(SyncWaitQ, waiters) == 16 && offsetof(SyncWaitQ, path) == 20 &&
              offsetof(SyncWaitQ, pipe) == 280);
static_assert(sizeof(SyncMutex) == 320 && offsetof(SyncMutex, unlocked) == 288 &&
              offsetof(SyncMutex, holder) == 296);
static_assert(sizeof(SyncRecMutex) == 328 && offsetof(SyncRecMutex, owner) == 320);

extern "C" {

// A null path makes a queue for one process. Paths have at most 256 bytes.
TAVRIK_API Bool SyncWaitQ_Init(SyncWaitQ* queue, char const* path);
TAVRIK_API void SyncWaitQ_Destroy(SyncWaitQ* queue);
// A descriptor that becomes readable at the next wake-up, or -1; Remove closes it.
TAVRIK_API int SyncWaitQ_Add(SyncWaitQ* queue);
TAVRIK_API Bool SyncWaitQ_Remove(SyncWaitQ* queue, int descriptor);
TAVRIK_API Bool SyncWaitQ_WakeUp(SyncWaitQ* queue);

TAVRIK_API Bool SyncMutex_Init(SyncMutex* mutex, char const* path);
TAVRIK_API void SyncMutex_Destroy(SyncMutex* mutex);
// True once held.
TAVRIK_API Bool SyncMutex_Lock(SyncMutex* mutex);
// The same, but it waits without descriptors, and gives false within a second when a process has
// died while it held a named mutex in this way. What the mutex guards may then be half changed, so
// nobody takes over: the death is logged once, and all later calls fail at once. The processes must
// see each other's ids.
TAVRIK_API Bool SyncMutex_LockWatched(SyncMutex* mutex);
TAVRIK_API Bool SyncMutex_Unlock(SyncMutex* mutex);
// The process's one mutex behind `address`, made on first use.
TAVRIK_API SyncMutex* SyncMutex_CreateSingleton(SyncMutex** address);

TAVRIK_API Bool SyncRecMutex_Init(SyncRecMutex* mutex, char const* path);
TAVRIK_API void SyncRecMutex_Destroy(SyncRecMutex* mutex);
TAVRIK_API Bool SyncRecMutex_Lock(SyncRecMutex* mutex);
TAVRIK_API Bool SyncRecMutex_LockWatched(SyncRecMutex* mutex);
TAVRIK_API Bool SyncRecMutex_Unlock(SyncRecMutex* mutex);
// Hands a held mutex to another thread; returns the previous owner.
TAVRIK_API int32_t SyncRecMutex_SetOwnerId(SyncRecMutex* mutex, int32_t threadId);
}
