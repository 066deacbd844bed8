#include <algorithm>
#include <exception>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/perfCounter/accumulatorMap.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemFactory.h>

#include "main/logger/unhandledException.h"
#include "posix/pool/threadPool.h"
#include "posix/user/impersonatorPosix.h"

// The worker threads. Each asks for the next item when it has done with the last one, and waits
// when there is none. Looking through the queue and beginning to wait are one step under _workLock,
// so that no item slips in between.
namespace Tavrik::System {

static constinit thread_local ThreadPoolSettings::LabelInfo const* sGroup = nullptr;

ThreadPoolSettings::LabelInfo const* ThreadPoolPosix::GetGroupOfThisThread() {
   return sGroup;
}

void ThreadPoolPosix::ScheduleWorkItem(Functor<void> const& function) {
   Append(new RegularWork(function));
}

void ThreadPoolPosix::ScheduleIOCompletion(Exception* error, int value,
                                           Functor<void, Exception*, int> const& function) {
   Append(new IOCompletion(std::unique_ptr<Exception>(error), value, function));
}

void ThreadPoolPosix::Append(Ref<Worker> item) {
   Append({&item, 1});
}

// Takes the items out of the caller's hands, unless nobody is left to run them.
void ThreadPoolPosix::Append(std::span<Ref<Worker>> items) {
   Ref<Condition> idleWorker;
   {
      Guard guard(_workLock);
      if (_queueClosed) return;
      for (Ref<Worker>& item : items) _workQueue.Push(std::move(item));
      _itemsArrived.store(true, std::memory_order_relaxed);
      // A worker that takes an item while no other is idle sees to another one. All are busy only
      // when there are enough, or when none could be started then.
      if (_totalWorking == _numThreadsRunning) TryStartupWorkerThread();
      idleWorker = ClaimIdleWorker();
   }
   if (idleWorker) idleWorker->Signal();
}

bool ThreadPoolPosix::ThreadRun() {
   {
      Guard guard(_workLock);
      _numThreadsRunning++;
   }
   RunItems({.isLent = true});
   return !_shuttingDown && !_lentDismissed;
}

void ThreadPoolPosix::DismissLentThreads() {
   Guard guard(_workLock);
   _lentDismissed = true;
   for (IdleWorker* worker : _idleWorkers) worker->wakeup->Signal();
}

void ThreadPoolPosix::RunWorkerThread() {
   RunItems({});
}

void ThreadPoolPosix::RunItems(IdleWorker self) {
   Enlistment enlistment(this);
   Finally leave([] { sGroup = nullptr; });
   GetSystemFactory()->CreateCondition(self.wakeup);
   std::optional<ThreadLabel> finished;
   while (Ref<Worker> item = NextItem(self, finished)) {
      sGroup = &_settings[item->_label];
      RunItem(*item);
      if (ImpersonatorPosix::IsImpersonating())
         ImpersonatorPosix::LeaveForgottenUser(_logger, "Worker: An item");
      finished = item->_label;
   }
}

// Books the end of the last item and waits for the next one. None: this worker has to leave.
Ref<Worker> ThreadPoolPosix::NextItem(IdleWorker& self, std::optional<ThreadLabel> finished) {
   Ref<Worker> item;
   Ref<Condition> idleWorker;
   {
      Guard guard(_workLock);
      if (finished) {
         _currentThreads[int(*finished)]--;
         _totalWorking--;
      }
      item = WaitForItem(self);
      idleWorker = ClaimIdleWorker();
   }
   if (idleWorker) idleWorker->Signal();
   return item;
}

Ref<Worker> ThreadPoolPosix::WaitForItem(IdleWorker& self) {
   bool lookedOut = false, waited = false, signalled = false;
   while (!_shuttingDown && !(self.isLent && _lentDismissed)) {
      bool startAnother = false;
      Ref<Worker> item = TakeItem(startAnother);
      bool const lockWasFree = startAnother && TryStartupWorkerThread();
      if (item) return item;
      if (lockWasFree) continue;
      if (!lookedOut && LookOutForItems()) {
         lookedOut = true;
         continue;
      }

      if (waited || _workQueue.GetSize() > 0) _statistics.falseWakeups++;
      if (waited && !signalled && MayLeave()) {
         _statistics.timedOutThreads++;
         break;
      }
      signalled = WaitIdle(self);
      waited = true;
   }
   _statistics.threadKills++;
   WorkerLeft();
   if (_totalWorking == _numThreadsRunning) TryStartupWorkerThread();  // for one that was lent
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

// While the poll thread is busy, one worker that has nothing to do stays awake a little, as one
// that is on its way. False when there is no point in it; else the lock was free meanwhile.
bool ThreadPoolPosix::LookOutForItems() {
   constexpr int64_t kSleepless = 50;  // microseconds
   if (_claimedWorkers > 0 || !_poller->IsBusy() || _workQueue.GetSize() > 0) return false;
   _claimedWorkers++;
   _itemsArrived = false;
   {
      Unguard unguard(_workLock);
      int64_t const begin = GetMonotonicTime();
      while (!_itemsArrived.load(std::memory_order_relaxed) &&
             GetMonotonicTime() - begin < kSleepless)
         __builtin_ia32_pause();
   }
   _claimedWorkers--;
   return true;
}

// What to signal, if anybody has to be woken. One worker has done a few small items before another
// one is awake, so the next is woken only when more of them wait, or when the first leaves work
// behind. So no more workers wake up than there is work for.
Ref<Condition> ThreadPoolPosix::ClaimIdleWorker() {
   constexpr size_t kItemsPerWorker = 4;
   if (_idleWorkers.empty() || _claimedWorkers * kItemsPerWorker > _workQueue.GetSize()) return {};
   auto mayRun = [this](ThreadLabel label) {
      return _workQueue.Has(label) && _currentThreads[int(label)] < _settings[label].realMax;
   };
   if (std::ranges::none_of(_workQueue.GetOrder(), mayRun)) return {};
   IdleWorker& worker = *_idleWorkers.back();
   _idleWorkers.pop_back();
   worker.claimed = true;
   _claimedWorkers++;
   return worker.wakeup;
}

// False when the time ran out.
bool ThreadPoolPosix::WaitIdle(IdleWorker& self) {
   int64_t const patience = std::max(_settings.threadCheckTimeSecs, 1) * int64_t{1000000};
   _idleWorkers.push_back(&self);
   bool const signalled = self.wakeup->TimedWait(_workLock.Get(), patience);
   _statistics.wakeups++;
   if (std::exchange(self.claimed, false))
      _claimedWorkers--;
   else
      std::erase(_idleWorkers, &self);
   return signalled;
}

void ThreadPoolPosix::StartupWorkerThread() {
   _numThreadsRunning++;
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
      Ref<ScheduledItem> handle;
      ScheduleTimer([] {}, kPause, handle);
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
