#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace Tavrik::System {

// For what all workers pass, each for a fraction of a microsecond. Who finds it locked tries again
// a few times: falling asleep and being woken takes many times as long.
class BriefLock {
public:
   void Lock() {
      for (int tries = 0; tries < kTries; tries++) {
         if (_mutex.try_lock()) return;
         for (int i = 0; i < 4; i++) __builtin_ia32_pause();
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
   // False when the time ran out.
   bool TimedWait(std::condition_variable& condition, int64_t microseconds) {
      std::unique_lock held(_mutex, std::adopt_lock);
      auto const status = condition.wait_for(held, std::chrono::microseconds(microseconds));
      held.release();
      return status == std::cv_status::no_timeout;
   }

private:
   static constexpr int kTries = 30;

   std::mutex _mutex;
};

}
