/*
 * Each constructor has the system factory fill in the primitive that its object needs: mutex,
 * condition or read-write lock.
 */
#include <tavrik/system/mutex.h>
#include <tavrik/system/rwLock.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::System {

LockableObjectImpl::LockableObjectImpl() {
   GetSystemFactory()->CreateSimpleMutex(_mutex);
}

WaitableObjectImpl::WaitableObjectImpl() {
   GetSystemFactory()->CreateCondition(_condition);
}

RWLockableObjectImpl::RWLockableObjectImpl() {
   GetSystemFactory()->CreateRWLock(_lock);
}

}
