#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace Tavrik::System {

// For what all workers pass, each for a few microseconds at most. Who finds it locked tries again,
// for about as long as it would take to fall asleep and be woken.
class BriefLock {
public:
   void Lock() {
      for (int tries = 0; tries < kTries; tries++) {
         if (_mutex.try_lock()) return;
         Pause();
      }
      _mutex.lock();
   }
   void Unlock() { _mutex.unlock(); }

   // With the lock held. Both may end without a signal.
   void Wait(std::condition_variable& condition) {
      std::unique_lock held(_mutex, std::adopt_lock);
      condition.wait(held);
      held.release();
   }
   // For what mostly comes about as soon as a lock would be free.
   template <class F>
   void WaitUntil(std::condition_variable& condition, F const& isOver) {
      for (int tries = 0; tries < kTries && !isOver(); tries++) {
         Unlock();
         Pause();
         Lock();
      }
      while (!isOver()) Wait(condition);
   }
   // False when the time ran out.
   bool TimedWait(std::condition_variable& condition, int64_t microseconds) {
      std::unique_lock held(_mutex, std::adopt_lock);
      auto const status = condition.wait_for(held, std::chrono::microseconds(microseconds));
      held.release();
      return status == std::cv_status::no_timeout;
   }

private:
   static constexpr int kTries = 150;

   static void Pause() {
      for (int i = 0; i < 4; i++) __builtin_ia32_pause();
   }

   std::mutex _mutex;
};

}
