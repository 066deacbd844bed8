#pragma once

#include <condition_variable>
#include <vector>

#include <tavrik/system/rwLock.h>

#include "posix/thread/briefLock.h"

namespace Tavrik::System {

class RWLockImpl : public ObjectImpl, public virtual RWLock {
public:
   void ReadLock() override;
   void WriteLock() override;
   void Unlock() override;
   bool UpgradeReadLock() override;
   void DowngradeWriteLock() override;
   bool IsReadLocked() override { return GetThreadLocks().HoldOn(this) > 0; }
   bool IsWriteLocked() override { return GetThreadLocks().HoldOn(this) < 0; }
   bool IsUnlocked() override { return GetThreadLocks().HoldOn(this) == 0; }

private:
   // What one thread holds: for each lock the number of its read locks, or -1 for the write lock.
   // Threads hold few locks at a time.
   class ThreadLocksHolder : public ObjectImpl {
   public:
      int HoldOn(RWLockImpl const* lock) const;
      // Makes an entry with 0 when there is none, so that nothing can fail once the lock is taken.
      int& operator[](RWLockImpl const* lock);
      void Forget(RWLockImpl const* lock);

   private:
      struct Entry {
         RWLockImpl const* lock;
         int hold;
      };
      std::vector<Entry> _entries;
   };

   static ThreadLocksHolder& GetThreadLocks();

   int _state = 0;           // the number of read locks, or -1 while a writer holds it
   bool _upgrading = false;  // a reader waits until it is the only one
   BriefLock _lock;
   std::condition_variable _condition;
};

}
