#include "posix/ReaperMgr.h"

#include <csignal>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

void ReaperMgr::BlockSigChild() {
   sigset_t signals;
   sigemptyset(&signals);
   sigaddset(&signals, SIGCHLD);
   if (int error = pthread_sigmask(SIG_BLOCK, &signals, nullptr)) throw SystemException(error);
}

void ReaperMgr::ShutdownSigHandler() {
   // Nothing collects children yet, so there is nothing to stop.
}

}
