#include <linux/futex.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <new>
#include <utility>

#include <tavrik/lib/sync.h>

#include "lib/misc/fatal.h"
#include "lib/sync/holder.h"

using namespace Tavrik::Lib;

namespace {

// Mutexes without a path sleep on a word of their own: a contended lock must not need a descriptor.
bool IsNamed(SyncMutex const* mutex) {
   return mutex->queue.path[0] != '\0';
}

bool TryLock(SyncMutex* mutex) {
   return mutex->unlocked.CompareAndSwap(1, 0);
}

// The system call's own form of a time, whatever the size of time_t.
struct FutexTime {
   long seconds;
   long nanoseconds;
};

// False when the time ran out or a signal came.
bool SleepWhileMarked(Tavrik::Atomic<uint32_t>& mark, FutexTime const* limit = nullptr) {
   return syscall(SYS_futex, &mark, FUTEX_WAIT, 1, limit, nullptr, 0) == 0 || errno == EAGAIN;
}

void WakeOneIfMarked(Tavrik::Atomic<uint32_t>& mark) {
   if (mark.Read() == 0) return;
   mark.Exchange(0);
   syscall(SYS_futex, &mark, FUTEX_WAKE, 1, nullptr, nullptr, 0);
}

// Sleeps only while the mark is set that makes the next unlock wake somebody. Who gets the lock
// here leaves it set: there may be others.
void LockAnonymous(SyncMutex* mutex) {
   while (true) {
      mutex->queue.waiters.Exchange(1);
      if (TryLock(mutex)) return;
      SleepWhileMarked(mutex->queue.waiters);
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

// Those who watch take turns at the mutex. One step both takes the turn and names the process, so
// there is no moment in which a holder could die unknown.
bool TakeTurn(SyncMutex* mutex) {
   // Also the longest wait when the one who was to wake us has died.
   FutexTime constexpr kLookAtHolder = {0, 100'000'000};
   ProcessMark const self = ThisProcess();
   if (mutex->abandoned.Read()) return false;
   if (mutex->holder.CompareAndSwap(0, self)) return true;
   while (!mutex->abandoned.Read()) {
      mutex->sleepers.Exchange(1);
      if (mutex->holder.CompareAndSwap(0, self)) return true;
      if (SleepWhileMarked(mutex->sleepers, &kLookAtHolder)) continue;
      ProcessMark const holder = mutex->holder.Read();
      // It may have unlocked before it ended.
      if (holder == 0 || holder == self || !HasEnded(holder) || mutex->holder.Read() != holder)
         continue;
      if (mutex->abandoned.Exchange(1) == 0) {
         Warning("SyncMutex: process %d died while it held %.256s\n", IdOf(holder),
                 mutex->queue.path);
      }
   }
   return false;
}

void EndTurn(SyncMutex* mutex) {
   mutex->holder.Exchange(0);
   WakeOneIfMarked(mutex->sleepers);
}

// Needs no locked operation: others only ask whether it is their own id.
void SetOwner(SyncRecMutex* mutex, int32_t thread) {
   mutex->owner.Set(thread);
}

bool LockRecursively(SyncRecMutex* mutex, Bool (*lock)(SyncMutex*)) {
   int32_t const self = ThisThread();
   if (mutex->owner.Read() == self) {
      ++mutex->depth;
      return true;
   }
   if (!lock(&mutex->mutex)) return false;
   SetOwner(mutex, self);
   mutex->depth = 1;
   return true;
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

Bool SyncMutex_LockWatched(SyncMutex* mutex) {
   if (!IsNamed(mutex)) return SyncMutex_Lock(mutex);
   if (!TakeTurn(mutex)) return false;
   if (!SyncMutex_Lock(mutex)) {
      EndTurn(mutex);
      return false;
   }
   mutex->heldWatched = true;
   return true;
}

Bool SyncMutex_Unlock(SyncMutex* mutex) {
   bool const watched = std::exchange(mutex->heldWatched, false);
   // A plain store could be overtaken by the look at the waiters: nobody would be woken.
   mutex->unlocked.Exchange(1);
   if (watched) EndTurn(mutex);
   if (IsNamed(mutex)) return SyncWaitQ_WakeUp(&mutex->queue);
   WakeOneIfMarked(mutex->queue.waiters);
   return true;
}

SyncMutex* SyncMutex_CreateSingleton(SyncMutex** address) {
   std::atomic_ref<SyncMutex*> const published(*address);
   SyncMutex* current = published.load();
   if (current) return current;

   auto const made = new (std::nothrow) SyncMutex;
   if (!made) PanicUnrecoverableAllocation();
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
   return LockRecursively(mutex, SyncMutex_Lock);
}

Bool SyncRecMutex_LockWatched(SyncRecMutex* mutex) {
   // A dead owner's id may have come again, as ours.
   if (mutex->owner.Read() == ThisThread() && mutex->mutex.heldWatched &&
       mutex->mutex.holder.Read() != ThisProcess()) {
      SetOwner(mutex, -1);
   }
   return LockRecursively(mutex, SyncMutex_LockWatched);
}

Bool SyncRecMutex_Unlock(SyncRecMutex* mutex) {
   if (--mutex->depth > 0) return true;
   SetOwner(mutex, -1);
   return SyncMutex_Unlock(&mutex->mutex);
}

int32_t SyncRecMutex_SetOwnerId(SyncRecMutex* mutex, int32_t threadId) {
   return mutex->owner.Exchange(threadId);
}
