#include "posix/pool/pollContainer.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <span>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

// The kernel keeps the sets of descriptors (epoll). So a pass costs what is ready, not what is
// registered, and a registration reaches those who wait without waking them up.
// Readers and writers are in different sets, so that the two registrations of a descriptor have
// nothing to do with each other; each is reported once. Whatever else needs a pass rings the alarm,
// which wakes one thread; the bell wakes all.
namespace Tavrik::System {

using Watcher = IoWorker::Watcher;

// So many descriptors a pass and a set: the first completions need not wait for the last.
constexpr int kMaxEvents = 128;
// For a connection that ends sooner the move isn't worth it.
constexpr int kReadersBeforeLane = 3;

// An event names a registration by its number, descriptor and direction; or else one of the
// container's own descriptors, which is the same with the number 0.
static epoll_event MakeEvent(uint32_t events, int64_t number, int fd, bool writes) {
   epoll_event event = {};
   event.events = events;
   event.data.u64 = uint64_t(number) << 32 | uint32_t(fd) << 1 | writes;
   return event;
}

static epoll_event MakeEvent(uint32_t events, int64_t number, IoWorker const& worker) {
   return MakeEvent(events, number, worker._handle, worker._events == POLLOUT);
}

static uint32_t NumberOf(epoll_event const& event) {
   return event.data.u64 >> 32;
}

static int DescriptorOf(epoll_event const& event) {
   return uint32_t(event.data.u64) >> 1;
}

static int DirectionOf(epoll_event const& event) {
   return event.data.u64 & 1 ? POLLOUT : POLLIN;
}

// Each thread takes from a supply of its own. The lower half of a number is never 0.
int64_t PollContainer::MakeNumber() {
   constexpr int64_t kSupply = 1024;
   static constinit std::atomic<int64_t> supplies = 0;
   static constinit thread_local int64_t last = kSupply - 1;
   if (++last % kSupply == 0) last = supplies++ * kSupply + 1;
   return last;
}

static int Opened(int descriptor) {
   if (descriptor < 0) throw SystemException(SystemErrorCode());
   return descriptor;
}

// Returns the error number.
static int Control(Descriptor const& set, int operation, epoll_event event) {
   return epoll_ctl(set.Get(), operation, DescriptorOf(event), &event) == 0 ? 0 : errno;
}

static epoll_event OwnEvent(Descriptor const& descriptor, uint32_t events = EPOLLIN) {
   return MakeEvent(events, 0, descriptor.Get(), false);
}

PollContainer::PollContainer(int lanes)
   : _readers(Opened(epoll_create1(EPOLL_CLOEXEC))),
     _writers(Opened(epoll_create1(EPOLL_CLOEXEC))),
     _alarm(Opened(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK))),
     _bell(Opened(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))) {
   for (auto event : {OwnEvent(_alarm, EPOLLIN | EPOLLET), OwnEvent(_writers), OwnEvent(_bell)})
      if (int const error = Control(_readers, EPOLL_CTL_ADD, event)) throw SystemException(error);
   _lanes.resize(lanes);
   for (Descriptor& lane : _lanes) lane.Reset(Opened(epoll_create1(EPOLL_CLOEXEC)));
   SetLanesApart(false);
}

// A member that is merely silenced would still have every event take the outer set's lock.
void PollContainer::SetLanesApart(bool apart) {
   if (apart == std::exchange(_areLanesApart, apart)) return;
   for (Descriptor const& lane : _lanes) {
      int const error = Control(_readers, apart ? EPOLL_CTL_DEL : EPOLL_CTL_ADD, OwnEvent(lane));
      if (error && error != EEXIST) _areLanesApart = true;
   }
}

Descriptor const& PollContainer::GetSet(int events, int lane) const {
   if (events == POLLOUT) return _writers;
   return lane == kNoLane ? _readers : _lanes[lane];
}

int PollContainer::Watch(int operation, IoWorker const& worker, int64_t number, int lane) {
   return Control(GetSet(worker._events, lane), operation,
                  MakeEvent(worker._events | EPOLLONESHOT, number, worker));
}

bool PollContainer::AddIoWorker(Ref<IoWorker> const& worker, int64_t number, int lane) {
   FdTable::Entry* entry = _fdTable.Find(worker->_handle);
   if (!entry && !_stopped && fcntl(worker->_handle, F_GETFD) < 0) {
      worker->ProcessIo(POLLNVAL);
      return true;
   }
   if (!entry) entry = &_fdTable.Get(worker->_handle);
   int const lastLane = Insert(*entry, worker, number, lane);

   // The rest goes without the lock, which a pass needs as soon as the descriptor is ready.
   bool done = worker->TryIo();
   bool const moves = lane != lastLane;
   int error = done ? 0 : Watch(moves ? EPOLL_CTL_DEL : EPOLL_CTL_MOD, *worker, number, lastLane);
   bool const isNew = error == ENOENT;
   if (isNew) {
      lane = StartAnew(*entry, *worker);
      done = worker->TryFirstIo();
   }
   if (done) return !!Withdraw(*entry, worker->_events, number);
   if (isNew || moves) error = Watch(EPOLL_CTL_ADD, *worker, number, lane);
   if (error == EEXIST) error = Watch(EPOLL_CTL_MOD, *worker, number, lane);

   Finally giveUp([&] { Withdraw(*entry, worker->_events, number); });
   if (error == EPERM)
      ReportUnwatchable(*worker, number, worker->_events);  // a file: it is always ready
   else if (error == EBADF)
      ReportUnwatchable(*worker, number, POLLNVAL);
   else if (error)
      throw SystemException(error);
   giveUp.Dismiss();
   worker->_watcher = error ? Watcher::Container : Watcher::Kernel;
   if (!_willCheck) PlanCheck();
   return false;
}

// Settles the lane, and returns the one that the descriptor was in.
int PollContainer::Insert(FdTable::Entry& entry, Ref<IoWorker> const& worker, int64_t number,
                          int& lane) {
   Guard guard(entry.lock);
   if (_stopped) throw InvalidStateException("Thread pool shutdown in progress");
   if (entry[worker->_events].worker) Displace(entry, worker->_events);
   _fdTable.Insert(entry, worker, number);
   if (worker->_events == POLLOUT) return lane = kNoLane;
   if (entry.readers < kReadersBeforeLane) {
      entry.readers++;
      lane = kNoLane;
   }
   if (lane == kAnyLane) lane = entry.lane != kNoLane ? entry.lane : _lastLane++ % _lanes.size();
   return std::exchange(entry.lane, lane);
}

// The kernel doesn't know the descriptor: the entry is that of an earlier one. Returns the lane.
int PollContainer::StartAnew(FdTable::Entry& entry, IoWorker const& worker) {
   if (worker._events == POLLOUT) return kNoLane;
   Guard guard(entry.lock);
   entry.readers = 0;
   return entry.lane = kNoLane;
}

// Only if its descriptor was closed while it was registered, and a new one has got the number.
void PollContainer::Displace(FdTable::Entry& entry, int events) {
   auto const& [worker, number] = entry[events];
   if (worker->_watcher != Watcher::Kernel || !Watch(EPOLL_CTL_MOD, *worker, number, entry.lane))
      throw AlreadyExistsException();
   Guard guard(_lock);
   _displaced.push_back(worker);
   _fdTable.Remove(entry, events);
   SetAlarm();
}

Ref<IoWorker> PollContainer::Withdraw(FdTable::Entry& entry, int events, int64_t number) {
   Guard guard(entry.lock);
   bool const isPending = entry[events].worker && entry[events].number == number;
   return isPending ? _fdTable.Remove(entry, events) : nullptr;
}

void PollContainer::ReportUnwatchable(IoWorker const& worker, int64_t number, int revents) {
   Guard guard(_lock);
   _unwatchable.push_back(MakeEvent(revents, number, worker));
   SetAlarm();
}

void PollContainer::PlanCheck() try {
   Guard guard(_lock);
   if (_willCheck) return;
   InsertTimer(GetMonotonicTime() + kCheckInterval, MakeTimerNumber(), nullptr);
   _willCheck = true;
} catch (std::bad_alloc const&) {  // the next registration plans it
}

Ref<IoWorker> PollContainer::RemoveIoWorker(int handle, int events, int64_t number) {
   FdTable::Entry* const entry = _fdTable.Find(handle);
   if (!entry) return {};
   Guard guard(entry->lock);
   FdTable::Registration const& place = (*entry)[events];
   while (place.worker && place.number == number) {
      if (place.worker->_watcher != Watcher::NobodyYet) return _fdTable.Remove(*entry, events);
      // AddIoWorker is about to arm the descriptor, and must not do so over its next registration.
      Unguard unguard(entry->lock);
      sched_yield();
   }
   return {};
}

void PollContainer::AddTimer(Ref<TimedWorker> const& worker, int64_t number) {
   Guard guard(_lock);
   // After Close nothing would ever let the function go; the timer still counts as pending.
   InsertTimer(worker->_dueTime, number, _closed ? nullptr : worker);
}

void PollContainer::InsertTimer(int64_t dueTime, int64_t number, Ref<TimedWorker> const& worker) {
   auto const [timer, isNew] = _timers.emplace(std::pair(dueTime, number), worker);
   if (timer == _timers.begin()) SetAlarm();
}

bool PollContainer::RemoveTimer(int64_t dueTime, int64_t number) {
   Ref<TimedWorker> removed;
   Guard guard(_lock);
   auto const timer = _timers.find({dueTime, number});
   if (timer == _timers.end()) return false;
   removed = std::move(timer->second);
   _timers.erase(timer);
   return true;
}

// At the first due time; at once when there is something to do.
void PollContainer::SetAlarm() {
   int64_t time = 0;  // never
   if (!_unwatchable.empty() || !_displaced.empty() || _isCheckDue)
      time = 1;
   else if (!_timers.empty())
      time = std::max<int64_t>(_timers.begin()->first.first, 1);
   itimerspec alarm = {};
   alarm.it_value.tv_sec = time / 1000000;
   alarm.it_value.tv_nsec = time % 1000000 * 1000;
   timerfd_settime(_alarm.Get(), TFD_TIMER_ABSTIME, &alarm, nullptr);
}

void PollContainer::DoPoll(RefVector<Worker>& finished, int milliseconds) {
   Collect(_readers.Get(), finished, milliseconds);
}

void PollContainer::PollLane(int lane, RefVector<Worker>& finished, int milliseconds) {
   Collect(_lanes[lane].Get(), finished, milliseconds);
}

void PollContainer::Collect(int set, RefVector<Worker>& finished, int milliseconds) {
   finished.reserve(finished.size() + kMaxEvents);  // nothing fails once they have been reported
   epoll_event buffer[kMaxEvents];
   int const count = epoll_wait(set, buffer, kMaxEvents, milliseconds);
   if (count < 0) {
      SystemErrorCode const error;
      if (error.GetCode() == EINTR) return;
      throw SystemException(error);
   }
   if (_stopped) return;
   std::span const events(buffer, count);
   bool rang = false;
   for (epoll_event const& event : events) {
      if (NumberOf(event))
         Process(event, finished);
      else if (DescriptorOf(event) == _alarm.Get())
         _alarmRang = rang = true;
   }
   if (rang) CollectUnreported(finished);
   for (epoll_event const& event : events) {
      int const fd = DescriptorOf(event);
      if (!NumberOf(event) && fd != _alarm.Get() && fd != _bell.Get()) Collect(fd, finished, 0);
   }
}

// The I/O is done under the descriptor's lock: that is what a cancellation waits for.
void PollContainer::Process(epoll_event const& event, RefVector<Worker>& finished) {
   FdTable::Entry& entry = *_fdTable.Find(DescriptorOf(event));
   Guard guard(entry.lock);
   auto const& [worker, number] = entry[DirectionOf(event)];
   // Otherwise it was cancelled, and perhaps registered anew, since the event was reported.
   if (!worker || uint32_t(number) != NumberOf(event)) return;
   if (entry.lane == kNoLane && entry.readers == kReadersBeforeLane && worker->IsReader())
      _missedByLanes++;
   worker->ProcessIo(event.events);
   finished.push_back(_fdTable.Remove(entry, DirectionOf(event)));
}

void PollContainer::CollectUnreported(RefVector<Worker>& finished) {
   std::vector<epoll_event> events;
   RefVector<IoWorker> displaced;
   bool isCheckDue;
   {
      Guard guard(_lock);
      finished.reserve(finished.size() + _unwatchable.size() + _displaced.size());
      events.swap(_unwatchable);
      displaced.swap(_displaced);
      isCheckDue = std::exchange(_isCheckDue, false);
   }
   for (Ref<IoWorker>& worker : displaced) {
      worker->ProcessIo(POLLNVAL);
      finished.push_back(std::move(worker));
   }
   for (epoll_event const& event : events) Process(event, finished);
   if (isCheckDue) CollectClosed(finished);
}

// A descriptor that is closed while it is registered leaves the kernel's set without a word.
void PollContainer::CollectClosed(RefVector<Worker>& finished) {
   _willCheck = false;
   std::vector<epoll_event> pending;
   _fdTable.ForEach([&](FdTable::Entry& entry) {
      Guard guard(entry.lock);
      for (int events : {POLLIN, POLLOUT})
         if (auto const& [worker, number] = entry[events];
             worker && worker->_watcher == Watcher::Kernel)
            pending.push_back(MakeEvent(POLLNVAL, number, *worker));
   });
   std::vector<pollfd> all;
   for (epoll_event const& event : pending)
      if (all.empty() || all.back().fd != DescriptorOf(event)) all.push_back({DescriptorOf(event)});
   poll(all.data(), all.size(), 0);
   auto polled = all.begin();
   for (epoll_event const& event : pending) {
      if (polled->fd != DescriptorOf(event)) ++polled;
      if (!(polled->revents & POLLNVAL)) continue;
      finished.reserve(finished.size() + 1);
      Process(event, finished);
   }
}

void PollContainer::TakeDueTimers(RefVector<Worker>& finished) {
   if (!_alarmRang) return;
   Guard guard(_lock);
   _alarmRang = false;
   if (_stopped) return;
   Finally next([this] { SetAlarm(); });
   int64_t const now = GetMonotonicTime();
   try {
      while (!_timers.empty() && _timers.begin()->first.first <= now) {
         if (Ref<TimedWorker> const& timer = _timers.begin()->second)
            finished.push_back(timer);
         else
            _isCheckDue = true;
         _timers.erase(_timers.begin());
      }
   } catch (std::bad_alloc const&) {  // the next pass has room for the others
   }
}

void PollContainer::Interrupt() {
   eventfd_write(_bell.Get(), 1);
}

void PollContainer::Resume() {
   Guard guard(_lock);
   eventfd_t count;
   if (!_stopped) eventfd_read(_bell.Get(), &count);
}

void PollContainer::Stop() {
   Guard guard(_lock);
   _stopped = true;
   Interrupt();
}

// Needs no memory: a pool must end without it too.
void PollContainer::Close() {
   _fdTable.ForEach([this](FdTable::Entry& entry) {
      for (int events : {POLLIN, POLLOUT}) {
         Ref<IoWorker> dropped;
         Guard guard(entry.lock);
         if (entry[events].worker) dropped = _fdTable.Remove(entry, events);
      }
   });
   RefVector<IoWorker> displaced;
   Guard guard(_lock);
   _closed = true;
   displaced.swap(_displaced);
   for (auto timer = _timers.begin(); timer != _timers.end();) {
      auto const key = timer->first;
      Ref<TimedWorker> dropped = std::move(timer->second);
      {
         Unguard unguard(_lock);
         dropped.Reset();  // which may cancel others
      }
      timer = _timers.upper_bound(key);
   }
}

}
