#include "posix/process/childProcess.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>

#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/id.h>

#include "posix/process/blockedSignals.h"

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
      Hostinfo_ResetProcessState(nullptr, 0);
      if ((program.keepsRealUser || BecomeEffectiveUser()) &&
          (!program.directory || chdir(program.directory) == 0)) {
         auto const run = program.searched ? execvpe : execve;
         run(program.path, program.arguments, program.environment);
      }
   }
   _exit(127);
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
