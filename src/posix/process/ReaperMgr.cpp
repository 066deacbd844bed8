#include "posix/process/ReaperMgr.h"

#include <linux/futex.h>
#include <semaphore.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <iostream>
#include <list>
#include <mutex>
#include <optional>
#include <sstream>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "posix/process/blockedSignals.h"
#include "posix/process/sysCommandPosix.h"
#include "system/time/deadline.h"

namespace Tavrik::System {

namespace {

// Of a child that code outside the library has collected, with wait() for instance: no success.
constexpr int kUnknownStatus = SIGKILL;

// Nobody ever asks for some, those of popen() for instance.
constexpr size_t kMostOrphans = 4096;

// Signal handlers may call waitpid(), and so take the lock. Therefore no signal is delivered to who
// holds it, and nothing is allocated or freed meanwhile: the handler may have interrupted malloc.
struct ChildTable {
   using Commands = std::list<std::pair<pid_t, SysCommandPosix*>>;

   ChildTable() { orphans.reserve(kMostOrphans); }

   std::mutex lock;
   Commands commands;  // whose child is running
   Commands spent;     // entries that have left it, for somebody else to free
   // Final statuses that nobody has taken, the oldest first.
   std::vector<std::pair<pid_t, int>> orphans;
   std::atomic<uint32_t> changes = 0;

   // Null when the child is no command's.
   SysCommandPosix* Find(pid_t child) const {
      auto const found = std::ranges::find(commands, child, &Commands::value_type::first);
      return found == commands.end() ? nullptr : found->second;
   }

   SysCommandPosix* TakeCommand(pid_t child) {
      auto const found = std::ranges::find(commands, child, &Commands::value_type::first);
      if (found == commands.end()) return nullptr;
      spent.splice(spent.end(), commands, found);
      return found->second;
   }

   // Not a condition, whose waiters would have to keep their signals blocked.
   void Broadcast() {
      ++changes;
      syscall(SYS_futex, &changes, FUTEX_WAKE_PRIVATE, INT_MAX);
   }

   // Without the lock, for less than a second.
   void AwaitChange(uint32_t seen, int64_t microseconds) {
      long const limit[] = {0, long(microseconds * 1000)};  // the call's own timespec
      syscall(SYS_futex, &changes, FUTEX_WAIT_PRIVATE, seen, limit);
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

class TableGuard {
   BlockedSignals _blocked;
   std::lock_guard<std::mutex> _guard{Table().lock};
};

constinit std::mutex startAndStop;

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
   if (SysCommandPosix* command = Table().TakeCommand(child)) return command->SetStatus(status);
   Table().TakeOrphan(child);
   auto& orphans = Table().orphans;
   if (orphans.size() == kMostOrphans) orphans.erase(orphans.begin());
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

// For who asks when the reaper has stopped.
void CollectFor(SysCommandPosix const* command, pid_t child) {
   int status = kUnknownStatus;
   if (Table().Find(child) == command && wait4(child, &status, WNOHANG, nullptr) != 0)
      Notify(child, status);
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
         TableGuard const guard;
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
   std::lock_guard const guard(startAndStop);
   if (startedIn == 0 && !stopped) {
      ThreadPool* const pool = GetThreadPool();
      sem_init(&childEnded, 0, 1);
      SetSigHandler(GotSIGCHLD);
      Table();  // not to be made by a signal handler
      startedIn = getpid();
      Finally giveUp([] { startedIn = 0; });
      pool->CreateDedicatedThread(ProcessSignals, thread);
      giveUp.Dismiss();
   }
   return !stopped;
}

void ReaperMgr::ShutdownSigHandler() {
   std::lock_guard const alone(startAndStop);
   {
      TableGuard const guard;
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
   ChildTable::Commands entry = {{child, command}}, spent;
   TableGuard const guard;
   spent.swap(Table().spent);
   // A status on file is this child's own, or that of an earlier process with the same id.
   auto const orphan = Table().TakeOrphan(child);
   if (!IsOurChild(child)) return command->SetStatus(orphan.value_or(kUnknownStatus));
   Table().TakeCommand(child);
   Table().commands.splice(Table().commands.end(), entry);
   WatchRunningCommand(child);  // the signal that it has stopped may have come before
}

void ReaperMgr::RemoveMapEntry(SysCommandPosix* command) {
   TableGuard const guard;
   if (Table().Find(command->GetPid()) == command) Table().TakeCommand(command->GetPid());
}

// A SIGCHLD can get lost, to a handler of the host program's for instance: so the caller looks at
// the children itself, now and then and before it gives up.
bool ReaperMgr::AwaitStatus(SysCommandPosix const* command, pid_t child, int64_t microseconds) {
   constexpr int64_t kLookAfter = 500'000;
   int64_t const deadline = DeadlineAfter(microseconds);
   for (int64_t nextLook = std::min(deadline, DeadlineAfter(kLookAfter));;) {
      int64_t const now = GetMonotonicTime();
      uint32_t seen;
      {
         TableGuard const guard;
         if (now >= nextLook) {
            if (!stopped && Initialized()) UpdateCmdObject();
            nextLook = std::min(deadline, now + kLookAfter);
         }
         if (stopped && Initialized()) CollectFor(command, child);
         if (Table().Find(child) != command) return true;
         if (stopped || now >= deadline) return false;
         seen = Table().changes;
      }
      Table().AwaitChange(seen, nextLook - now);
   }
}

int ReaperMgr::KillChild(SysCommandPosix const* command) {
   // Under the lock the id is still the child's.
   TableGuard const guard;
   if (Table().Find(command->GetPid()) != command) return ESRCH;
   return killpg(command->GetPid(), SIGTERM) == 0 ? 0 : errno;
}

pid_t ReaperMgr::WaitForChild(pid_t child, int* status, int options) {
   // Takes the status, whether it is collected already or not. 0: not yet.
   auto take = [&]() -> pid_t {
      TableGuard const guard;
      if (!stopped) {
         UpdateCmdObject();
         if (Table().Find(child)) return 0;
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
