#pragma once

#include <pthread.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

#include "posix/pool/pollContainer.h"
#include "posix/pool/threadPoolHelper.h"
#include "posix/pool/threadPoolSettings.h"
#include "posix/pool/workQueue.h"

namespace Tavrik::System {

// One poll thread does the I/O of all registrations and hands what has finished to the queue;
// worker threads, more of them while all are busy, run the queue's items.
//
// Registrations are for one time each: whoever wants more registers again. `handle` is set before
// the completion can run. Buffers stay the caller's and must remain valid until then.
class ThreadPoolPosix : public ObjectImpl, public virtual ThreadPool {
public:
   // Reads and checks the settings; starts nothing.
   explicit ThreadPoolPosix(Service::Config::View* config);
   ~ThreadPoolPosix() override;
   // Starts the threads. When it throws, none is left. A process runs one pool at a time.
   void Start();

   // The calling thread's pool, borrowed. Throws WrongThreadException when it is not enlisted.
   static ThreadPoolPosix* GetThreadPoolPosix();
   static bool IsThisThreadEnlisted();
   // The limits of the group whose item the calling thread runs; null when it runs none.
   static ThreadPoolSettings::LabelInfo const* GetGroupOfThisThread();

   // One read, or one write that may be partial, when the descriptor is ready. The completion gets
   // the number of bytes, the buffer, the length and the error.
   void RegisterReadHandle(int fd, NormalIo::Completion done, char* buffer, int length,
                           Ref<ScheduledItem>& handle);
   void RegisterWriteHandle(int fd, NormalIo::Completion done, char const* buffer, int length,
                            Ref<ScheduledItem>& handle);
   // Tell when accept() has a connection, and how a non-blocking connect() has ended.
   void RegisterAcceptHandle(int fd, SocketWatcher::Completion const& done,
                             Ref<ScheduledItem>& handle);
   void RegisterConnectHandle(int fd, SocketWatcher::Completion const& done,
                              Ref<ScheduledItem>& handle);

   // A timer that needs no room in the groups of I/O and tasks, only a worker. It must not block.
   void ScheduleTick(Functor<void> const& function, int64_t delayMicroseconds,
                     Ref<ScheduledItem>& handle);

   void ScheduleWorkItem(Functor<void> const& function) override;
   void ScheduleIOCompletion(Exception* error, int value,
                             Functor<void, Exception*, int> const& function) override;
   void ScheduleTimer(Functor<void> const& function, int64_t delayMicroseconds,
                      Ref<ScheduledItem>& handle) override;
   void SchedulePollable(Functor<void> const& function, int fd,
                         Ref<ScheduledItem>& handle) override;
   void EnlistThisThread() override;
   void DelistThisThread() override;
   bool ThreadRun() override;
   void RequestShutdown() override;
   bool IsShuttingDown() override { return _shuttingDown; }
   bool WaitShutdown(int64_t microseconds) override;
   void CreateDedicatedThread(Functor<void> const& function, Ref<Thread>& thread) override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

   // ThreadRun returns false from now on, while the pool's own threads go on working.
   void DismissLentThreads();

   void PrintStatisticsReport();

protected:
   // Starts a thread of the pool's own: a worker or the poll thread.
   virtual void StartThread(Functor<void> const& function);

private:
   class TlsInfo;
   class TimerItem;
   class IoCancel;

   // A thread's work for the pool: GetThreadPool works there meanwhile.
   class [[nodiscard]] Enlistment {
   public:
      explicit Enlistment(ThreadPoolPosix* pool) : _pool(pool) { _pool->EnlistThisThread(); }
      Enlistment(Enlistment const&) = delete;
      Enlistment& operator=(Enlistment const&) = delete;
      ~Enlistment() { _pool->DelistThisThread(); }

   private:
      ThreadPoolPosix* const _pool;
   };

   // Where one worker waits.
   struct IdleWorker {
      Ref<Condition> wakeup;
      bool claimed = false;
      bool isLent = false;
   };

   struct Statistics {
      int64_t falseWakeups = 0;
      int64_t wakeups = 0;
      int64_t threadKills = 0;
      int64_t threadLaunches = 0;
      int maxThreadsActive = 0;
      int maxItemsInWorkQueue = 0;
      int64_t workRefusals = 0;
      int timedOutThreads = 0;
      int maxWorkingThreads = 0;
   };

   void BeginShutdown();
   void RunOwnThread(void (ThreadPoolPosix::*body)());

   void AddIoWorker(Ref<IoWorker> const& worker, Ref<ScheduledItem>& handle);
   void AddTimer(ThreadLabel label, Functor<void> const& function, int64_t delayMicroseconds,
                 Ref<ScheduledItem>& handle);
   bool DoCancel(int fd, int events, int64_t number);
   void RunPollThread();
   void SweepUp();

   void Append(Ref<Worker> item);
   void Append(std::span<Ref<Worker>> items);
   void RunWorkerThread();
   void RunItems(IdleWorker self);
   Ref<Worker> NextItem(IdleWorker& self, std::optional<ThreadLabel> finished);
   void RunItem(Worker& item);

   // With _workLock held.
   Ref<Worker> TakeItem(bool& startAnother);
   bool CheckIfItemCanBeProcessed(ThreadLabel label, bool& startAnother);
   Ref<Condition> ClaimIdleWorker();
   bool WaitIdle(IdleWorker& self);
   bool MayLeave() const;
   void WorkerLeft();
   void OwnThreadLeft();
   // The same, but they let it go for a while.
   void StartOwnThread(void (ThreadPoolPosix::*body)());
   Ref<Worker> WaitForItem(IdleWorker& self);
   bool LookOutForItems();
   void StartupWorkerThread();
   bool TryStartupWorkerThread();

   Ref<Service::Logger> _logger;
   ThreadPoolSettings const _settings;
   Ref<Service::Logger> _tcpLogger;  // is sTCPLog while the pool has threads of its own
   Ref<PollContainer> _poller;

   std::atomic<int64_t> _workItems = 0;   // from the poll thread,
   std::atomic<int64_t> _workPushes = 0;  // in so many passes

   // Guards all that follows. The two atomic flags may be read without it.
   Ref<Mutex> _workLock;
   std::atomic<bool> _shuttingDown = false;
   std::atomic<bool> _lentDismissed = false;
   WorkQueue _workQueue;
   bool _queueClosed = false;
   int _numCancelling = 0;  // threads that may still add an item

   // Threads in the worker loop, and what they run.
   int _numThreadsRunning = 0;
   int _totalWorking = 0;
   std::array<int, kThreadLabelCount> _currentThreads = {};
   int64_t _startFailedAt = 0;

   // Who fell idle last is woken first.
   std::vector<IdleWorker*> _idleWorkers;
   size_t _claimedWorkers = 0;               // on their way
   std::atomic<bool> _itemsArrived = false;  // since somebody began to look out for them

   // The threads that the pool has started itself: workers and the poll thread. The last one that
   // has left still has to be joined.
   int _ownThreads = 0;
   std::optional<pthread_t> _lastToLeave;
   Ref<Condition> _shutdownCondition;  // signalled when one of the two thread counts becomes 0

   Statistics _statistics;
};

}
