#include "posix/pool/shutdownPatience.h"

#include <utility>

#include <tavrik/system/threadPool.h>

#include "system/time/deadline.h"

namespace Tavrik::System {

static constinit thread_local int64_t sPatience = kNoDeadline;

ShutdownPatience::ShutdownPatience(int64_t microseconds)
   : _outer(std::exchange(sPatience, microseconds)) {}

ShutdownPatience::~ShutdownPatience() {
   sPatience = _outer;
}

int64_t ShutdownPatience::GetLeft(int64_t start) {
   constexpr int64_t kLookAfter = 250'000;
   if (sPatience == kNoDeadline) return kNoDeadline;
   bool const isOver =
      IsEnlisted() && GetThreadPool()->IsShuttingDown() && GetMonotonicTime() - start >= sPatience;
   return isOver ? 0 : kLookAfter;
}

}
