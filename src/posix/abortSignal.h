#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>

namespace Tavrik::System {

// From now on SIGABRT ends the process, whatever the host program has made of it. By bare system
// calls: what stands in for signal(), as a sanitizer does, may take a lock, and in the child of a
// fork that can be held by a thread that is no longer there.
inline void MakeAbortFatal() {
   struct sigaction const byDefault = {};  // all zero, in the kernel's shorter layout too
   uint64_t const abort = uint64_t{1} << (SIGABRT - 1);
   syscall(SYS_rt_sigaction, SIGABRT, &byDefault, nullptr, sizeof(abort));
   syscall(SYS_rt_sigprocmask, SIG_UNBLOCK, &abort, nullptr, sizeof(abort));
}

}
