#include "posix/pool/shutdownPatience.h"

#include <utility>

#include "posix/pool/threadPool.h"

namespace Tavrik::System {

static constinit thread_local ShutdownPatience const* sLatest = nullptr;

ShutdownPatience::ShutdownPatience(int64_t microseconds, Start start)
   : _microseconds(microseconds), _start(start), _outer(std::exchange(sLatest, this)) {}

ShutdownPatience::~ShutdownPatience() {
   sLatest = _outer;
}

bool ShutdownPatience::Exists() {
   return sLatest;
}

int64_t ShutdownPatience::GetLeft(int64_t start) {
   constexpr int64_t kLookAfter = 250'000;
   if (!sLatest) return kNoDeadline;
   if (!IsEnlisted()) return kLookAfter;
   int64_t const shutdown = ThreadPoolPosix::GetThreadPoolPosix()->GetShutdownStart();
   if (shutdown == kNoDeadline) return kLookAfter;
   int64_t const spent = GetMonotonicTime() - (sLatest->_start == WithShutdown ? shutdown : start);
   return spent >= sLatest->_microseconds ? 0 : kLookAfter;
}

}
