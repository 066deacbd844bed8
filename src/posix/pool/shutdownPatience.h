#pragma once

#include <cstdint>

namespace Tavrik::System {

// While it lives, no peer can keep the calling thread waiting when its pool shuts down: a wait on a
// stream that has lasted for the patience then ends with "Operation was canceled". The latest one
// counts.
//
// Other threads wait on: for what the application may want to finish before it ends.
class ShutdownPatience {
public:
   // What the patience begins with. The latter lasts at least as long as a stopping application
   // waits for running work.
   enum Start { WithWait, WithShutdown };

   explicit ShutdownPatience(int64_t microseconds, Start start = WithWait);
   ShutdownPatience(ShutdownPatience const&) = delete;
   ShutdownPatience& operator=(ShutdownPatience const&) = delete;
   ~ShutdownPatience();

   // Whether the calling thread has one.
   static bool Exists();
   // For those who wait, and have done so since `start`: how long they may go on before they ask
   // again, or 0 when the patience is over.
   static int64_t GetLeft(int64_t start);

private:
   int64_t const _microseconds;
   Start const _start;
   ShutdownPatience const* const _outer;
};

}
