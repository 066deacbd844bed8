#pragma once

#include <atomic>

#include <tavrik/ref.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

namespace Tavrik {

// A reference that threads may replace while others copy it. A process-wide one is made with new
// and never deleted: threads may outlive `main`.
template <class T>
class SharedRef {
public:
   Ref<T> Get() const {
      System::Guard guard(_mutex);
      return _held;
   }

   // Takes neither a lock nor a reference: valid until the object is replaced.
   T* Borrow() const { return _borrowed.load(std::memory_order_acquire); }

   // What it replaces is let go by the caller, after the lock.
   void Set(Ref<T> object) {
      System::Guard guard(_mutex);
      _held.Swap(object);
      _borrowed.store(_held.Get(), std::memory_order_release);
   }

private:
   mutable System::NativeMutex _mutex;
   Ref<T> _held;
   std::atomic<T*> _borrowed = nullptr;
};

}
