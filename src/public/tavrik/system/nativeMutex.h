#pragma once

#include <pthread.h>

#include <atomic>

#include <tavrik/api.h>

namespace Tavrik::System {

// The platform's own assertion, in every kind of build: it needs nothing of the library.
[[noreturn]] TAVRIK_API void PlatformAssertFailed(char const* expression, char const* file,
                                                  int line) noexcept;

// A mutex that knows its owner. It is embedded by value where a lock must not depend on the system
// factory. Not recursive: misuse ends the process.
class NativeMutex {
public:
   NativeMutex() = default;
   NativeMutex(NativeMutex const&) = delete;
   NativeMutex& operator=(NativeMutex const&) = delete;
   ~NativeMutex() {
      Check(0 == Owner(), "0 == _owner");
      Check(0 == pthread_mutex_destroy(&_mutex), "0 == error");
   }

   void Lock() {
      Check(!IsLocked(), "!IsLocked()");
      Check(0 == pthread_mutex_lock(&_mutex), "0 == error");
      Check(0 == Owner(), "0 == _owner");
      SetOwner(pthread_self());
   }

   void Unlock() {
      Check(IsLocked(), "IsLocked()");
      SetOwner(0);
      Check(0 == pthread_mutex_unlock(&_mutex), "0 == error");
   }

   // Whether the calling thread holds it.
   bool IsLocked() const { return Owner() == pthread_self(); }

private:
   friend class ConditionPosix;

   static void Check(bool holds, char const* text) {
      if (__builtin_expect(!holds, 0)) PlatformAssertFailed(text, __FILE__, __LINE__);
   }

   // Other threads only compare the owner with themselves, which never matches.
   pthread_t Owner() const { return _owner.load(std::memory_order_relaxed); }
   void SetOwner(pthread_t owner) { _owner.store(owner, std::memory_order_relaxed); }

   pthread_mutex_t _mutex = PTHREAD_MUTEX_INITIALIZER;
   std::atomic<pthread_t> _owner = 0;
};

}
