// Replace the platform's functions for the whole process: the reaper may have collected the child
// that somebody waits for.

#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <mutex>

#include <tavrik/api.h>

#include "posix/process/ReaperMgr.h"
#include "posix/process/childProcess.h"

using namespace Tavrik::System;

namespace {

// While a command runs, an interrupt at the terminal is meant for the command.
class IgnoredInterrupts {
public:
   IgnoredInterrupts() {
      std::lock_guard guard(_lock);
      if (_users++ != 0) return;
      struct sigaction ignore = {};
      ignore.sa_handler = SIG_IGN;
      sigaction(SIGINT, &ignore, &_interrupt);
      sigaction(SIGQUIT, &ignore, &_quit);
   }
   ~IgnoredInterrupts() {
      std::lock_guard guard(_lock);
      if (--_users != 0) return;
      sigaction(SIGINT, &_interrupt, nullptr);
      sigaction(SIGQUIT, &_quit, nullptr);
   }

private:
   static constinit inline std::mutex _lock;
   static inline int _users = 0;
   static inline struct sigaction _interrupt, _quit;
};

}

// For any child, a process group or other options there is no answer while the reaper collects.
extern "C" TAVRIK_API pid_t waitpid(pid_t child, int* status, int options) {
   bool const particular = child > 0 && (options & ~(WNOHANG | WUNTRACED)) == 0;
   if (ReaperMgr::Initialized()) {
      if (particular) return ReaperMgr::WaitForChild(child, status, options);
      if (!ReaperMgr::IsStopped()) {
         errno = EPERM;
         return -1;
      }
   }
   return wait4(child, status, options, nullptr);
}

extern "C" TAVRIK_API int system(char const* command) {
   char shell[] = "/bin/sh", option[] = "-c";
   if (!command) return access(shell, F_OK) == 0;
   if (!*command) return 1;
   IgnoredInterrupts ignored;
   char* const arguments[] = {shell, option, const_cast<char*>(command), nullptr};
   pid_t const child = StartChild({.path = shell, .arguments = arguments, .environment = environ});
   if (child == -1) return -1;
   int status;
   while (waitpid(child, &status, 0) == -1)
      if (errno != EINTR) return -1;
   return status;
}
