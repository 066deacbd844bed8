#pragma once

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::System {

// Many readers or one writer. A thread may take further read locks while it holds one, but no write
// lock over its own read lock: UpgradeReadLock is for that. The three queries answer for the
// calling thread only. Writers are not preferred.
class TAVRIK_API RWLockableObject : public virtual Object {
public:
   virtual void ReadLock() = 0;
   virtual void WriteLock() = 0;
   virtual void Unlock() = 0;
   // False when another reader is upgrading: the caller keeps its read lock, and must unlock, take
   // the write lock and read again what it read before.
   virtual bool UpgradeReadLock() = 0;
   virtual void DowngradeWriteLock() = 0;
   virtual bool IsReadLocked() = 0;
   virtual bool IsWriteLocked() = 0;
   virtual bool IsUnlocked() = 0;
};

class TAVRIK_API RWLock : public virtual RWLockableObject {};

// Gives an object a read-write lock of its own, from the system factory.
class TAVRIK_API RWLockableObjectImpl : public ObjectImpl, public virtual RWLockableObject {
public:
   RWLockableObjectImpl();

   void ReadLock() override { _lock->ReadLock(); }
   void WriteLock() override { _lock->WriteLock(); }
   void Unlock() override { _lock->Unlock(); }
   bool UpgradeReadLock() override { return _lock->UpgradeReadLock(); }
   void DowngradeWriteLock() override { _lock->DowngradeWriteLock(); }
   bool IsReadLocked() override { return _lock->IsReadLocked(); }
   bool IsWriteLocked() override { return _lock->IsWriteLocked(); }
   bool IsUnlocked() override { return _lock->IsUnlocked(); }

private:
   Ref<RWLock> _lock;
};

class [[nodiscard]] ReadGuard {
public:
   explicit ReadGuard(RWLockableObject& lock) : _lock(lock) { _lock.ReadLock(); }
   ReadGuard(ReadGuard const&) = delete;
   ReadGuard& operator=(ReadGuard const&) = delete;
   ~ReadGuard() { _lock.Unlock(); }

private:
   RWLockableObject& _lock;
};

class [[nodiscard]] WriteGuard {
public:
   explicit WriteGuard(RWLockableObject& lock) : _lock(lock) { _lock.WriteLock(); }
   WriteGuard(WriteGuard const&) = delete;
   WriteGuard& operator=(WriteGuard const&) = delete;
   ~WriteGuard() { _lock.Unlock(); }

private:
   RWLockableObject& _lock;
};

}
