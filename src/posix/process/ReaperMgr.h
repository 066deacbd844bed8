#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

namespace Tavrik::System {

class SysCommandPosix;

// Collects the exit status of every child of the process as soon as the child ends. One table,
// under one lock, has the commands whose child is running and the statuses that nobody has taken
// yet.
class ReaperMgr {
public:
   // Starts collecting, once in the life of a process; later calls tell whether it still goes on.
   // The first call has to come from a thread that is enlisted in a thread pool.
   static bool InitializeReaper();
   // Stops collecting, once and for all. Who waits for a command's child is told.
   static void ShutdownSigHandler();
   static bool IsStopped();
   // Whether the reaper was started in this very process: not in one that has forked it.
   static bool Initialized();
   // Threads that the calling thread starts from now on never see SIGCHLD.
   static void BlockSigChild();
   // Always false: the library needs native threads.
   static bool IsLinuxThreads();

   // Registers a command whose child, GetPid(), has been started. SetStatus may be called at once.
   static void SetMapEntry(SysCommandPosix* command);
   // No SetStatus will come any more; the child's status is kept for waitpid.
   static void RemoveMapEntry(SysCommandPosix* command);
   // Waits until the child's status has arrived, -1 without a limit. False when the time ran out.
   // Once the reaper has stopped, it only looks whether the child has ended.
   static bool AwaitStatus(SysCommandPosix const* command, pid_t child, int64_t microseconds);
   // Sends SIGTERM to the process group of the command's child. Returns 0 or the error number.
   static int KillChild(SysCommandPosix const* command);
   // The platform's waitpid() for one child that the reaper may collect first. A command's child is
   // the command's: whoever else waits for it ends with ECHILD.
   static pid_t WaitForChild(pid_t child, int* status, int options);

   // Counts a child that is about to be started.
   static void Forks();
   static std::string GetLastError();
   static std::string Report();
};

// For the debugger: they write to the standard error and take no lock.
void DumpReapMap();
void DumpReaperState();

}
