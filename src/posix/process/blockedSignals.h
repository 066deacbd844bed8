#pragma once

#include <csignal>

namespace Tavrik::System {

// While it lives, no signal handler runs on the calling thread.
class BlockedSignals {
public:
   BlockedSignals() {
      sigset_t all;
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, &_previous);
   }
   BlockedSignals(BlockedSignals const&) = delete;
   BlockedSignals& operator=(BlockedSignals const&) = delete;
   ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &_previous, nullptr); }

private:
   sigset_t _previous;
};

}
