#pragma once

#include <atomic>
#include <utility>

namespace Tavrik::System {

// Work that needs the pool's I/O and timers to come to its end, such as an answer under way. An
// application that is told to stop keeps its pool running for it, for a while.
class OutstandingWork {
public:
   OutstandingWork() = default;
   // Somebody else goes on with it.
   OutstandingWork(OutstandingWork&& other) noexcept
      : _count(std::exchange(other._count, nullptr)) {}
   OutstandingWork(OutstandingWork const&) = delete;
   OutstandingWork& operator=(OutstandingWork const&) = delete;
   ~OutstandingWork() { End(); }

   // False when it is too late to begin.
   [[nodiscard]] bool Begin();
   void End() {
      if (_count) --*std::exchange(_count, nullptr);
   }

   // For good, in the whole process.
   static void RefuseMore();
   static bool IsRefused();
   static int GetCount();

private:
   std::atomic<int>* _count = nullptr;  // that it is counted in
};

}
