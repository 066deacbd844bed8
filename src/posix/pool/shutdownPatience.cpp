/*
 * Keeps a chain of scoped patience objects for each thread and tells a waiting thread how long it
 * may go on. Constructor and destructor push and pop, so the objects must end in reverse order, on
 * their own thread.
 */
#include "posix/pool/shutdownPatience.h"

#include <algorithm>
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
   ThreadPoolPosix const& pool = *ThreadPoolPosix::GetThreadPoolPosix();
   int64_t const shutdown = pool.GetShutdownStart();
   if (shutdown == kNoDeadline) return kLookAfter;
   // WithShutdown example: shutdown at 10 s, patience 2 s and work deadline 15 s end at 15 s.
   int64_t const end = sLatest->_start == WithWait
                          ? start + sLatest->_microseconds
                          : std::max(shutdown + sLatest->_microseconds, pool.GetWorkDeadline());
   return GetMonotonicTime() >= end ? 0 : kLookAfter;
}

}
