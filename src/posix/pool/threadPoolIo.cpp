#include <utility>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>

#include "main/logger/unhandledException.h"
#include "posix/pool/foreignWait.h"
#include "posix/pool/threadPool.h"
#include "posix/socket/tcpLog.h"
#include "system/time/deadline.h"

// Registrations, timers and the poll thread that turns them into items.
namespace Tavrik::System {

// The handles know what they cancel by its number. They don't hold the item: its functor often
// holds the owner of the handle.
class ThreadPoolPosix::IoCancel : public ScheduledItemMixin, public ObjectImpl {
public:
   IoCancel(ThreadPoolPosix* pool, IoWorker const& worker, int64_t number)
      : _pool(pool), _fd(worker._handle), _events(worker._events), _number(number) {}
   bool Cancel() override { return _pool->DoCancel(_fd, _events, _number); }

private:
   Ref<ThreadPoolPosix> const _pool;
   int const _fd;
   int const _events;
   int64_t const _number;
};

class ThreadPoolPosix::TimerItem : public ScheduledItemMixin, public ObjectImpl {
public:
   TimerItem(Ref<PollContainer> const& container, int64_t dueTime, int64_t number)
      : _container(container), _dueTime(dueTime), _number(number) {}
   bool Cancel() override { return _container->RemoveTimer(_dueTime, _number); }

private:
   Ref<PollContainer> const _container;
   int64_t const _dueTime;
   int64_t const _number;
};

void ThreadPoolPosix::RegisterReadHandle(int fd, NormalIo::Completion done, char* buffer,
                                         int length, Ref<ScheduledItem>& handle) {
   AddIoWorker(new HandleReader(fd, std::move(done), buffer, length), handle);
}

void ThreadPoolPosix::RegisterWriteHandle(int fd, NormalIo::Completion done, char const* buffer,
                                          int length, Ref<ScheduledItem>& handle) {
   AddIoWorker(new HandleWriter(fd, std::move(done), buffer, length), handle);
}

void ThreadPoolPosix::RegisterAcceptHandle(int fd, SocketWatcher::Completion const& done,
                                           Ref<ScheduledItem>& handle) {
   AddIoWorker(new Acceptor(fd, done), handle);
}

void ThreadPoolPosix::RegisterConnectHandle(int fd, SocketWatcher::Completion const& done,
                                            Ref<ScheduledItem>& handle) {
   AddIoWorker(new Connector(fd, done), handle);
}

void ThreadPoolPosix::SchedulePollable(Functor<void> const& function, int fd,
                                       Ref<ScheduledItem>& handle) {
   AddIoWorker(new Poller(fd, function), handle);
}

void ThreadPoolPosix::AddIoWorker(Ref<IoWorker> const& worker, Ref<ScheduledItem>& handle) {
   int64_t const number = _poller->MakeNumber();
   Ref<ScheduledItem> other(new IoCancel(this, *worker, number));
   handle.Swap(other);  // now, because the completion may run before this function returns
   Finally restore([&] { handle.Swap(other); });
   Register(worker, number, PollContainer::kNoLane);
   restore.Dismiss();
}

void ThreadPoolPosix::AddIoWorker(Ref<IoWorker> const& worker, IoTicket& ticket) {
   int64_t const number = _poller->MakeNumber();
   Register(worker, number, ticket._followed);
   ticket._pool.Reset(this);
   ticket._fd = worker->_handle;
   ticket._events = worker->_events;
   ticket._number = number;
}

void ThreadPoolPosix::Register(Ref<IoWorker> const& worker, int64_t number, int followed) {
   TAVRIK_LOG(_tcpLogger, info, "AddIoWorker handle=%1 %2", worker->_handle, worker);
   if (_poller->AddIoWorker(worker, number, ChooseLane(*worker, followed))) Append(worker);
}

IoTicket::IoTicket() = default;
IoTicket::~IoTicket() = default;

void IoTicket::Cancel() {
   Ref<ThreadPoolPosix> const pool = std::move(_pool);
   if (_number) pool->DoCancel(_fd, _events, std::exchange(_number, 0));
}

// The completion of what has been cancelled still runs, unless the pool is shutting down. Then too
// it goes into the queue, and SweepUp lets it go: our caller may hold a lock that the functor's
// destructor needs.
bool ThreadPoolPosix::DoCancel(int fd, int events, int64_t number) {
   {
      Guard guard(_workLock);
      if (_queueClosed) return false;
      _numCancelling++;
   }
   Finally leave([this] {
      Guard guard(_workLock);
      if (--_numCancelling == 0) _shutdownCondition.notify_all();
   });
   if (Ref<IoWorker> cancelled = _poller->RemoveIoWorker(fd, events, number)) {
      cancelled->ProcessCancellation();
      Ref<Worker> item(cancelled);
      cancelled.Reset();
      Append(std::move(item));
   }
   return !_shuttingDown;
}

void ThreadPoolPosix::ScheduleTimer(Functor<void> const& function, int64_t delayMicroseconds,
                                    Ref<ScheduledItem>& handle) {
   AddTimer(ThreadLabel::Task, function, delayMicroseconds, handle);
}

void ThreadPoolPosix::ScheduleTick(Functor<void> const& function, int64_t delayMicroseconds,
                                   Ref<ScheduledItem>& handle) {
   AddTimer(ThreadLabel::Tick, function, delayMicroseconds, handle);
}

void ThreadPoolPosix::AddTimer(ThreadLabel label, Functor<void> const& function,
                               int64_t delayMicroseconds, Ref<ScheduledItem>& handle) {
   if (delayMicroseconds < 0) throw InvalidArgumentException();
   int64_t const dueTime = DeadlineAfter(delayMicroseconds);
   int64_t const number = _poller->MakeTimerNumber();
   Ref<TimedWorker> const worker(new TimedWorker(function, dueTime, label));
   Ref<ScheduledItem> other(new TimerItem(_poller, dueTime, number));
   handle.Swap(other);
   Finally restore([&] { handle.Swap(other); });
   _poller->AddTimer(worker, number);
   restore.Dismiss();
}

// It has been waiting for longer than the workers that collect, so it gets the events that none of
// them is there for. At a brisk pace one will be in a moment: then it only comes by once a tick.
void ThreadPoolPosix::RunPollThread() {
   Enlistment enlistment(this);
   RefVector<Worker> collected;
   for (bool isBrisk = false; !_shuttingDown;) {
      if (isBrisk) GetThisThread()->Sleep(Pace::kTick);
      int const patience = _poller->AreLanesApart() ? Pace::kTick / 1000 : -1;
      if (!Poll(collected, isBrisk ? 0 : patience))
         GetThisThread()->Sleep(100000);  // it may well fail again at once
      Wakeup wakeup;
      {
         Guard guard(_workLock);
         if (_isRecalling) _workLock.Wait(_recallDone);  // no pass would wait meanwhile
         QueueCollected(collected);
         int64_t const now = GetMonotonicTime();
         _pace.Measure(now);
         SteerLanes(now);
         isBrisk = _pace.IsBrisk();
         wakeup = FindWorker();
      }
      if (wakeup) wakeup->notify_one();
      _poller->SetLanesApart(_areLanesOpen);
   }
   ForeignWait::CloseAll(ForeignWait::ForServer);
   _poller->Stop();  // whoever has asked for the shutdown may not have come so far
   _poller->Close();
   SweepUp();
}

// False when it has failed, which has been logged.
bool ThreadPoolPosix::Poll(RefVector<Worker>& collected, int milliseconds) {
   try {
      _poller->DoPoll(collected, milliseconds);
      return true;
   } catch (...) {
      Service::LogUnhandledException(_logger, "Poller");
      return false;
   }
}

// Timers are taken here, under the queue's lock: else two threads could mix up their order.
void ThreadPoolPosix::QueueCollected(RefVector<Worker>& collected) {
   _poller->TakeDueTimers(collected);
   _statistics.workItems += collected.size();
   _statistics.workPushes++;
   for (Ref<Worker>& item : collected) _workQueue.Push(std::move(item));
   collected.clear();
}

// The poll thread stays until the last worker has gone. Items that nobody has run hold streams, and
// streams hold the pool.
void ThreadPoolPosix::SweepUp() {
   WorkQueue abandoned;
   Guard guard(_workLock);
   while (_numThreadsRunning > 0 || _numCancelling > 0) _workLock.Wait(_shutdownCondition);
   _queueClosed = true;
   _workQueue.Swap(abandoned);
}

}
