#include <algorithm>
#include <exception>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/perfCounter/accumulatorMap.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "posix/threadPool.h"

// The worker threads. Each asks for the next item when it has done with the last one, and waits
// when there is none. Looking through the queue and beginning to wait are one step under _workLock,
// so that no item slips in between.
namespace Tavrik::System {

void ThreadPoolPosix::ScheduleWorkItem(Functor<void> const& function) {
   Ref<Worker> item(new RegularWork(function));
   Append({&item, 1});
}

void ThreadPoolPosix::ScheduleIOCompletion(Exception* error, int value,
                                           Functor<void, Exception*, int> const& function) {
   Ref<Worker> item(new IOCompletion(std::unique_ptr<Exception>(error), value, function));
   Append({&item, 1});
}

// Takes the items out of the caller's hands, unless nobody is left to run them.
void ThreadPoolPosix::Append(std::span<Ref<Worker>> items) {
   bool wakeWorker;
   {
      Guard guard(_workLock);
      if (_queueClosed) return;
      for (Ref<Worker>& item : items) _workQueue.Push(std::move(item));
      // A worker that takes an item while no other is idle sees to another one. All are busy only
      // when there are enough, or when none could be started then.
      if (_totalWorking == _numThreadsRunning) TryStartupWorkerThread();
      wakeWorker = ClaimIdleWorker();
   }
   if (wakeWorker) _workCondition->Signal();
}

bool ThreadPoolPosix::ThreadRun() {
   {
      Guard guard(_workLock);
      _numThreadsRunning++;
   }
   RunWorkerThread();
   return !_shuttingDown;
}

void ThreadPoolPosix::RunWorkerThread() {
   Enlistment enlistment(this);
   std::optional<ThreadLabel> finished;
   while (Ref<Worker> item = NextItem(finished)) {
      RunItem(*item);
      finished = item->_label;
   }
}

// Books the end of the last item and waits for the next one. None: this worker has to leave.
Ref<Worker> ThreadPoolPosix::NextItem(std::optional<ThreadLabel> finished) {
   Ref<Worker> item;
   bool wakeWorker;
   {
      Guard guard(_workLock);
      if (finished) {
         _currentThreads[int(*finished)]--;
         _totalWorking--;
      }
      item = WaitForItem();
      wakeWorker = ClaimIdleWorker();
   }
   if (wakeWorker) _workCondition->Signal();
   return item;
}

Ref<Worker> ThreadPoolPosix::WaitForItem() {
   int64_t const patience = std::max(_settings.threadCheckTimeSecs, 1) * int64_t{1000000};
   bool waited = false, signalled = false;
   while (!_shuttingDown) {
      bool startAnother = false;
      Ref<Worker> item = TakeItem(startAnother);
      bool const lockWasFree = startAnother && TryStartupWorkerThread();
      if (item) return item;
      if (lockWasFree) continue;

      if (waited || _workQueue.GetSize() > 0) _statistics.falseWakeups++;
      if (waited && !signalled && MayLeave()) {
         _statistics.timedOutThreads++;
         break;
      }
      _idleWorkers++;
      signalled = _workCondition->TimedWait(_workLock.Get(), patience);
      _idleWorkers--;
      _workerClaimed = false;
      _statistics.wakeups++;
      waited = true;
   }
   _statistics.threadKills++;
   WorkerLeft();
   return {};
}

// Somebody has to stay idle: what is scheduled next may be what all the others wait for.
bool ThreadPoolPosix::MayLeave() const {
   return _numThreadsRunning > _settings.numKeepAliveThreads &&
          _totalWorking < _numThreadsRunning - 1;
}

void ThreadPoolPosix::WorkerLeft() {
   if (--_numThreadsRunning == 0) _shutdownCondition->Broadcast();
}

Ref<Worker> ThreadPoolPosix::TakeItem(bool& startAnother) {
   _statistics.maxItemsInWorkQueue =
      std::max<int>(_statistics.maxItemsInWorkQueue, _workQueue.GetSize());
   for (ThreadLabel label : _workQueue.GetOrder()) {
      if (!_workQueue.Has(label) || !CheckIfItemCanBeProcessed(label, startAnother)) continue;
      _currentThreads[int(label)]++;
      _totalWorking++;
      _statistics.maxWorkingThreads = std::max(_statistics.maxWorkingThreads, _totalWorking);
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

// True: signal one idle worker. Only one at a time is on its way; it wakes the next when it leaves
// work behind. So no more workers wake up than there is work for.
bool ThreadPoolPosix::ClaimIdleWorker() {
   if (_workerClaimed || _idleWorkers == 0) return false;
   for (ThreadLabel label : {ThreadLabel::Io, ThreadLabel::Task})
      if (_workQueue.Has(label) && _currentThreads[int(label)] < _settings[label].realMax)
         return _workerClaimed = true;
   return false;
}

void ThreadPoolPosix::StartupWorkerThread() {
   _numThreadsRunning++;
   _statistics.threadLaunches++;
   _statistics.maxThreadsActive = std::max(_statistics.maxThreadsActive, _numThreadsRunning);
   Finally undo([this] {
      _statistics.threadLaunches--;
      WorkerLeft();
   });
   Unguard unguard(_workLock);
   Ref<Thread> thread;
   StartThread(MakeFunctor(this, &ThreadPoolPosix::RunWorkerThread), thread);
   undo.Dismiss();
}

// Starts a worker if there is room for one. When the system refuses, the others go on, and a second
// later it is worth another try. Returns whether the lock was free meanwhile.
bool ThreadPoolPosix::TryStartupWorkerThread() {
   constexpr int64_t Pause = 1000000;
   if (_shuttingDown || _numThreadsRunning >= _settings.maxThreads) return false;
   if (_startFailedAt && GetMonotonicTime() - _startFailedAt < Pause) return false;
   try {
      StartupWorkerThread();
      _startFailedAt = 0;
   } catch (std::exception const& failure) {
      bool const isNew = !std::exchange(_startFailedAt, GetMonotonicTime());
      Unguard unguard(_workLock);
      if (isNew)
         TAVRIK_LOG(_logger, error, "No further worker thread can be started: %1", &failure);
   }
   return true;
}

namespace {

// Nothing in the library catches these.
template <ThreadLabel label>
struct UncatchableTestException {};

}

void ThreadPoolPosix::RunItem(Worker& item) {
   auto invoke = [&] {
      PerfCounter::PublishedAccumulatorMap::TlsScope scope;
      item.InvokeWork();
   };
   if (_settings.catchWorkItemExceptions) {
      try {
         invoke();
      } catch (...) {
         LogUnhandledException("Worker");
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
