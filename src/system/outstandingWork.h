#pragma once

#include <atomic>
#include <utility>

namespace Tavrik::System {

// Work that needs the pool's I/O and timers to come to its end, such as an answer under way. An
// application that is told to stop keeps its pool running for it, for a while.
class OutstandingWork {
public:
   OutstandingWork() = default;
   OutstandingWork(OutstandingWork const&) = delete;
   OutstandingWork& operator=(OutstandingWork const&) = delete;
   ~OutstandingWork() { End(); }

   // False when it is too late to begin.
   [[nodiscard]] bool Begin() {
      if (!std::exchange(_isCounted, true)) sCount++;
      if (sIsRefused) End();
      return _isCounted;
   }
   void End() {
      if (std::exchange(_isCounted, false)) sCount--;
   }

   // For good, in the whole process.
   static void RefuseMore() { sIsRefused = true; }
   static int GetCount() { return sCount; }

private:
   static std::atomic<int> sCount;
   static std::atomic<bool> sIsRefused;

   bool _isCounted = false;
};

}
