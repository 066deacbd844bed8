/*
 * Wraps a NativeMutex and ends the process when a thread locks it twice, unlocks what it doesn't
 * hold, or destroys it while holding it.
 */
#pragma once

#include <tavrik/assert.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/nativeMutex.h>

namespace Tavrik::System {

class MutexImpl : public ObjectImpl, public virtual Mutex {
public:
   ~MutexImpl() override { TAVRIK_ASSERT(!_mutex.IsLocked()); }

   void Lock() override {
      TAVRIK_ASSERT(!_mutex.IsLocked());
      _mutex.Lock();
   }
   void Unlock() override {
      TAVRIK_ASSERT(_mutex.IsLocked());
      _mutex.Unlock();
   }
   bool IsLocked() override { return _mutex.IsLocked(); }

private:
   /* WaitOnce changes the owner in `_mutex` around its wait. */
   friend class ConditionPosix;

   NativeMutex _mutex;
};

}
