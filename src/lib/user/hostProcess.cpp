#include <sys/io.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include <tavrik/lib/err.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"
#include "posix/process/childProcess.h"

void Hostinfo_ResetProcessState(int const* keepDescriptors, int count) {
   Tavrik::System::ResetChild(keepDescriptors, count);
   // Only a host program can have raised it; containers refuse the call, and the lists of system
   // calls that service managers allow may end whoever makes it: so no child of the library's does.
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
