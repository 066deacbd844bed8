#pragma once

#include <vector>

#include <tavrik/system/rwLock.h>

namespace Tavrik::System {

// Takes the locks of several objects as one step and releases them at the end of its scope:
//
//    MultiSynchronized both;
//    both.AddLockable(from);
//    both.AddLockable(to);
//    both.WriteLock();
//
// All threads lock in the order of the objects' addresses, so that overlapping sets never wait for
// each other in a circle; whoever takes several of these locks otherwise keeps to that order. One
// object serves one thread for one locking. The caller keeps the lockable objects alive.
class TAVRIK_API MultiSynchronized {
public:
   MultiSynchronized();
   ~MultiSynchronized();
   MultiSynchronized(MultiSynchronized const&) = delete;
   MultiSynchronized& operator=(MultiSynchronized const&) = delete;

   void AddLockable(RWLockableObject* object);
   void ReadLock();
   void WriteLock();
   void Unlock();

private:
   void Lock(void (RWLockableObject::*lock)());

   std::vector<RWLockableObject*> _lockables;
   bool _isLocked = false;  // stays set
};

}
