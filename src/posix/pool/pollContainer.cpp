#include "posix/pool/pollContainer.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

// The kernel keeps the sets of descriptors (epoll). So a pass costs what is ready, not what is
// registered, and a registration reaches those who wait without waking them up.
// There is a set for each direction, so that the two registrations of a descriptor have nothing to
// do with each other; each is reported once. Whatever else needs a pass rings the alarm,
// which wakes one thread; the bell wakes all.
namespace Tavrik::System {

// What an event belongs to: a registration's descriptor and direction below its number, or one of
// these.
constexpr uint64_t kAlarmEvent = -1, kWritersEvent = -2, kBellEvent = -3;
// So many descriptors a pass and a direction: the first completions need not wait for the last.
constexpr int kMaxEvents = 128;

static int Opened(int descriptor) {
   if (descriptor < 0) throw SystemException(SystemErrorCode());
   return descriptor;
}

// Returns the error number.
static int Control(Descriptor const& set, int operation, int fd, uint32_t events, uint64_t id) {
   epoll_event event = {};
   event.events = events;
   event.data.u64 = id;
   return epoll_ctl(set.Get(), operation, fd, &event) == 0 ? 0 : errno;
}

PollContainer::PollContainer()
   : _readers(Opened(epoll_create1(EPOLL_CLOEXEC))),
     _writers(Opened(epoll_create1(EPOLL_CLOEXEC))),
     _alarm(Opened(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK))),
     _bell(Opened(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))) {
   for (int error : {Control(_readers, EPOLL_CTL_ADD, _alarm.Get(), EPOLLIN | EPOLLET, kAlarmEvent),
                     Control(_readers, EPOLL_CTL_ADD, _writers.Get(), EPOLLIN, kWritersEvent),
                     Control(_readers, EPOLL_CTL_ADD, _bell.Get(), EPOLLIN, kBellEvent)})
      if (error) throw SystemException(error);
}

int PollContainer::Watch(int operation, IoWorker const& worker, int64_t number) {
   bool const writes = worker._events == POLLOUT;
   uint64_t const id = uint64_t(number) << 32 | uint32_t(worker._handle) << 1 | writes;
   return Control(writes ? _writers : _readers, operation, worker._handle,
                  worker._events | EPOLLONESHOT, id);
}

bool PollContainer::AddIoWorker(Ref<IoWorker> const& worker, int64_t number) {
   {
      Guard guard(_lock);
      if (!Insert(worker, number)) return false;
   }
   // The rest goes without the lock, which a pass needs as soon as the descriptor is ready.
   bool done = worker->TryIo();
   int error = done ? 0 : Watch(EPOLL_CTL_MOD, *worker, number);
   if (error == ENOENT) {  // the descriptor is new here
      done = worker->TryFirstIo();
      error = done ? 0 : Watch(EPOLL_CTL_ADD, *worker, number);
   }
   if (done) {
      Guard guard(_lock);
      Registration* const found = Find(worker->_handle, worker->_events, number);
      return found && Remove(*found);
   }
   if (error)
      HandleUnwatchable(*worker, number, error);
   else
      worker->_isWatched.store(true, std::memory_order_release);
   return false;
}

void PollContainer::HandleUnwatchable(IoWorker const& worker, int64_t number, int error) {
   Guard guard(_lock);
   Registration* const found = Find(worker._handle, worker._events, number);
   if (!found) return;
   if (error == EPERM) {
      Take(*found, worker._events);  // a file: it is always ready
   } else if (error == EBADF) {
      Take(*found, POLLNVAL);
   } else {
      Remove(*found);
      throw SystemException(error);
   }
   SetAlarm();
}

// False when it is no descriptor at all: then it is ready, to fail.
bool PollContainer::Insert(Ref<IoWorker> const& worker, int64_t number) {
   if (_stopped) throw InvalidStateException("Thread pool shutdown in progress");
   if (size_t(worker->_handle) >= _fdTable.size()) {
      if (fcntl(worker->_handle, F_GETFD) < 0) {
         _ready.push_back({{worker, number}, POLLNVAL});
         SetAlarm();
         return false;
      }
      _fdTable.resize(worker->_handle + 1);
   }
   bool const writes = worker->_events == POLLOUT;
   auto& both = _fdTable[worker->_handle];
   Registration& place = both[writes];
   if (place.worker) {
      bool const underWay = !place.worker->_isWatched;
      if (underWay || !Watch(EPOLL_CTL_MOD, *place.worker, place.number))
         throw AlreadyExistsException();
      // The descriptor was closed while it was registered, and this is a new one with its number.
      Take(place, POLLNVAL);
      SetAlarm();
   }
   bool const isNew = !both[!writes].worker;
   if (isNew && _fdCount == kCapacity - 1) throw FullException();
   place = {worker, number};
   _fdCount += isNew;
   if (!std::exchange(_willCheck, true))
      InsertTimer(GetMonotonicTime() + kCheckInterval, MakeNumber(), nullptr);
   return true;
}

PollContainer::Registration* PollContainer::Find(int handle, int events) {
   if (size_t(handle) >= _fdTable.size()) return nullptr;
   Registration& registration = _fdTable[handle][events == POLLOUT];
   return registration.worker ? &registration : nullptr;
}

PollContainer::Registration* PollContainer::Find(int handle, int events, int64_t number) {
   Registration* const found = Find(handle, events);
   return found && found->number == number ? found : nullptr;
}

Ref<IoWorker> PollContainer::Remove(Registration& registration) {
   Ref<IoWorker> worker = std::move(registration.worker);
   if (!Find(worker->_handle, worker->_events == POLLIN ? POLLOUT : POLLIN)) _fdCount--;
   return worker;
}

void PollContainer::Take(Registration& registration, int revents) {
   ReadyIo& ready = _ready.emplace_back();
   ready = {{Remove(registration), registration.number}, revents};
}

Ref<IoWorker> PollContainer::RemoveIoWorker(int handle, int events, int64_t number) {
   Guard guard(_lock);
   while (Registration* const found = Find(handle, events, number)) {
      if (found->worker->_isWatched) return Remove(*found);
      // AddIoWorker is about to arm the descriptor, and must not do so over its next registration.
      Unguard unguard(_lock);
      sched_yield();
   }
   auto const ready = std::find_if(_ready.begin(), _ready.end(), [number](ReadyIo const& io) {
      return io.registration.number == number;
   });
   if (ready != _ready.end()) {
      Ref<IoWorker> worker = std::move(ready->registration.worker);
      _ready.erase(ready);
      return worker;
   }
   while (IsBeingProcessed(number)) _lock.Wait(_ioDone);
   return {};
}

bool PollContainer::IsBeingProcessed(int64_t number) const {
   for (Batch const& batch : _processing)
      for (ReadyIo const& io : batch)
         if (io.registration.number == number) return true;
   return false;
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
   if (!_ready.empty())
      time = 1;
   else if (!_timers.empty())
      time = std::max<int64_t>(_timers.begin()->first.first, 1);
   itimerspec alarm = {};
   alarm.it_value.tv_sec = time / 1000000;
   alarm.it_value.tv_nsec = time % 1000000 * 1000;
   timerfd_settime(_alarm.Get(), TFD_TIMER_ABSTIME, &alarm, nullptr);
}

bool PollContainer::DoPoll(RefVector<Worker>& finished, int milliseconds) {
   epoll_event events[2 * kMaxEvents];
   size_t const count = WaitForEvents(events, milliseconds);
   Guard guard(_lock);
   if (_stopped) return false;
   TakeEvents({events, count});
   if (_ready.empty()) return true;

   finished.reserve(finished.size() + _ready.size());  // nothing fails once they are taken
   if (_spare.empty()) _spare.emplace_back();
   auto const batch = _spare.begin();
   batch->swap(_ready);
   _processing.splice(_processing.end(), _spare, batch);
   {
      Unguard unguard(_lock);
      for (auto& [registration, revents] : *batch) {
         registration.worker->ProcessIo(revents);
         finished.push_back(registration.worker);
         registration.worker.Reset();
      }
   }
   batch->clear();
   _spare.splice(_spare.begin(), _processing, batch);
   _ioDone.notify_all();
   return true;
}

// Returns the number of events.
int PollContainer::WaitForEvents(epoll_event* events, int milliseconds) {
   int count = epoll_wait(_readers.Get(), events, kMaxEvents, milliseconds);
   if (count < 0) {
      SystemErrorCode const error;
      if (error.GetCode() == EINTR) return 0;
      throw SystemException(error);
   }
   auto has = [&](uint64_t id) {
      return std::any_of(events, events + count,
                         [id](auto& event) { return event.data.u64 == id; });
   };
   if (has(kAlarmEvent)) _alarmRang = true;
   if (has(kWritersEvent))
      count += std::max(epoll_wait(_writers.Get(), events + count, kMaxEvents, 0), 0);
   return count;
}

void PollContainer::TakeEvents(std::span<epoll_event const> events) {
   for (epoll_event const& event : events) {
      uint64_t const id = event.data.u64;
      Registration* const found = Find(uint32_t(id) >> 1, id & 1 ? POLLOUT : POLLIN);
      // Otherwise it was cancelled, and perhaps registered anew, since the event was reported.
      if (found && uint32_t(found->number) == id >> 32) Take(*found, event.events);
   }
}

void PollContainer::TakeDueTimers(RefVector<Worker>& finished) {
   if (!_alarmRang) return;
   Guard guard(_lock);
   _alarmRang = false;
   if (_stopped) return;
   Finally next([this] { SetAlarm(); });
   int64_t const now = GetMonotonicTime();
   while (!_timers.empty() && _timers.begin()->first.first <= now) {
      if (Ref<TimedWorker> const& timer = _timers.begin()->second)
         finished.push_back(timer);
      else
         FindClosedDescriptors();
      _timers.erase(_timers.begin());
   }
}

// A descriptor that is closed while it is registered leaves the kernel's set without a word.
void PollContainer::FindClosedDescriptors() {
   _willCheck = false;
   std::vector<pollfd> all;
   for (int handle = 0; handle < int(_fdTable.size()); handle++)
      if (Find(handle, POLLIN) || Find(handle, POLLOUT)) all.push_back({handle, 0, 0});
   poll(all.data(), all.size(), 0);
   for (pollfd const& entry : all)
      for (int events : {POLLIN, POLLOUT})
         if (Registration* found = Find(entry.fd, events); found && (entry.revents & POLLNVAL))
            Take(*found, POLLNVAL);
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

void PollContainer::Close() {
   FdTable registrations;
   Batch ready;
   RefVector<TimedWorker> timers;
   Guard guard(_lock);
   _closed = true;
   registrations.swap(_fdTable);
   ready.swap(_ready);
   for (auto& [key, timer] : _timers) timers.push_back(std::move(timer));
}

}
