#pragma once

#include <cstdint>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::System {

// Locks are not recursive, and a lock counts as locked only for the thread that holds it. Locking
// twice, unlocking a lock not held and waiting with a foreign mutex end the process.
class TAVRIK_API LockableObject : public virtual Object {
public:
   virtual void Lock() = 0;
   virtual void Unlock() = 0;
   virtual bool IsLocked() = 0;
};

class TAVRIK_API Mutex : public virtual LockableObject {};

// Callers hold the lock around waits and test their own predicate in a loop: a wait may end without
// a signal.
class TAVRIK_API WaitableObject : public virtual LockableObject {
public:
   virtual void Wait() = 0;
   // False when the time ran out; the lock is held again in any case.
   virtual bool TimedWait(int64_t microseconds) = 0;
   virtual void Signal() = 0;
   virtual void Broadcast() = 0;
};

// Waits follow the monotonic clock: setting the time changes none of them.
class TAVRIK_API Condition : public virtual Object {
public:
   virtual void Wait(Mutex* mutex) = 0;
   virtual bool TimedWait(Mutex* mutex, int64_t microseconds) = 0;
   virtual void Signal() = 0;
   virtual void Broadcast() = 0;
};

// Gives an object a mutex of its own, from the system factory.
class TAVRIK_API LockableObjectImpl : public ObjectImpl, public virtual LockableObject {
public:
   LockableObjectImpl();

   void Lock() override { _mutex->Lock(); }
   void Unlock() override { _mutex->Unlock(); }
   bool IsLocked() override { return _mutex->IsLocked(); }

protected:
   Ref<Mutex> _mutex;
};

// Gives an object a mutex and a condition.
class TAVRIK_API WaitableObjectImpl : public LockableObjectImpl, public virtual WaitableObject {
public:
   WaitableObjectImpl();

   void Wait() override { _condition->Wait(_mutex.Get()); }
   bool TimedWait(int64_t microseconds) override {
      return _condition->TimedWait(_mutex.Get(), microseconds);
   }
   void Signal() override { _condition->Signal(); }
   void Broadcast() override { _condition->Broadcast(); }

private:
   Ref<Condition> _condition;
};

}
