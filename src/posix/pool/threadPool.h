#pragma once

#include <pthread.h>

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include <tavrik/system/threadPool.h>

#include "posix/pool/ioTicket.h"
#include "posix/pool/lane.h"
#include "posix/pool/lanePolicy.h"
#include "posix/pool/pace.h"
#include "posix/pool/pollContainer.h"
#include "posix/pool/threadPoolHelper.h"
#include "posix/pool/threadPoolSettings.h"
#include "posix/pool/workQueue.h"
#include "posix/thread/briefLock.h"
#include "system/time/deadline.h"

namespace Tavrik::System {

// Worker threads, more of them while all are busy, run the queue's items. One that finds none does
// the I/O of the registrations that are ready and queues what has finished; the poll thread does so
// whenever no worker does. In a flood of quick requests, lanes take them past the queue.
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
   // The group whose item the calling thread runs; none when it runs no item.
   static std::optional<ThreadLabel> GetGroupOfThisThread();
   // How many items of a group may run at once.
   int GetLimit(ThreadLabel label) const { return _settings[label].realMax; }
   // Whether an item waits that could run if the calling worker were free.
   bool LacksThisWorker();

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

   // Any of these. The ticket is set afterwards: the completion has to take its owner's lock.
   void AddIoWorker(Ref<IoWorker> const& worker, IoTicket& ticket);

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

   // The monotonic time at which the shutdown began; kNoDeadline before it.
   int64_t GetShutdownStart() const { return _shutdownStart; }

   // Until when an application that stops waits for running work.
   void SetWorkDeadline(int64_t time) { _workDeadline = time; }
   int64_t GetWorkDeadline() const { return _workDeadline; }

   // ThreadRun returns false from now on, while the pool's own threads go on working.
   void DismissLentThreads();

   void PrintStatisticsReport();

protected:
   // Starts a thread of the pool's own: a worker or the poll thread.
   virtual void StartThread(Functor<void> const& function);

private:
   friend class IoTicket;
   class TlsInfo;
   class TimerItem;
   class IoCancel;

   static constexpr int kMaxLanes = 8;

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

   // Signalled without the lock, when its worker may have left already.
   using Wakeup = std::shared_ptr<std::condition_variable>;

   // What a thread in the worker loop keeps there.
   struct WorkerThread {
      WorkerThread(ThreadPoolPosix* pool, bool isLent);

      Enlistment const enlistment;
      bool const isLent;
      Wakeup wakeup = std::make_shared<std::condition_variable>();
      bool claimed = false;  // has been woken for an item
      RefVector<Worker> collected = {};
      // Of the last item.
      std::optional<ThreadLabel> label = {};
      int64_t period = 0;
      int64_t duration = 0;
   };

   // How a worker's last wait has ended.
   enum class Waited { NotYet, Woken, NoEvents, TimedOut };

   struct Statistics {
      int64_t falseWakeups = 0;
      int64_t wakeups = 0;
      int64_t threadKills = 0;
      int64_t threadLaunches = 0;
      int maxThreadsActive = 0;
      int maxItemsInWorkQueue = 0;
      int64_t workItems = 0;   // have been collected,
      int64_t workPushes = 0;  // in so many passes
      int64_t workRefusals = 0;
      int timedOutThreads = 0;
      int maxWorkingThreads = 0;
   };

   void BeginShutdown();
   void RunOwnThread(void (ThreadPoolPosix::*body)());

   void AddIoWorker(Ref<IoWorker> const& worker, Ref<ScheduledItem>& handle);
   void Register(Ref<IoWorker> const& worker, int64_t number, int followed);
   void AddTimer(ThreadLabel label, Functor<void> const& function, int64_t delayMicroseconds,
                 Ref<ScheduledItem>& handle);
   bool DoCancel(int fd, int events, int64_t number);
   void RunPollThread();
   bool Poll(RefVector<Worker>& collected, int milliseconds);
   void SweepUp();

   void Append(Ref<Worker> item);
   void RunWorkerThread();
   void RunItems(WorkerThread& self);
   Ref<Worker> NextItem(WorkerThread& self);
   void RunItem(Worker& item);
   void InvokeItem(Worker& item);

   bool IsDriving() const;
   bool KeepInLane(Ref<Worker>& item, Ref<Worker>& earlier) const;
   int ChooseLane(IoWorker const& worker, int followed) const;
   void EnterLane(Lane& lane);
   void DriveLane(WorkerThread& self);

   // With _workLock held.
   void QueueCollected(RefVector<Worker>& collected);
   Ref<Worker> TakeItem(WorkerThread& self, bool& startAnother);
   bool CheckIfItemCanBeProcessed(ThreadLabel label, bool& startAnother);
   bool NeedsAnotherWorker() const;
   Wakeup ClaimIdleWorker();
   void RecallCollectors();
   bool AreProcessorsBusy() const;
   bool MayCollect(WorkerThread const& self) const;
   bool MayLeave() const;
   void AddWorker();
   void WorkerLeft();
   void OwnThreadLeft();
   bool HasRoom(ThreadLabel label, int items) const;
   bool IsShortOfRoom() const;
   // What these leave in the queue, the poll thread finds a worker for.
   void SteerLanes(int64_t now);
   void JudgeLanes(int64_t missed, int64_t period);
   Lane::Tally TakeTally(Lane& lane);
   void OpenLanes();
   void CloseLanes();
   void CallDriver(Lane& lane);
   void ReplaceDriver(Lane& lane);
   void DismissDriver(Lane& lane);
   // The same, but they let it go for a while.
   void StartOwnThread(void (ThreadPoolPosix::*body)());
   Ref<Worker> WaitForItem(WorkerThread& self);
   Waited Collect(WorkerThread& self);
   Waited Sleep(WorkerThread& self);
   Wakeup FindWorker();
   void StartupWorkerThread();
   bool TryStartupWorkerThread();

   Ref<Service::Logger> _logger;
   ThreadPoolSettings const _settings;
   Ref<Service::Logger> _tcpLogger;  // is sTCPLog while the pool has threads of its own
   std::vector<Lane> _lanes;
   std::atomic<bool> _areLanesOpen = false;  // changed with _workLock held
   Ref<PollContainer> _poller;

   // Guards all that follows. What is atomic may be read without it. The lock of the container's
   // timers and those of the lanes may be taken under it.
   alignas(64) BriefLock _workLock;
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
   Pace _pace;
   LanePolicy _lanePolicy;
   int64_t _lastTick = 0;
   std::array<int64_t, kThreadLabelCount> _takenSinceTick = {};  // from the queue

   // The idle workers. Who fell asleep last is woken first.
   std::vector<WorkerThread*> _sleepers;
   int _claimedWorkers = 0;  // on their way
   int _collectors = 0;      // wait for events
   bool _isRecalling = false;
   std::condition_variable _recallDone;

   // The threads that the pool has started itself: workers and the poll thread. The last one that
   // has left still has to be joined.
   int _ownThreads = 0;
   std::optional<pthread_t> _lastToLeave;
   std::condition_variable _shutdownCondition;  // one of the two thread counts has become 0
   std::atomic<int64_t> _shutdownStart = kNoDeadline;
   std::atomic<int64_t> _workDeadline = 0;

   Statistics _statistics;
};

}
