/*
 * Lets in many readers or one writer, and keeps for each thread what it holds. `_state` is shared
 * and changes under `_lock`; a thread's holds are its own and change after that lock is let go.
 * The locking methods first check the caller's hold, and end the process where the thread would
 * wait for itself. Readers, writers and an upgrader wait on one condition, so whoever changes
 * `_state` must choose whom to wake.
 */
#include "posix/thread/rwLockImpl.h"

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/guard.h>

#include "system/factoryParts.h"
#include "system/perThread.h"

namespace Tavrik::System {

int RWLockImpl::ThreadLocksHolder::HoldOn(RWLockImpl const* lock) const {
   for (Entry const& entry : _entries)
      if (entry.lock == lock) return entry.hold;
   return 0;
}

int& RWLockImpl::ThreadLocksHolder::operator[](RWLockImpl const* lock) {
   for (Entry& entry : _entries)
      if (entry.lock == lock) return entry.hold;
   return _entries.emplace_back(Entry{lock, 0}).hold;
}

void RWLockImpl::ThreadLocksHolder::Forget(RWLockImpl const* lock) {
   // Entries go by address; one left behind would speak for a later lock at the same place.
   std::erase_if(_entries, [lock](Entry const& entry) { return entry.lock == lock; });
}

RWLockImpl::ThreadLocksHolder& RWLockImpl::GetThreadLocks() {
   static PerThread<ThreadLocksHolder> const holder;
   return holder.Get();
}

void RWLockImpl::ReadLock() {
   int& hold = GetThreadLocks()[this];
   // The text differs from the tested expression, and the tests look for it: change both together.
   TAVRIK_ASSERT_TEXT(hold >= 0, "locks.find(this) == locks.end()");
   {
      Guard guard(_lock);
      // Waiting writers don't hold readers back, so a thread that already reads can read again
      // without waiting for itself.
      _lock.WaitUntil(_condition, [this] { return _state >= 0; });
      _state++;
   }
   hold++;
}

void RWLockImpl::WriteLock() {
   int& hold = GetThreadLocks()[this];
   TAVRIK_ASSERT_TEXT(hold == 0, "locks.find(this) == locks.end()");
   {
      Guard guard(_lock);
      _lock.WaitUntil(_condition, [this] { return _state == 0; });
      _state = -1;
   }
   hold = -1;
}

void RWLockImpl::Unlock() {
   ThreadLocksHolder& locks = GetThreadLocks();
   int& hold = locks[this];
   TAVRIK_ASSERT_TEXT(hold != 0, "it != locks.end()");
   {
      Guard guard(_lock);
      if (_state < 0) {
         _state = 0;
         _condition.notify_all();
      } else if (--_state == 0) {
         _condition.notify_one();  // readers never wait for readers: one of the writers goes on
      } else if (_upgrading && _state == 1) {
         // Writers wait on the same condition, and a single signal might wake one of them in place
         // of the upgrader.
         _condition.notify_all();
      }
   }
   if (hold > 1)
      hold--;
   else
      locks.Forget(this);
}

bool RWLockImpl::UpgradeReadLock() {
   int& hold = GetThreadLocks()[this];
   // With a second read lock of the caller's own, `_state` would never fall to 1.
   TAVRIK_ASSERT_TEXT(hold == 1, "it != locks.end() && it->second == 1");
   {
      Guard guard(_lock);
      // Two upgraders would wait for each other's read lock. The refused one keeps its lock and
      // must release it before the other can go on.
      if (_upgrading) return false;
      _upgrading = true;
      // Declared after the guard, so it runs before the guard's end, still under the lock.
      Finally upgraded([this] { _upgrading = false; });
      _lock.WaitUntil(_condition, [this] { return _state == 1; });
      _state = -1;
   }
   hold = -1;
   return true;
}

void RWLockImpl::DowngradeWriteLock() {
   int& hold = GetThreadLocks()[this];
   TAVRIK_ASSERT_TEXT(hold == -1, "it != locks.end() && it->second == -1");
   {
      Guard guard(_lock);
      // Goes straight from -1 to 1, so no writer gets in between.
      _state = 1;
      _condition.notify_all();
   }
   hold = 1;
}

void FactoryParts::MakeRWLock(Ref<RWLock>& out) {
   out = MakeRef<RWLockImpl>();
}

}
