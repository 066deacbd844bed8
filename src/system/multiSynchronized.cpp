#include <tavrik/system/multiSynchronized.h>

#include <algorithm>
#include <functional>

#include <tavrik/assert.h>

namespace Tavrik::System {

MultiSynchronized::MultiSynchronized() {
   _lockables.reserve(10);
}

MultiSynchronized::~MultiSynchronized() {
   if (_isLocked) Unlock();
}

void MultiSynchronized::AddLockable(RWLockableObject* object) {
   _lockables.push_back(object);
}

void MultiSynchronized::ReadLock() {
   Lock(&RWLockableObject::ReadLock);
}

void MultiSynchronized::WriteLock() {
   Lock(&RWLockableObject::WriteLock);
}

void MultiSynchronized::Lock(void (RWLockableObject::*lock)()) {
   TAVRIK_ASSERT(!_isLocked);
   std::sort(_lockables.begin(), _lockables.end(), std::less<>());
   for (RWLockableObject* object : _lockables) (object->*lock)();
   _isLocked = true;
}

void MultiSynchronized::Unlock() {
   TAVRIK_ASSERT(_isLocked);
   for (; !_lockables.empty(); _lockables.pop_back()) _lockables.back()->Unlock();
}

}
