/*
 * Runs the life of the pool: starts the poll thread and the first worker, binds threads to the
 * pool and takes it all down again. A counted thread-local entry tells which pool the calling
 * thread belongs to. Shutdown sets a flag under _workLock, wakes the sleepers and stops the
 * poller; WaitShutdown then waits until the counts of threads have dropped to zero. The pool's own
 * threads join one another in a chain, which leaves one for the waiter.
 */
#include "posix/pool/threadPool.h"

#include <sched.h>

#include <algorithm>
#include <cerrno>
#include <initializer_list>
#include <thread>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/resourceChecker.h>

#include "main/logger/defaultLogger.h"
#include "posix/descriptor.h"
#include "posix/process/ReaperMgr.h"
#include "posix/socket/tcpLog.h"
#include "posix/thread/threadPosix.h"
#include "posix/user/impersonatorPosix.h"
#include "system/factoryParts.h"
#include "system/perThread.h"
#include "system/stream/spareErrors.h"
#include "system/stream/tryAgainSoon.h"
#include "system/time/deadline.h"

namespace Tavrik::System {

// Binds a thread to its pool.
class ThreadPoolPosix::TlsInfo : public ObjectImpl {
public:
   explicit TlsInfo(ThreadPoolPosix* pool) : _pool(pool) {}
   ~TlsInfo() override {
      // The cached pointer must not outlast the info, which goes when the slot lets it go.
      if (sCurrent == this) sCurrent = nullptr;
   }

   // The calling thread's, or null.
   static TlsInfo* Find() { return sCurrent; }
   static void Set(TlsInfo* info) {
      static PerThread<TlsInfo> const slot;
      // The slot holds the reference, while sCurrent merely points. Setting null gives up the
      // thread's hold on the pool.
      slot.Set(info);
      sCurrent = info;
   }

   Ref<ThreadPoolPosix> const _pool;
   int _enlistCount = 1;

private:
   static inline constinit thread_local TlsInfo* sCurrent = nullptr;  // spares the search for it
};

static Ref<Service::Logger> MakeLogger() {
   Ref<Service::Logger> root = Service::HoldDefaultLogger();
   if (!root) throw NotInitializedException();
   Ref<Service::Logger> logger;
   root->CreateLogger("ThreadPool", logger);
   return logger;
}

// Those that the process may not use don't count.
static int CountProcessors() {
   cpu_set_t allowed;
   // This fails where the kernel's mask is larger than cpu_set_t. The fallback may report 0 for
   // "unknown", hence the lower bound of 1.
   if (sched_getaffinity(0, sizeof(allowed), &allowed) == 0) return CPU_COUNT(&allowed);
   return std::max<int>(std::thread::hardware_concurrency(), 1);
}

// The later initialisers read _settings and _lanes, so those must stay declared ahead of them.
// With 16 processors and a realMax of 12 for Io, there are 8 lanes, _pace gets 16 and _lanePolicy
// gets 8 and 12.
ThreadPoolPosix::ThreadPoolPosix(Service::Config::View* config)
   : _logger(MakeLogger()),
     _settings(*config, _logger.Get()),
     _lanes(std::min(CountProcessors(), kMaxLanes)),
     _poller(MakeRef<PollContainer>(_lanes.size())),
     _pace(CountProcessors()),
     _lanePolicy(_lanes.size(), std::min(CountProcessors(), _settings[ThreadLabel::Io].realMax)) {}

ThreadPoolPosix::~ThreadPoolPosix() {
   if (_lastToLeave) pthread_detach(*_lastToLeave);  // nobody has waited long enough
}

void ThreadPoolPosix::Start() {
   // A new thread inherits its creator's signal mask, so this has to precede the first start.
   ReaperMgr::BlockSigChild();
   IgnoreBrokenPipes();
   ImpersonatorPosix::PrepareEnvironment();
   HandleWriter::_stressPartialWrites = _settings.stressPartialWrites;
   if (_settings.maxFdsPerThread > 0) {
      Ref<ResourceChecker> checker;
      CreateHandleChecker(checker);
      checker->Configure(0, 0, 0, _settings.maxFdsPerThread);
   }

   // Called here so that the first call does not fall to InvokeWork while it handles a failed
   // allocation.
   SpareErrors::Get();
   _tcpLogger = InitTCPLog();
   // Declared outside the guarded block: when a start throws, the guard has let go of _workLock
   // before this runs, and BeginShutdown can take it.
   Finally giveUp([this] {
      BeginShutdown();
      WaitShutdown(-1);
   });
   {
      Guard guard(_workLock);
      StartOwnThread(&ThreadPoolPosix::RunPollThread);
      StartupWorkerThread();
   }
   giveUp.Dismiss();
   TAVRIK_LOG(_logger, trivia, "Thread pool launched");
}

void FactoryParts::MakeThreadPool(Service::Config::View* view, Ref<ThreadPool>& out) {
   Ref<ThreadPoolPosix> pool(new ThreadPoolPosix(view));
   pool->Start();
   out = pool;
}

void ThreadPoolPosix::StartThread(Functor<void> const& function) {
   ThreadPosix::CreateJoinableThread(function, _settings.threadStackSizeKb);
}

void ThreadPoolPosix::StartOwnThread(void (ThreadPoolPosix::*body)()) {
   // Counted before the thread exists, so that WaitShutdown can't find zero while the lock is
   // released for the start. If StartThread throws, unguard is destroyed before undo, so the count
   // is taken back with the lock held again.
   _ownThreads++;
   Finally undo([this] { OwnThreadLeft(); });
   Unguard unguard(_workLock);
   StartThread([self = Ref<ThreadPoolPosix>(this), body] { self->RunOwnThread(body); });
   undo.Dismiss();
}

// Each thread joins the one that left before it, and WaitShutdown joins the last: then all are
// gone.
void ThreadPoolPosix::RunOwnThread(void (ThreadPoolPosix::*body)()) {
   (this->*body)();
   std::optional<pthread_t> previous;
   {
      Guard guard(_workLock);
      // If the poll thread leaves first, it finds no predecessor and puts its id here. A worker
      // that leaves next takes that id, puts its own and joins the poll thread, after releasing
      // the lock. WaitShutdown is left with the worker.
      previous = std::exchange(_lastToLeave, pthread_self());
      OwnThreadLeft();
   }
   if (previous) pthread_join(*previous, nullptr);
}

void ThreadPoolPosix::OwnThreadLeft() {
   if (--_ownThreads > 0) return;
   ReleaseTCPLog(_tcpLogger.Get());
   _shutdownCondition.notify_all();
}

// Enlistments nest: two calls bring the count to 2, and the thread stays bound until the second
// DelistThisThread. A thread can't be enlisted with two pools at once.
void ThreadPoolPosix::EnlistThisThread() {
   if (TlsInfo* info = TlsInfo::Find()) {
      TAVRIK_ASSERT_TEXT(this == info->_pool, "this == tlsInfo->_pool");
      info->_enlistCount++;
   } else {
      TlsInfo::Set(new TlsInfo(this));
   }
}

void ThreadPoolPosix::DelistThisThread() {
   TlsInfo* info = TlsInfo::Find();
   TAVRIK_ASSERT_TEXT(info, "tlsInfo != __null");
   TAVRIK_ASSERT_TEXT(this == info->_pool, "this == tlsInfo->_pool");
   if (--info->_enlistCount == 0) TlsInfo::Set(nullptr);
}

ThreadPoolPosix* ThreadPoolPosix::GetThreadPoolPosix() {
   TlsInfo* info = TlsInfo::Find();
   if (!info) throw WrongThreadException();
   return info->_pool.Get();
}

bool ThreadPoolPosix::IsThisThreadEnlisted() {
   return TlsInfo::Find() != nullptr;
}

ThreadPool* GetThreadPool() {
   return ThreadPoolPosix::GetThreadPoolPosix();
}

bool IsEnlisted() {
   return ThreadPoolPosix::IsThisThreadEnlisted();
}

// Such a thread is not in the counts that WaitShutdown looks at. Its reference keeps the pool
// alive, though, for as long as it runs.
void ThreadPoolPosix::CreateDedicatedThread(Functor<void> const& function, Ref<Thread>& thread) {
   auto run = [pool = Ref<ThreadPoolPosix>(this), function = Functor<void>(function)]() mutable {
      Enlistment const enlistment = InsistOn([&] { return Enlistment(pool.Get()); });
      // Locals go in reverse order, so the functor is destroyed before the enlistment ends. Left
      // in the closure, it would go after that.
      Functor<void> const held = std::exchange(function, {});  // goes while the pool can be found
      held.Invoke();
   };
   ThreadPosix::CreateThread(run, _settings.threadStackSizeKb, thread);
}

void ThreadPoolPosix::RequestShutdown() {
   ReaperMgr::ShutdownSigHandler();
   BeginShutdown();
}

void ThreadPoolPosix::BeginShutdown() {
   {
      Guard guard(_workLock);
      // A repeated request must not move the start, from which ShutdownPatience may count. The
      // time is stored before the flag, so whoever reads the flag without the lock finds the time
      // set.
      if (!_shuttingDown) _shutdownStart = GetMonotonicTime();
      _shuttingDown = true;
      CloseLanes();
      for (WorkerThread* worker : _sleepers) worker->wakeup->notify_one();
   }
   _poller->Stop();
}

// The destructors of what a thread keeps in its slots can take long. The platform's limit is a time
// of day, which may be set: it is trusted for a moment at a time.
static bool Join(pthread_t thread, int64_t deadline) {
   constexpr int64_t kMoment = 100'000;
   for (;;) {
      // With 250 ms left, the waits are 100, 100 and 50 ms, then one of 0. A deadline that has
      // passed still gets that last try.
      int64_t const left = std::clamp<int64_t>(deadline - GetMonotonicTime(), 0, kMoment);
      timespec limit;
      clock_gettime(CLOCK_REALTIME, &limit);
      limit.tv_nsec += left * 1000;
      // The sum stays below two seconds' worth of nanoseconds: 950'000'000 plus 100 ms carries one
      // second and leaves 50'000'000.
      limit.tv_sec += limit.tv_nsec / 1'000'000'000;
      limit.tv_nsec %= 1'000'000'000;
      if (pthread_timedjoin_np(thread, nullptr, &limit) != ETIMEDOUT) return true;
      if (left == 0) return false;
   }
}

bool ThreadPoolPosix::WaitShutdown(int64_t microseconds) {
   constexpr int64_t kLongestWait = 3600'000'000;
   int64_t const deadline = DeadlineAfter(microseconds);
   std::optional<pthread_t> last;
   {
      Guard guard(_workLock);
      while (_numThreadsRunning > 0 || _ownThreads > 0) {
         int64_t const left = deadline - GetMonotonicTime();
         if (left <= 0) return false;
         // A wait is cut to one hour; the loop then checks the counts and the deadline anew, so a
         // longer limit just takes more rounds.
         _workLock.TimedWait(_shutdownCondition, std::min(left, kLongestWait));
      }
      // Taken out under the lock, since a thread must not be joined twice.
      last.swap(_lastToLeave);
   }
   if (!last || Join(*last, deadline)) return true;
   Guard guard(_workLock);
   // Put back after a timeout, so that a later call can join the thread or the destructor can
   // detach it.
   _lastToLeave = last;
   return false;
}

void ThreadPoolPosix::GetStats(PerfCounter::LwStatsBuilder& builder) {
   int running, working;
   {
      Guard guard(_workLock);
      running = _numThreadsRunning;
      working = _totalWorking;
   }
   builder.Push("ThreadPool/Tavrik");
   builder.Insert("RunningThreads", running);
   builder.Insert("WorkerThreads", working);
   builder.Pop();
}

void ThreadPoolPosix::PrintStatisticsReport() {
   Statistics statistics;
   {
      Guard guard(_workLock);
      statistics = _statistics;
   }
   // Kept apart to avoid dividing by zero when nothing was pushed. The average is rounded down: 10
   // items in 4 pushes give 2.
   int64_t const pushes = statistics.workPushes;
   TAVRIK_LOG(_logger, info, "Statistical report: ");
   for (auto const& [format, value] : std::initializer_list<std::pair<char const*, int64_t>>{
           {"Number of wakeups         : %1", statistics.wakeups},
           {"Number of false wakeups   : %1", statistics.falseWakeups},
           {"Number of thread kills    : %1", statistics.threadKills},
           {"Number of thread launches : %1", statistics.threadLaunches},
           {"Max threads active        : %1", statistics.maxThreadsActive},
           {"Max items in work queue   : %1", statistics.maxItemsInWorkQueue},
           {"Number of work items      : %1", statistics.workItems},
           {"Average work push size    : %1", pushes > 0 ? statistics.workItems / pushes : 0},
           {"Number of work refusals   : %1", statistics.workRefusals},
           {"Timed out threads         : %1", statistics.timedOutThreads},
           {"Max working threads       : %1", statistics.maxWorkingThreads}})
      TAVRIK_LOG(_logger, info, format, value);
}

}
