#include <sys/io.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <csignal>

#include <tavrik/lib/err.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"
#include "posix/process/childProcess.h"
#include "posix/process/closeDescriptors.h"

void Hostinfo_ResetProcessState(int const* keepDescriptors, int count) {
   struct sigaction defaults = {};
   defaults.sa_handler = SIG_DFL;
   defaults.sa_flags = SA_RESTART;
   sigfillset(&defaults.sa_mask);
   for (int signal = 1; signal <= 64; ++signal) sigaction(signal, &defaults, nullptr);
   // The program would inherit what this thread blocks, and could not be ended.
   sigset_t none;
   sigemptyset(&none);
   sigprocmask(SIG_SETMASK, &none, nullptr);

   Tavrik::System::CloseDescriptorsExcept(keepDescriptors, count);

   rlimit addressSpace;
   if (getrlimit(RLIMIT_AS, &addressSpace) == 0) {
      addressSpace.rlim_cur = addressSpace.rlim_max;
      setrlimit(RLIMIT_AS, &addressSpace);
   }
   // Only a host program can have raised it; containers refuse the call.
   iopl(0);
}

int Hostinfo_Execute(char const* path, char* const* arguments, Bool wait) {
   if (!path) return 1;
   pid_t const child = Tavrik::System::StartChild(
      {.path = path, .arguments = arguments, .environment = environ, .searched = true});
   if (child == -1) return -1;
   if (!wait) return 0;
   int status;
   while (waitpid(child, &status, 0) == -1) {
      if (errno == ECHILD) return 0;
      if (errno != EINTR) return -1;
   }
   return status;
}

char* Hostinfo_GetModulePath() {
   char path[PATH_MAX];
   Tavrik::Lib::RootRights const rights;
   ssize_t const length = readlink("/proc/self/exe", path, sizeof path - 1);
   if (length != -1) return Tavrik::Lib::NewText({path, size_t(length)});
   Warning("HOSTINFO: %s: readlink failed: %s\n", __func__, Err_ErrString());
   return nullptr;
}

// A process can't reach a hypervisor's port without a fault.
Bool Hostinfo_TouchBackDoor() {
   return false;
}
