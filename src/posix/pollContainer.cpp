/*
 * Lets one thread sleep in ppoll on descriptors and timers while others change the set. _ufds is
 * what ppoll gets a copy of; _fdTable leads from a descriptor to its entry there and to its
 * workers, and both change together under _lock. Whoever changes what the sleeper waits for clears
 * _waiting and writes to the eventfd, so that the next pass copies the set afresh. BeginStep marks
 * the points where the use of an old copy, or of ready workers, is over; RemoveIoWorker waits for
 * the next one.
 */
#include "posix/pollContainer.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::System {

// Due times are microseconds on the monotonic clock: 1500000 left give 1 s and 500000000 ns. One
// that has passed gives zero, so ppoll returns at once.
static timespec TimeUntil(int64_t dueTime) {
   int64_t const left = std::max<int64_t>(dueTime - GetMonotonicTime(), 0);
   timespec time = {};
   time.tv_sec = left / 1000000;
   time.tv_nsec = left % 1000000 * 1000;
   return time;
}

PollContainer::PollContainer() : _wakeup(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
   if (!_wakeup.IsOpen()) throw SystemException(SystemErrorCode());
   GetSystemFactory()->CreateSimpleMutex(_lock);
   GetSystemFactory()->CreateCondition(_stepDone);
   _ufds.reserve(Capacity);
   _polled.reserve(Capacity);
   // Entry 0 stays put: it has no row in _fdTable, so RemoveFromContainer never moves or drops it.
   _ufds.push_back({_wakeup.Get(), POLLIN, 0});
}

void PollContainer::BeginStep() {
   _step++;
   _stepDone->Broadcast();
}

// Called without the lock: the poll thread takes it as soon as it wakes up.
void PollContainer::WakeupPoller() {
   eventfd_write(_wakeup.Get(), 1);
}

void PollContainer::AddIoWorker(Ref<IoWorker> const& worker, int64_t number) {
   if (worker->_handle < 0) throw SystemException(EBADF);  // poll() would ignore it for ever
   bool wakeup;
   {
      Guard guard(_lock);
      Insert(worker, number);
      wakeup = std::exchange(_waiting, false);
   }
   if (wakeup) WakeupPoller();
}

void PollContainer::Insert(Ref<IoWorker> const& worker, int64_t number) {
   if (_stopped) throw InvalidStateException("Thread pool shutdown in progress");
   auto [data, isNew] = _fdTable.try_emplace(worker->_handle);
   if (isNew) {
      if (_ufds.size() == Capacity) {
         // Without this the table would keep a row that has no poll entry. The eventfd counts as
         // well, so 8191 descriptors fit.
         _fdTable.erase(data);
         throw FullException();
      }
      data->second.pollEntry = _ufds.size();
      _ufds.push_back({worker->_handle, 0, 0});
   }
   Registration& registration = data->second.For(worker->_events);
   if (registration.worker) throw AlreadyExistsException();
   registration = {worker, number};
   _ufds[data->second.pollEntry].events |= worker->_events;
}

Ref<IoWorker> PollContainer::RemoveFromContainer(FdTable::iterator data, int events) {
   Ref<IoWorker> removed = std::move(data->second.For(events).worker);
   pollfd& entry = _ufds[data->second.pollEntry];
   entry.events &= ~events;
   if (!entry.events) {
      // The last entry fills the gap: when entry 1 of 0 to 3 goes, entry 3 becomes 1, and its row
      // has to say so. If the gap is the last entry itself, this changes nothing.
      _fdTable.at(_ufds.back().fd).pollEntry = data->second.pollEntry;
      entry = _ufds.back();
      _ufds.pop_back();
      _fdTable.erase(data);
   }
   return removed;
}

Ref<IoWorker> PollContainer::RemoveIoWorker(int handle, int events, int64_t number) {
   Ref<IoWorker> removed;
   bool wakeup;
   unsigned step;
   {
      Guard guard(_lock);
      auto data = _fdTable.find(handle);
      if (data != _fdTable.end() && data->second.For(events).worker &&
          data->second.For(events).number == number)
         removed = RemoveFromContainer(data, events);
      // Even when nothing was found, the worker may be in ProcessIo right now, so the wait below
      // is for every caller. A sleeping poll thread has to be woken, or the step might not end for
      // long.
      wakeup = std::exchange(_waiting, false);
      step = _step;
   }
   if (wakeup) WakeupPoller();
   Guard guard(_lock);
   while (step == _step && !_closed) _stepDone->Wait(_lock.Get());
   return removed;
}

void PollContainer::AddTimer(Ref<TimedWorker> const& worker, int64_t number) {
   bool wakeup;
   {
      Guard guard(_lock);
      // After Close nothing would ever let the function go; the timer still counts as pending.
      Ref<TimedWorker> const kept = _closed ? nullptr : worker;
      auto const [timer, isNew] = _timers.emplace(std::pair(worker->_dueTime, number), kept);
      // Only a new earliest timer shortens the sleep. For a later one _waiting must stay set,
      // hence the order, or the next change would wake nobody.
      wakeup = timer == _timers.begin() && std::exchange(_waiting, false);
   }
   if (wakeup) WakeupPoller();
}

bool PollContainer::RemoveTimer(int64_t dueTime, int64_t number) {
   Ref<TimedWorker> removed;
   Guard guard(_lock);
   auto timer = _timers.find({dueTime, number});
   if (timer == _timers.end()) return false;
   removed = std::move(timer->second);
   _timers.erase(timer);
   return true;
}

void PollContainer::TakeReady(int count, RefVector<Worker>& finished) {
   constexpr int Broken = POLLERR | POLLHUP | POLLNVAL;
   // One descriptor can complete both a reader and a writer. With the room reserved, no push_back
   // has to allocate after a registration has left the table.
   _ready.reserve(2 * count);
   finished.reserve(finished.size() + 2 * count);
   for (size_t i = 0; count > 0; i++) {
      int const revents = _polled[i].revents;
      if (!revents) continue;
      count--;
      for (int events : {POLLIN, POLLOUT}) {
         // Looked up anew for each direction, as taking the reader may have erased the row. The
         // eventfd has none and ends here.
         auto data = _fdTable.find(_polled[i].fd);
         if (data == _fdTable.end()) break;
         IoWorker* worker = data->second.For(events).worker.Get();
         if (!worker || !(revents & (events | Broken))) continue;
         _ready.push_back({worker, revents});
         finished.push_back(RemoveFromContainer(data, events));
      }
   }
}

void PollContainer::TakeDueTimers(RefVector<Worker>& finished) {
   if (_timers.empty()) return;
   int64_t const now = GetMonotonicTime();
   while (!_timers.empty() && _timers.begin()->first.first <= now) {
      finished.push_back(_timers.begin()->second);
      _timers.erase(_timers.begin());
   }
}

bool PollContainer::DoPoll(RefVector<Worker>& finished) {
   timespec timeout = {};
   bool limited;
   {
      Guard guard(_lock);
      BeginStep();
      if (_stopped) return false;
      limited = !_timers.empty();
      if (limited) timeout = TimeUntil(_timers.begin()->first.first);
      _polled = _ufds;
      _waiting = true;
   }

   int const count = ppoll(_polled.data(), _polled.size(), limited ? &timeout : nullptr, nullptr);
   SystemErrorCode const error;
   {
      Guard guard(_lock);
      BeginStep();
      _waiting = false;
      if (count > 0) TakeReady(count, finished);
      TakeDueTimers(finished);
   }

   eventfd_t wakeups;
   // Reading sets the counter back to zero; else every later ppoll would return at once.
   if (_polled[0].revents) eventfd_read(_wakeup.Get(), &wakeups);
   for (ReadyIo const& io : _ready) io.worker->ProcessIo(io.revents);
   _ready.clear();
   if (count < 0 && error.GetCode() != EINTR) throw SystemException(error);
   return true;
}

void PollContainer::Stop() {
   {
      Guard guard(_lock);
      _stopped = true;
   }
   WakeupPoller();
}

void PollContainer::Close() {
   FdTable registrations;
   RefVector<TimedWorker> timers;
   Guard guard(_lock);
   BeginStep();
   _closed = true;
   registrations.swap(_fdTable);
   // The keys stay, with null workers, so RemoveTimer still returns true for them. The references
   // go with the locals, after the lock is released.
   for (auto& [key, timer] : _timers) timers.push_back(std::move(timer));
}

}
