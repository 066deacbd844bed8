#pragma once

#include <csignal>

namespace Tavrik::System {

// From now on SIGABRT ends the process, whatever the host program has made of it.
inline void MakeAbortFatal() {
   std::signal(SIGABRT, SIG_DFL);
   sigset_t abort;
   sigemptyset(&abort);
   sigaddset(&abort, SIGABRT);
   pthread_sigmask(SIG_UNBLOCK, &abort, nullptr);
}

}
