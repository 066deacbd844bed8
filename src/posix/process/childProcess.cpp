#include "posix/process/childProcess.h"

#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include <tavrik/lib/id.h>

#include "posix/process/blockedSignals.h"
#include "posix/process/closeDescriptors.h"

namespace Tavrik::System {

namespace {

bool UseDescriptors(std::array<int, 3> const& descriptors) {
   for (int i = 0; i < 3; ++i) {
      if (descriptors[i] == Descriptor::kNone) continue;
      while (dup2(descriptors[i], i) == -1)
         if (errno != EINTR && errno != EBUSY) return false;
   }
   return true;
}

// A shell would go back to the real user, which is root while a thread acts for somebody else.
bool BecomeEffectiveUser() {
   uid_t const user = geteuid();
   gid_t const group = getegid();
   if (user == getuid() && group == getgid()) return true;
   return Id_SetRESGid(group, group, group) == 0 && Id_SetRESUid(user, user, user) == 0;
}

// Other threads may have held any lock at the fork: nothing here takes one or allocates.
[[noreturn]] void RunProgram(ChildProgram const& program) {
   if (program.ownGroup) setpgid(0, 0);
   if (program.detached) {
      if (pid_t const grandchild = _Fork()) _exit(grandchild == -1 ? 1 : 0);
   }
   if (UseDescriptors(program.descriptors)) {
      ResetChild(nullptr, 0);
      if ((program.keepsRealUser || BecomeEffectiveUser()) &&
          (!program.directory || chdir(program.directory) == 0)) {
         auto const run = program.searched ? execvpe : execve;
         run(program.path, program.arguments, program.environment);
      }
   }
   _exit(127);
}

}

void ResetChild(int const* keptDescriptors, int count) {
   struct sigaction defaults = {};
   defaults.sa_handler = SIG_DFL;
   defaults.sa_flags = SA_RESTART;
   sigfillset(&defaults.sa_mask);
   for (int signal = 1; signal <= 64; ++signal) sigaction(signal, &defaults, nullptr);
   // The program would inherit what this thread blocks, and could not be ended.
   sigset_t none;
   sigemptyset(&none);
   sigprocmask(SIG_SETMASK, &none, nullptr);

   CloseDescriptorsExcept(keptDescriptors, count);

   rlimit addressSpace;
   if (getrlimit(RLIMIT_AS, &addressSpace) == 0) {
      addressSpace.rlim_cur = addressSpace.rlim_max;
      setrlimit(RLIMIT_AS, &addressSpace);
   }
}

pid_t StartChild(ChildProgram const& program) {
   BlockedSignals blocked;  // no handler of this process's may run in the child
   pid_t const child = fork();
   if (child == 0) RunProgram(program);
   // Here too: a signal to the group must find it, whoever runs first.
   if (child > 0 && program.ownGroup) setpgid(child, child);
   return child;
}

}
