#include "posix/process/ReaperMgr.h"

#include <semaphore.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <deque>
#include <iostream>
#include <map>
#include <optional>
#include <sstream>

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "posix/process/sysCommandPosix.h"

namespace Tavrik::System {

namespace {

// Of a child that code outside the library has collected, with wait() for instance: no success.
constexpr int kUnknownStatus = SIGKILL;

// Nobody ever asks for some, those of popen() for instance.
constexpr size_t kMostOrphans = 4096;

struct ChildTable : WaitableObjectImpl {
   std::map<pid_t, SysCommandPosix*> commands;  // whose child is running
   // Final statuses that nobody has taken, the oldest first.
   std::deque<std::pair<pid_t, int>> orphans;

   bool Has(SysCommandPosix const* command, pid_t child) const {
      auto const found = commands.find(child);
      return found != commands.end() && found->second == command;
   }

   std::optional<int> TakeOrphan(pid_t child) {
      auto const found = std::find_if(orphans.begin(), orphans.end(),
                                      [=](auto const& orphan) { return orphan.first == child; });
      if (found == orphans.end()) return {};
      int const status = found->second;
      orphans.erase(found);
      return status;
   }
};

ChildTable& Table() {
   static auto& table = *new ChildTable;
   return table;
}

// The signal handler uses these.
sem_t childEnded;
constinit struct {
   std::atomic<uint16_t> orphans, semwaits, waits, reaps, forks;
   std::atomic<uint8_t> semposts, sempostFailed, reapFailed;
} counters;

constinit std::atomic<pid_t> startedIn = 0;  // the process
constinit std::atomic<bool> stopped = false;

void GotSIGCHLD(int) {
   int const error = errno;
   ++(sem_post(&childEnded) == 0 ? counters.semposts : counters.sempostFailed);
   errno = error;
}

void SetSigHandler(void (*handler)(int)) {
   struct sigaction action = {};
   action.sa_handler = handler;
   action.sa_flags = SA_RESTART;
   sigfillset(&action.sa_mask);
   sigdelset(&action.sa_mask, SIGABRT);
   if (sigaction(SIGCHLD, &action, nullptr) != 0) throw SystemException(SystemErrorCode());
}

void ChangeSigChild(int how) {
   sigset_t signals;
   sigemptyset(&signals);
   sigaddset(&signals, SIGCHLD);
   if (int error = pthread_sigmask(how, &signals, nullptr)) throw SystemException(error);
}

// Also when the child has ended, as long as nobody has collected its status.
bool IsOurChild(pid_t child) {
   siginfo_t info;
   return waitid(P_PID, child, &info, WEXITED | WNOHANG | WNOWAIT) == 0;
}

// Of these functions the caller holds the table's lock.

void Notify(pid_t child, int status) {
   auto const registered = Table().commands.extract(child);
   if (registered) return registered.mapped()->SetStatus(status);
   Table().TakeOrphan(child);
   auto& orphans = Table().orphans;
   if (orphans.size() == kMostOrphans) orphans.pop_front();
   orphans.emplace_back(child, status);
   ++counters.orphans;
}

void WatchRunningCommand(pid_t child) {
   siginfo_t info = {};
   if (waitid(P_PID, child, &info, WSTOPPED | WNOHANG) != 0) {
      if (!IsOurChild(child)) Notify(child, kUnknownStatus);
   } else if (info.si_pid != 0) {
      // Nobody would ever continue it.
      killpg(child, SIGTERM);
      kill(child, SIGCONT);
   }
}

void WatchRunningCommands() {
   auto const& commands = Table().commands;
   for (auto next = commands.begin(); next != commands.end();) WatchRunningCommand(next++->first);
}

void UpdateCmdObject() {
   int status;
   pid_t child;
   while (++counters.waits, (child = wait4(-1, &status, WNOHANG, nullptr)) > 0) {
      ++counters.reaps;
      Notify(child, status);
   }
   if (child < 0 && errno != ECHILD) ++counters.reapFailed;
   WatchRunningCommands();
   Table().Broadcast();
}

// The reaper's thread. It looks before it waits: a child may have ended before there was a handler.
void ProcessSignals() {
   // Returns at once: the semaphore starts at 1. The thread sanitizer loses a signal that meets a
   // thread's first blocking call, so that call comes before there are signals.
   sem_wait(&childEnded);
   ChangeSigChild(SIG_UNBLOCK);
   while (true) {
      {
         Guard guard(Table());
         if (stopped) return;
         UpdateCmdObject();
      }
      ++counters.semwaits;
      sem_wait(&childEnded);  // what interrupts it is most likely our signal
   }
}

}

bool ReaperMgr::InitializeReaper() {
   Ref<Thread> thread;
   Guard guard(Table());
   if (startedIn == 0 && !stopped) {
      ThreadPool* const pool = GetThreadPool();
      sem_init(&childEnded, 0, 1);
      SetSigHandler(GotSIGCHLD);
      pool->CreateDedicatedThread(ProcessSignals, thread);
      startedIn = getpid();
   }
   return !stopped;
}

void ReaperMgr::ShutdownSigHandler() {
   {
      Guard guard(Table());
      if (stopped) return;
      if (Initialized()) UpdateCmdObject();  // who has ended by now is not lost
      stopped = true;
      Table().Broadcast();
   }
   if (!Initialized()) return;
   SetSigHandler(SIG_DFL);
   sem_post(&childEnded);
}

bool ReaperMgr::IsStopped() {
   return stopped;
}

bool ReaperMgr::Initialized() {
   return startedIn == getpid();
}

void ReaperMgr::BlockSigChild() {
   ChangeSigChild(SIG_BLOCK);
}

bool ReaperMgr::IsLinuxThreads() {
   char library[64] = "";
   confstr(_CS_GNU_LIBPTHREAD_VERSION, library, sizeof library);
   return !std::strstr(library, "NPTL");
}

void ReaperMgr::SetMapEntry(SysCommandPosix* command) {
   pid_t const child = command->GetPid();
   Guard guard(Table());
   // A status on file is this child's own, or that of an earlier process with the same id.
   auto const orphan = Table().TakeOrphan(child);
   if (!IsOurChild(child)) return command->SetStatus(orphan.value_or(kUnknownStatus));
   Table().commands[child] = command;
   WatchRunningCommand(child);  // the signal that it has stopped may have come before
}

void ReaperMgr::RemoveMapEntry(SysCommandPosix* command) {
   Guard guard(Table());
   if (Table().Has(command, command->GetPid())) Table().commands.erase(command->GetPid());
}

bool ReaperMgr::AwaitStatus(SysCommandPosix const* command, pid_t child, int64_t microseconds) {
   int64_t const start = GetMonotonicTime();
   Guard guard(Table());
   while (Table().Has(command, child)) {
      int64_t const left = microseconds - (GetMonotonicTime() - start);
      if (stopped || (microseconds >= 0 && left <= 0)) return false;
      if (microseconds < 0)
         Table().Wait();
      else
         Table().TimedWait(left);
   }
   return true;
}

int ReaperMgr::KillChild(SysCommandPosix const* command) {
   // Under the lock the id is still the child's.
   Guard guard(Table());
   if (!Table().Has(command, command->GetPid())) return ESRCH;
   return killpg(command->GetPid(), SIGTERM) == 0 ? 0 : errno;
}

pid_t ReaperMgr::WaitForChild(pid_t child, int* status, int options) {
   // Takes the status, whether it is collected already or not. 0: not yet.
   auto take = [&]() -> pid_t {
      Guard guard(Table());
      if (!stopped) {
         UpdateCmdObject();
         if (Table().commands.contains(child)) return 0;
      }
      pid_t const result = wait4(child, status, options | WNOHANG, nullptr);
      // If there is such a child, a status on file is that of an earlier one.
      auto const orphan = Table().TakeOrphan(child);
      if (result != -1 || !orphan) return result;
      if (status) *status = *orphan;
      return child;
   };
   while (true) {
      pid_t const result = take();
      if (result != 0 || (options & WNOHANG)) return result;
      siginfo_t info;
      int const interrupted = waitid(P_PID, child, &info, WEXITED | WNOWAIT | options);
      if (interrupted && errno == EINTR) return -1;
   }
}

void ReaperMgr::Forks() {
   ++counters.forks;
}

std::string ReaperMgr::GetLastError() {
   return stopped ? "ShutdownSigHandler request terminated reaper" : "ReaperMgr: no such error";
}

std::string ReaperMgr::Report() {
   std::ostringstream text;
   text << "CLASS: ReaperMgr {), _stopReaper(" << stopped << "), waits(" << counters.waits
        << "), reaps(" << counters.reaps << "), semposts(" << int(counters.semposts)
        << "), semwaits(" << counters.semwaits << "), sempostFailed(" << int(counters.sempostFailed)
        << "), forks(" << counters.forks << "), invalidSignals(0), reapFailed("
        << int(counters.reapFailed)
        << "), writeFailures(0), badValues(0), readFailures(0), orphans(" << counters.orphans
        << ") ";
   return text.str();
}

void DumpReapMap() {
   std::cerr << "Reaper Table (pids & pointers) count: " << Table().commands.size() << '\n';
   for (auto const& [child, command] : Table().commands)
      std::cerr << "pid:" << child << " obj:" << static_cast<void const*>(command) << '\n';
}

void DumpReaperState() {
   std::cerr << "TAVRIK ReaperMgr Status\nLastError: " << ReaperMgr::GetLastError() << '\n'
             << ReaperMgr::Report() << '\n';
   DumpReapMap();
}

}
