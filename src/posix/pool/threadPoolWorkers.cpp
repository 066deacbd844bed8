#include <algorithm>
#include <exception>
#include <new>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/perfCounter/accumulatorMap.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "main/logger/unhandledException.h"
#include "posix/pool/threadPool.h"
#include "posix/user/impersonatorPosix.h"
#include "system/stream/tryAgainSoon.h"

// The worker threads. One without an item either collects, which is to wait for events and queue
// what they have finished, or sleeps until it is woken.
//
// The rule: while the queue has an item that may run, somebody is bound to look at it. So a worker
// waits only when it has found nothing, without having let go of _workLock since; and whoever adds
// an item, takes one or leaves calls ClaimIdleWorker before he lets go. That wakes somebody, unless
// one is on his way already. The exception to both is a brisk pace: then the item may be left to
// the workers that are about to come back. Should they not, the poll thread's next tick sees to it.
namespace Tavrik::System {

static constinit thread_local std::optional<ThreadLabel> sGroup;

std::optional<ThreadLabel> ThreadPoolPosix::GetGroupOfThisThread() {
   return sGroup;
}

bool ThreadPoolPosix::LacksThisWorker() {
   Guard guard(_workLock);
   return std::ranges::any_of(_workQueue.GetOrder(), [this](ThreadLabel label) {
      if (!_workQueue.Has(label)) return false;
      return HasRoom(label, 1) ? _totalWorking == _numThreadsRunning : label == sGroup;
   });
}

void ThreadPoolPosix::ScheduleWorkItem(Functor<void> const& function) {
   Append(new RegularWork(function));
}

void ThreadPoolPosix::ScheduleIOCompletion(Exception* error, int value,
                                           Functor<void, Exception*, int> const& function) {
   Append(new IOCompletion(std::unique_ptr<Exception>(error), value, function));
}

// An item that nobody is left to run goes after the lock.
void ThreadPoolPosix::Append(Ref<Worker> item) {
   Ref<Worker> earlier;
   if (KeepInLane(item, earlier)) return;
   Wakeup wakeup;
   {
      Guard guard(_workLock);
      if (_queueClosed) return;
      if (earlier) _workQueue.Push(std::move(earlier));
      _workQueue.Push(std::move(item));
      wakeup = FindWorker();
   }
   if (wakeup) wakeup->notify_one();
}

// A worker that takes an item while no other is idle sees to another one. All are busy only when
// there are enough, or when none could be started then.
ThreadPoolPosix::Wakeup ThreadPoolPosix::FindWorker() {
   if (_totalWorking == _numThreadsRunning && _workQueue.GetSize() > 0) TryStartupWorkerThread();
   return ClaimIdleWorker();
}

// Takes what memory the thread itself needs, so that its items come to run whatever happens. The
// first scope of a thread is the one that can fail.
ThreadPoolPosix::WorkerThread::WorkerThread(ThreadPoolPosix* pool, bool isLent)
   : enlistment(pool), isLent(isLent) {
   PerfCounter::PublishedAccumulatorMap::TlsScope const first;
}

bool ThreadPoolPosix::ThreadRun() {
   WorkerThread self(this, true);
   {
      Guard guard(_workLock);
      AddWorker();
   }
   RunItems(self);
   return !_shuttingDown && !_lentDismissed;
}

void ThreadPoolPosix::DismissLentThreads() {
   Guard guard(_workLock);
   _lentDismissed = true;
   CloseLanes();
   for (WorkerThread* worker : _sleepers) worker->wakeup->notify_one();
   RecallCollectors();
}

// Without memory to begin with, it waits for some: others may count on it.
void ThreadPoolPosix::RunWorkerThread() {
   std::optional<WorkerThread> self;
   while (!self) {
      try {
         self.emplace(this, false);
      } catch (std::bad_alloc const&) {
         GetThisThread()->Sleep(kShortPause);
         Guard guard(_workLock);
         if (_shuttingDown) return WorkerLeft();
      }
   }
   RunItems(*self);
}

void ThreadPoolPosix::RunItems(WorkerThread& self) {
   Finally leave([] { sGroup.reset(); });
   while (Ref<Worker> item = NextItem(self)) {
      int64_t const begin = GetMonotonicTime();
      RunItem(*item);
      self.duration = GetMonotonicTime() - begin;
      DriveLane(self);  // if that item has entered one
   }
}

// Books the end of the last item and waits for the next one. None: this worker has to leave.
Ref<Worker> ThreadPoolPosix::NextItem(WorkerThread& self) {
   Ref<Worker> item;
   Wakeup wakeup;
   {
      Guard guard(_workLock);
      if (self.label) {
         _currentThreads[int(*self.label)]--;
         _totalWorking--;
         _pace.End(self.period, self.duration);
      }
      item = WaitForItem(self);
      wakeup = ClaimIdleWorker();
   }
   if (wakeup) wakeup->notify_one();
   return item;
}

Ref<Worker> ThreadPoolPosix::WaitForItem(WorkerThread& self) {
   Waited waited = Waited::NotYet;
   while (!_shuttingDown && !(self.isLent && _lentDismissed)) {
      bool startAnother = false;
      Ref<Worker> item = AreProcessorsBusy() ? nullptr : TakeItem(self, startAnother);
      if (startAnother && TryStartupWorkerThread() && !item) continue;  // the lock was free
      if (item) return item;

      if (waited != Waited::NotYet || _workQueue.GetSize() > 0) _statistics.falseWakeups++;
      if (waited == Waited::TimedOut && MayLeave()) {
         _statistics.timedOutThreads++;
         break;
      }
      bool const isQuiet = waited == Waited::NoEvents || waited == Waited::TimedOut;
      waited = !isQuiet && MayCollect(self) ? Collect(self) : Sleep(self);
      _statistics.wakeups++;
   }
   _statistics.threadKills++;
   WorkerLeft();
   if (_totalWorking == _numThreadsRunning) TryStartupWorkerThread();  // for one that was lent
   return {};
}

// With quick workers. One more would only push another off his processor in the middle of an item.
bool ThreadPoolPosix::AreProcessorsBusy() const {
   return _pace.GetMoving() >= _pace.GetProcessors() && _pace.KeepsUp(_pace.GetMoving());
}

// One for each processor, less those that quick workers keep busy. After a task, one who is in no
// hurry sleeps: the next task can then wake him alone, while his processor still knows him.
bool ThreadPoolPosix::MayCollect(WorkerThread const& self) const {
   if (self.label != ThreadLabel::Io && !_pace.IsBrisk()) return false;
   int const moving = _pace.GetMoving();
   int const quick = _pace.KeepsUp(moving) ? moving : 0;
   return !_isRecalling && _collectors + quick < _pace.GetProcessors();
}

// Who runs the completion himself has nobody to wake. When it has become quiet, that is left to the
// poll thread again.
ThreadPoolPosix::Waited ThreadPoolPosix::Collect(WorkerThread& self) {
   constexpr int kPatience = 20;  // milliseconds
   _collectors++;
   {
      Unguard unguard(_workLock);
      Poll(self.collected, kPatience);
   }
   if (--_collectors == 0 && std::exchange(_isRecalling, false)) {
      _poller->Resume();
      _recallDone.notify_one();
   }
   Waited const waited = self.collected.empty() ? Waited::NoEvents : Waited::Woken;
   QueueCollected(self.collected);
   return waited;
}

// They can't be woken one by one. Those that find no item sleep afterwards, and then they can.
void ThreadPoolPosix::RecallCollectors() {
   if (_collectors > 0 && !std::exchange(_isRecalling, true)) _poller->Interrupt();
}

ThreadPoolPosix::Waited ThreadPoolPosix::Sleep(WorkerThread& self) {
   int64_t const patience = std::max(_settings.threadCheckTimeSecs, 1) * int64_t{1000000};
   _sleepers.push_back(&self);
   bool const signalled = _workLock.TimedWait(*self.wakeup, patience);
   if (std::exchange(self.claimed, false))
      _claimedWorkers--;
   else
      std::erase(_sleepers, &self);
   return signalled ? Waited::Woken : Waited::TimedOut;
}

// Somebody has to stay idle: what is scheduled next may be what all the others wait for.
bool ThreadPoolPosix::MayLeave() const {
   return _numThreadsRunning > _settings.numKeepAliveThreads &&
          _totalWorking < _numThreadsRunning - 1;
}

// Has room for all of them to fall asleep: then none needs memory for that.
void ThreadPoolPosix::AddWorker() {
   _sleepers.reserve(_numThreadsRunning + 1);
   _numThreadsRunning++;
}

void ThreadPoolPosix::WorkerLeft() {
   if (--_numThreadsRunning == 0) _shutdownCondition.notify_all();
}

Ref<Worker> ThreadPoolPosix::TakeItem(WorkerThread& self, bool& startAnother) {
   _statistics.maxItemsInWorkQueue =
      std::max<int>(_statistics.maxItemsInWorkQueue, _workQueue.GetSize());
   for (ThreadLabel label : _workQueue.GetOrder()) {
      if (!_workQueue.Has(label) || !CheckIfItemCanBeProcessed(label, startAnother)) continue;
      _currentThreads[int(label)]++;
      _totalWorking++;
      _takenSinceTick[int(label)]++;
      _statistics.maxWorkingThreads = std::max(_statistics.maxWorkingThreads, _totalWorking);
      self.label = label;
      self.period = _pace.Begin();
      return _workQueue.Pop(label);
   }
   return {};
}

bool ThreadPoolPosix::CheckIfItemCanBeProcessed(ThreadLabel label, bool& startAnother) {
   startAnother = _numThreadsRunning < _settings.numKeepAliveThreads;
   int const currentThreads = _currentThreads[int(label)];
   TAVRIK_ASSERT_TEXT(currentThreads <= _settings[label].realMax,
                      "currentThreads <= _labelInfo[label].realMax");
   if (currentThreads == _settings[label].realMax) {
      _statistics.workRefusals++;
      return false;
   }
   TAVRIK_ASSERT(_totalWorking < _numThreadsRunning);
   bool const lastIdle = _totalWorking == _numThreadsRunning - 1;
   if (lastIdle && _numThreadsRunning < _settings.maxThreads) startAnother = true;
   return true;
}

// One worker has done a few small items before another one is awake, so the next is woken only when
// more of them wait, or when the first leaves work behind.
bool ThreadPoolPosix::NeedsAnotherWorker() const {
   constexpr int kItemsPerWorker = 4;
   int const waiting = _workQueue.GetSize();
   if (waiting == 0 || _claimedWorkers * kItemsPerWorker > waiting) return false;
   if (int const coming = _pace.GetMoving() + _claimedWorkers; coming > 0 && _pace.KeepsUp(coming))
      if (coming >= _pace.GetProcessors() || coming * kItemsPerWorker > waiting) return false;
   return std::ranges::any_of(_workQueue.GetOrder(), [this](ThreadLabel label) {
      return _workQueue.Has(label) && HasRoom(label, 1);
   });
}

// What to signal, if anybody has to be woken.
ThreadPoolPosix::Wakeup ThreadPoolPosix::ClaimIdleWorker() {
   if (!NeedsAnotherWorker()) return {};
   if (_sleepers.empty()) {
      RecallCollectors();
      return {};
   }
   WorkerThread& worker = *_sleepers.back();
   _sleepers.pop_back();
   worker.claimed = true;
   _claimedWorkers++;
   return worker.wakeup;
}

void ThreadPoolPosix::StartupWorkerThread() {
   AddWorker();
   _statistics.threadLaunches++;
   _statistics.maxThreadsActive = std::max(_statistics.maxThreadsActive, _numThreadsRunning);
   Finally undo([this] {
      _statistics.threadLaunches--;
      WorkerLeft();
   });
   StartOwnThread(&ThreadPoolPosix::RunWorkerThread);
   undo.Dismiss();
}

// Starts a worker if there is room for one. When the system refuses, the others go on, and a second
// later the arrival of an empty item leads to another try. Returns whether the lock was free
// meanwhile.
bool ThreadPoolPosix::TryStartupWorkerThread() {
   constexpr int64_t kPause = 1000000;
   if (_shuttingDown || _numThreadsRunning >= _settings.maxThreads) return false;
   if (_startFailedAt && GetMonotonicTime() - _startFailedAt < kPause) return false;
   try {
      StartupWorkerThread();
      _startFailedAt = 0;
   } catch (std::exception const& failure) {
      bool const isNew = !std::exchange(_startFailedAt, GetMonotonicTime());
      Unguard unguard(_workLock);
      if (isNew)
         TAVRIK_LOG(_logger, error, "No further worker thread can be started: %1", &failure);
      try {
         Ref<ScheduledItem> handle;
         ScheduleTimer([] {}, kPause, handle);
      } catch (std::bad_alloc const&) {  // the next arrival has to do
      }
   }
   return true;
}

namespace {

// Nothing in the library catches these.
template <ThreadLabel label>
struct UncatchableTestException {};

}

void ThreadPoolPosix::RunItem(Worker& item) {
   sGroup = item._label;
   InvokeItem(item);
   if (ImpersonatorPosix::IsImpersonating())
      ImpersonatorPosix::LeaveForgottenUser(_logger, "Worker: An item");
}

void ThreadPoolPosix::InvokeItem(Worker& item) {
   auto invoke = [&] {
      PerfCounter::PublishedAccumulatorMap::TlsScope scope;
      item.InvokeWork();
   };
   if (_settings.catchWorkItemExceptions) {
      try {
         invoke();
      } catch (...) {
         Service::LogUnhandledException(_logger, "Worker");
      }
      return;
   }
   invoke();
   if (item._label == ThreadLabel::Task && _settings.generateExceptionOnWorkItem)
      throw UncatchableTestException<ThreadLabel::Task>();
   if (item._label == ThreadLabel::Io && _settings.generateExceptionOnIoHandler)
      throw UncatchableTestException<ThreadLabel::Io>();
}

}
