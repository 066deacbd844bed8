#include "posix/pool/pollContainer.h"

#include <poll.h>
#include <sched.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

// The kernel keeps the sets of descriptors (epoll). So a pass costs what is ready, not what is
// registered, and a registration reaches the poll thread while it sleeps, without waking it up.
// There is a set for each direction, so that the two registrations of a descriptor have nothing to
// do with each other; each is reported once. Everything else that concerns the poll thread rings
// its alarm.
namespace Tavrik::System {

// What an event belongs to: a registration's key below its number, or one of these.
constexpr uint64_t kAlarmEvent = -1, kWritersEvent = -2;
// So many descriptors a pass and a direction: the first completions need not wait for the last.
constexpr int kMaxEvents = 256;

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
     _events(2 * kMaxEvents) {
   for (auto [fd, id] : {std::pair(_alarm.Get(), kAlarmEvent), {_writers.Get(), kWritersEvent}})
      if (int error = Control(_readers, EPOLL_CTL_ADD, fd, EPOLLIN, id))
         throw SystemException(error);
   GetSystemFactory()->CreateSimpleMutex(_lock);
   GetSystemFactory()->CreateCondition(_ioDone);
}

uint32_t PollContainer::KeyOf(int handle, int events) {
   return uint32_t(handle) << 1 | (events == POLLOUT);
}

int PollContainer::Watch(int operation, Registration const& registration) {
   IoWorker const& worker = *registration.worker;
   uint64_t const id = uint64_t(registration.number) << 32 | KeyOf(worker._handle, worker._events);
   return Control(worker._events == POLLIN ? _readers : _writers, operation, worker._handle,
                  worker._events | EPOLLONESHOT, id);
}

bool PollContainer::AddIoWorker(Ref<IoWorker> const& worker, int64_t number) {
   Registration const registration = {worker, number};
   {
      Guard guard(_lock);
      Insert(registration);
   }
   // The rest goes without the lock, which the poll thread needs as soon as the descriptor is
   // ready.
   bool done = worker->TryIo();
   int error = done ? 0 : Watch(EPOLL_CTL_MOD, registration);
   if (error == ENOENT) {  // the descriptor is new here
      done = worker->TryFirstIo();
      error = done ? 0 : Watch(EPOLL_CTL_ADD, registration);
   }
   if (done) {
      Guard guard(_lock);
      auto const found = Find(worker->_handle, worker->_events, number);
      return found != _fdTable.end() && Remove(found);
   }
   if (error)
      HandleUnwatchable(registration, error);
   else
      worker->_isWatched = true;
   return false;
}

void PollContainer::HandleUnwatchable(Registration const& registration, int error) {
   IoWorker const& worker = *registration.worker;
   Guard guard(_lock);
   auto const found = Find(worker._handle, worker._events, registration.number);
   if (found == _fdTable.end()) return;
   if (error == EPERM) {
      Take(found, worker._events);  // a file: it is always ready
   } else if (error == EBADF) {
      Take(found, POLLNVAL);
   } else {
      Remove(found);
      throw SystemException(error);
   }
   SetAlarm();
}

void PollContainer::Insert(Registration const& registration) {
   if (_stopped) throw InvalidStateException("Thread pool shutdown in progress");
   uint32_t const key = KeyOf(registration.worker->_handle, registration.worker->_events);
   if (auto const found = _fdTable.find(key); found != _fdTable.end()) {
      bool const underWay = !found->second.worker->_isWatched;
      if (underWay || !Watch(EPOLL_CTL_MOD, found->second)) throw AlreadyExistsException();
      // The descriptor was closed while it was registered, and this is a new one with its number.
      Take(found, POLLNVAL);
      SetAlarm();
   }
   bool const isNew = !_fdTable.contains(key ^ 1);
   if (isNew && _fdCount == kCapacity - 1) throw FullException();
   _fdTable.emplace(key, registration);
   _fdCount += isNew;
   if (!std::exchange(_willCheck, true))
      InsertTimer(GetMonotonicTime() + kCheckInterval, MakeNumber(), nullptr);
}

PollContainer::FdTable::iterator PollContainer::Find(int handle, int events, int64_t number) {
   auto const found = _fdTable.find(KeyOf(handle, events));
   bool const same = found != _fdTable.end() && found->second.number == number;
   return same ? found : _fdTable.end();
}

Ref<IoWorker> PollContainer::Remove(FdTable::iterator registration) {
   Ref<IoWorker> worker = std::move(registration->second.worker);
   if (!_fdTable.contains(registration->first ^ 1)) _fdCount--;
   _fdTable.erase(registration);
   return worker;
}

void PollContainer::Take(FdTable::iterator registration, int revents) {
   _ready.push_back({registration->second, revents});
   Remove(registration);
}

Ref<IoWorker> PollContainer::RemoveIoWorker(int handle, int events, int64_t number) {
   Guard guard(_lock);
   for (FdTable::iterator found; (found = Find(handle, events, number)) != _fdTable.end();) {
      if (found->second.worker->_isWatched) return Remove(found);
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
   // It may be one of those that the poll thread is working on.
   for (unsigned const pass = _pass; _processing && pass == _pass;) _ioDone->Wait(_lock.Get());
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
   if (_stopped || !_ready.empty())
      time = 1;
   else if (!_timers.empty())
      time = std::max<int64_t>(_timers.begin()->first.first, 1);
   itimerspec alarm = {};
   alarm.it_value.tv_sec = time / 1000000;
   alarm.it_value.tv_nsec = time % 1000000 * 1000;
   timerfd_settime(_alarm.Get(), TFD_TIMER_ABSTIME, &alarm, nullptr);
}

bool PollContainer::DoPoll(RefVector<Worker>& finished) {
   int const count = WaitForEvents();
   bool alarm;
   {
      Guard guard(_lock);
      if (_stopped) return false;
      alarm = TakeEvents(count);
      finished.reserve(_ready.size());  // nothing fails once they are taken
      _batch.swap(_ready);
      _processing = true;
   }
   for (auto const& [registration, revents] : _batch) {
      registration.worker->ProcessIo(revents);
      finished.push_back(registration.worker);
   }
   _batch.clear();

   Guard guard(_lock);
   _processing = false;
   _pass++;
   _ioDone->Broadcast();
   if (alarm) {
      TakeDueTimers(finished);
      SetAlarm();
   }
   return true;
}

// One processor alone has better things to do than to look out for events. Those that the process
// may not use don't count.
static bool HasOtherProcessors() {
   cpu_set_t allowed;
   return sched_getaffinity(0, sizeof(allowed), &allowed) != 0 || CPU_COUNT(&allowed) > 1;
}

// Falling asleep and being woken takes longer than many a request. So while events come closely,
// the thread looks for the next ones a little before it sleeps.
int PollContainer::WaitForReaders() {
   constexpr int64_t kSleepless = 50, kShortWait = 200;  // microseconds
   static bool const mayLook = HasOtherProcessors();
   int64_t const begin = GetMonotonicTime();
   int count = 0;
   if (IsBusy()) {
      while (count == 0 && GetMonotonicTime() - begin < kSleepless) {
         for (int i = 0; i < 20; i++) __builtin_ia32_pause();
         count = epoll_wait(_readers.Get(), _events.data(), kMaxEvents, 0);
      }
      BookLook(count != 0);
   }
   if (count == 0) {
      _isBusy.store(false, std::memory_order_relaxed);
      count = epoll_wait(_readers.Get(), _events.data(), kMaxEvents, -1);
   }
   bool const isClose = mayLook && GetMonotonicTime() - begin < kShortWait;
   if (isClose && _waitsToSleep > 0) _waitsToSleep--;
   _isBusy.store(isClose && _waitsToSleep == 0, std::memory_order_relaxed);
   return count;
}

// A steady trickle of events comes just too late each time. Looking out for it would cost more than
// waking up does, so the more often that was in vain, the longer it is left alone.
void PollContainer::BookLook(bool wasWorthIt) {
   constexpr int kLongestPause = 127;
   _pause = wasWorthIt ? _pause / 2 : std::min(2 * _pause + 1, kLongestPause);
   _waitsToSleep = wasWorthIt ? 0 : _pause;
}

// Returns the number of events.
int PollContainer::WaitForEvents() {
   int count = WaitForReaders();
   if (count < 0) {
      SystemErrorCode const error;
      if (error.GetCode() == EINTR) return 0;
      throw SystemException(error);
   }
   auto const end = _events.begin() + count;
   if (std::any_of(_events.begin(), end,
                   [](auto& event) { return event.data.u64 == kWritersEvent; }))
      count += std::max(epoll_wait(_writers.Get(), &*end, kMaxEvents, 0), 0);
   return count;
}

// Returns whether the alarm is among the events.
bool PollContainer::TakeEvents(int count) {
   bool alarm = false;
   for (int i = 0; i < count; i++) {
      uint64_t const id = _events[i].data.u64;
      if (id == kAlarmEvent) alarm = true;
      auto const found = _fdTable.find(uint32_t(id));
      // Otherwise it was cancelled, and perhaps registered anew, since the event was reported.
      if (found != _fdTable.end() && uint32_t(found->second.number) == id >> 32)
         Take(found, _events[i].events);
   }
   return alarm;
}

void PollContainer::TakeDueTimers(RefVector<Worker>& finished) {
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
   for (auto const& [key, registration] : _fdTable) all.push_back({int(key >> 1), 0, 0});
   poll(all.data(), all.size(), 0);
   for (pollfd const& entry : all)
      for (int events : {POLLIN, POLLOUT})
         if (auto found = _fdTable.find(KeyOf(entry.fd, events));
             (entry.revents & POLLNVAL) && found != _fdTable.end())
            Take(found, POLLNVAL);
}

void PollContainer::Stop() {
   Guard guard(_lock);
   _stopped = true;
   SetAlarm();
}

void PollContainer::Close() {
   FdTable registrations;
   std::vector<ReadyIo> ready;
   RefVector<TimedWorker> timers;
   Guard guard(_lock);
   _closed = true;
   registrations.swap(_fdTable);
   ready.swap(_ready);
   for (auto& [key, timer] : _timers) timers.push_back(std::move(timer));
}

}
