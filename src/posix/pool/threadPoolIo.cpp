#include <utility>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>

#include "main/logger/unhandledException.h"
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
   TAVRIK_LOG(_tcpLogger, info, "AddIoWorker handle=%1 %2", worker->_handle, worker);
   int64_t const number = _poller->MakeNumber();
   Ref<ScheduledItem> other(new IoCancel(this, *worker, number));
   handle.Swap(other);  // now, because the completion may run before this function returns
   Finally restore([&] { handle.Swap(other); });
   bool const done = _poller->AddIoWorker(worker, number);
   restore.Dismiss();
   if (done) Append(worker);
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
      if (--_numCancelling == 0) _shutdownCondition->Broadcast();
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
   int64_t const number = _poller->MakeNumber();
   Ref<TimedWorker> const worker(new TimedWorker(function, dueTime, label));
   Ref<ScheduledItem> other(new TimerItem(_poller, dueTime, number));
   handle.Swap(other);
   _poller->AddTimer(worker, number);
}

void ThreadPoolPosix::RunPollThread() {
   Enlistment enlistment(this);
   RefVector<Worker> finished;
   for (bool polling = true; polling;) {
      bool failed = false;
      try {
         polling = _poller->DoPoll(finished);
      } catch (...) {
         Service::LogUnhandledException(_logger, "Poller");
         failed = true;
      }
      _workItems += finished.size();
      _workPushes++;
      if (!finished.empty()) Append(finished);
      finished.clear();
      if (failed) GetThisThread()->Sleep(100000);  // it may well fail again at once
   }
   _poller->Close();
   SweepUp();
}

// The poll thread stays until the last worker has gone. Items that nobody has run hold streams, and
// streams hold the pool.
void ThreadPoolPosix::SweepUp() {
   WorkQueue abandoned;
   Guard guard(_workLock);
   while (_numThreadsRunning > 0 || _numCancelling > 0) _shutdownCondition->Wait(_workLock.Get());
   _queueClosed = true;
   std::swap(_workQueue, abandoned);
}

}
