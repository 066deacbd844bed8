/*
 * Implements the poll interface for tests with one map of watches, for descriptors and timers
 * alike. The interface's functions add and remove entries under the lock; Run copies the map,
 * waits in poll() without the lock and calls what is ready. An eventfd among the waits cuts the
 * wait short when a watch is added. Timers run only through FireTimers.
 */
#pragma once

#include <poll.h>
#include <sys/eventfd.h>

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include <tavrik/lib/qudbPoll.h>

#include "posix/descriptor.h"

namespace Tavrik::Qudb {

// For tests: a poll object over poll(). Registrations stay in force. Its functions run on the
// thread that calls Run or RunUntil, or after Start on threads of its own. It must outlive its
// users.
class TestPoll : public IQudbPoll {
public:
   using Clock = std::chrono::steady_clock;

   TestPoll()
      : IQudbPoll{
           [](IQudbPoll* poll) { ++Of(poll).references; },
           [](IQudbPoll* poll) { --Of(poll).references; },
           [](IQudbPoll* poll, int flags, QudbPollFn fn, void* data, int fd) {
              return Of(poll).Add({flags, fn, data, fd});
           },
           [](IQudbPoll* poll, int flags, QudbPollFn fn, void* data) {
              Of(poll).Remove(flags, fn, data);
           },
           [](IQudbPoll* poll, QudbPollFn fn, void* data, uint32_t) {
              return Of(poll).Add({kTimer, fn, data, -1});
           },
           [](IQudbPoll* poll, QudbPollFn fn, void* data) { Of(poll).Remove(kTimer, fn, data); }} {}
   ~TestPoll() { Stop(); }

   std::atomic<int> references = 0;
   std::atomic<bool> refusing = false;  // Register gives -1
   std::atomic<int> refusals = 0;

   size_t Registrations() {
      std::lock_guard const guard(_lock);
      return _watches.size();
   }

   // Waits at most so long, and runs what is ready. Returns the number of calls.
   int Run(int timeoutMs = 0) {
      auto const watches = Snapshot();
      std::vector<pollfd> waits = {{_changed.Get(), POLLIN, 0}};
      for (auto const& [serial, watch] : watches) {
         // Timers come through here too, with descriptor -1: poll() skips negative descriptors and
         // reports no events for them, so Run never calls a timer.
         waits.push_back({watch.fd, short(watch.flags == QUDB_POLL_READ ? POLLIN : POLLOUT), 0});
      }
      if (poll(waits.data(), waits.size(), timeoutMs) <= 0) return 0;
      int calls = 0;
      // Starts at the entry for _changed, so the increment before each use pairs every watch with
      // its own entry.
      auto wait = waits.begin();
      for (auto const& [serial, watch] : watches) calls += (++wait)->revents && Call(serial, watch);
      return calls;
   }

   // False when it doesn't come true in time.
   template <class Condition>
   bool RunUntil(Condition condition, Clock::duration limit = std::chrono::seconds(30)) {
      // The condition is tested before each Run, so one that holds already runs nothing. Short
      // slices let it notice changes made by other threads.
      for (auto const end = Clock::now() + limit; !condition(); Run(kSliceMs)) {
         if (Clock::now() > end) return false;
      }
      return true;
   }

   // Timers run only when the test says so.
   void FireTimers() {
      // Walks a copy without the lock, so a timer's function may add or remove watches.
      for (auto const& [serial, watch] : Snapshot()) {
         if (watch.flags == kTimer) Call(serial, watch);
      }
   }

   void Start(int threads = 1) {
      for (int i = 0; i < threads; ++i) {
         // With several threads, the same function may run on two of them at once, as each takes
         // its own copy of the watches.
         _threads.emplace_back([this](std::stop_token stop) {
            while (!stop.stop_requested()) Run(kSliceMs);
         });
      }
   }
   // Waits for the functions that are running.
   void Stop() { _threads.clear(); }

private:
   static constexpr int kTimer = 0;
   static constexpr int kSliceMs = 5;

   struct Watch {
      int flags;
      QudbPollFn fn;
      void* data;
      int fd;
   };

   static TestPoll& Of(IQudbPoll* poll) { return *static_cast<TestPoll*>(poll); }

   int Add(Watch watch) {
      if (refusing) return ++refusals, -1;
      std::lock_guard const guard(_lock);
      _watches.emplace(++_lastSerial, watch);
      eventfd_write(_changed.Get(), 1);
      return 0;
   }
   void Remove(int flags, QudbPollFn fn, void* data) {
      std::lock_guard const guard(_lock);
      // Takes out every watch that matches, and doesn't wait for a function that is already
      // running.
      std::erase_if(_watches, [&](auto const& item) {
         return item.second.flags == flags && item.second.fn == fn && item.second.data == data;
      });
   }
   std::map<uint64_t, Watch> Snapshot() {
      std::lock_guard const guard(_lock);
      // Resets the eventfd under the lock that Add holds while it writes. An addition is therefore
      // either in this copy or makes the eventfd readable again.
      eventfd_t changes;
      eventfd_read(_changed.Get(), &changes);
      return _watches;
   }
   bool Call(uint64_t serial, Watch const& watch) {
      // An earlier call of the same round may have removed this watch. The lock ends with the if
      // statement, so the function can use the poll object itself.
      if (std::lock_guard const guard(_lock); !_watches.contains(serial)) return false;
      watch.fn(watch.data);
      return true;
   }

   System::Descriptor const _changed{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
   std::mutex _lock;
   std::map<uint64_t, Watch> _watches;
   uint64_t _lastSerial = 0;
   std::vector<std::jthread> _threads;
};

}
