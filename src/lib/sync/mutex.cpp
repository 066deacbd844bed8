#include <linux/futex.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <new>

#include <tavrik/lib/sync.h>
#include <tavrik/lib/util.h>

#include "lib/misc/fatal.h"

namespace {

// Mutexes without a path sleep on a word of their own: a contended lock must not need a descriptor.
bool IsNamed(SyncMutex const* mutex) {
   return mutex->queue.path[0] != '\0';
}

bool TryLock(SyncMutex* mutex) {
   return mutex->unlocked.CompareAndSwap(1, 0);
}

void Futex(SyncMutex* mutex, int operation, uint32_t value) {
   syscall(SYS_futex, &mutex->queue.waiters, operation, value, nullptr, nullptr, 0);
}

// Sleeps only while the mark is set that makes the next unlock wake somebody. Who gets the lock
// here leaves it set: there may be others.
void LockAnonymous(SyncMutex* mutex) {
   while (true) {
      mutex->queue.waiters.Exchange(1);
      if (TryLock(mutex)) return;
      Futex(mutex, FUTEX_WAIT, 1);
   }
}

bool LockNamed(SyncMutex* mutex) {
   int constexpr kMaxWaitMs = 5000;
   while (true) {
      int const descriptor = SyncWaitQ_Add(&mutex->queue);
      if (descriptor < 0) return false;
      if (TryLock(mutex)) {
         SyncWaitQ_Remove(&mutex->queue, descriptor);
         return true;
      }
      pollfd waiter = {descriptor, POLLIN, 0};
      bool const waited = TEMP_FAILURE_RETRY(poll(&waiter, 1, kMaxWaitMs)) >= 0;
      if (!SyncWaitQ_Remove(&mutex->queue, descriptor) || !waited) return false;
   }
}

}

Bool SyncMutex_Init(SyncMutex* mutex, char const* path) {
   new (mutex) SyncMutex;
   bool const named = path && *path;
   if (named && !SyncWaitQ_Init(&mutex->queue, path)) return false;
   mutex->queue.initialized = true;
   mutex->unlocked.Exchange(1);
   return true;
}

void SyncMutex_Destroy(SyncMutex* mutex) {
   if (IsNamed(mutex)) SyncWaitQ_Destroy(&mutex->queue);
   mutex->queue.initialized = false;
}

Bool SyncMutex_Lock(SyncMutex* mutex) {
   if (TryLock(mutex)) return true;
   if (IsNamed(mutex)) return LockNamed(mutex);
   LockAnonymous(mutex);
   return true;
}

Bool SyncMutex_Unlock(SyncMutex* mutex) {
   // A plain store could be overtaken by the look at the waiters: nobody would be woken.
   mutex->unlocked.Exchange(1);
   if (IsNamed(mutex)) return SyncWaitQ_WakeUp(&mutex->queue);
   if (mutex->queue.waiters.Read() != 0) {
      mutex->queue.waiters.Exchange(0);
      Futex(mutex, FUTEX_WAKE, 1);
   }
   return true;
}

SyncMutex* SyncMutex_CreateSingleton(SyncMutex** address) {
   std::atomic_ref<SyncMutex*> const published(*address);
   SyncMutex* current = published.load();
   if (current) return current;

   auto const made = new (std::nothrow) SyncMutex;
   if (!made) Tavrik::Lib::PanicUnrecoverableAllocation();
   SyncMutex_Init(made, nullptr);
   if (published.compare_exchange_strong(current, made)) return made;
   SyncMutex_Destroy(made);
   delete made;
   return current;
}

Bool SyncRecMutex_Init(SyncRecMutex* mutex, char const* path) {
   new (mutex) SyncRecMutex;
   return SyncMutex_Init(&mutex->mutex, path);
}

void SyncRecMutex_Destroy(SyncRecMutex* mutex) {
   SyncMutex_Destroy(&mutex->mutex);
}

Bool SyncRecMutex_Lock(SyncRecMutex* mutex) {
   int32_t const self = Util_GetCurrentThreadId();
   if (mutex->owner.Read() == self) {
      ++mutex->depth;
      return true;
   }
   if (!SyncMutex_Lock(&mutex->mutex)) return false;
   mutex->owner.Exchange(self);
   mutex->depth = 1;
   return true;
}

Bool SyncRecMutex_Unlock(SyncRecMutex* mutex) {
   if (--mutex->depth > 0) return true;
   mutex->owner.Exchange(-1);
   return SyncMutex_Unlock(&mutex->mutex);
}

int32_t SyncRecMutex_SetOwnerId(SyncRecMutex* mutex, int32_t threadId) {
   return mutex->owner.Exchange(threadId);
}
