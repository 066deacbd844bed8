#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>

#include "posix/descriptor.h"
#include "posix/threadPoolHelper.h"

namespace Tavrik::System {

// What one poll thread waits for: descriptors and timers. Other threads add and cancel; the poll
// thread takes what is ready. No foreign code runs under the lock.
//
// The poll thread goes through steps: it waits in poll() with a copy of the set, then it does the
// I/O of what was ready. Each step begins under the lock, and what it uses of a descriptor is
// settled there. So whoever has taken a registration out need only wait for the end of the current
// step to know that nobody uses the descriptor any more.
class PollContainer : public ObjectImpl {
public:
   // Entries of the poll set. The first one wakes the poll thread.
   static constexpr size_t Capacity = 8192;

   PollContainer();

   // Names one registration or timer.
   int64_t MakeNumber() { return ++_lastNumber; }

   // Throws InvalidStateException after Stop, AlreadyExistsException when the descriptor has a
   // registration for that direction, and FullException.
   void AddIoWorker(Ref<IoWorker> const& worker, int64_t number);
   // Returns the worker when it was still pending, and then DoPoll will not. In any case the poll
   // thread has done with the registration's descriptor. Not for the poll thread before Close.
   Ref<IoWorker> RemoveIoWorker(int handle, int events, int64_t number);

   void AddTimer(Ref<TimedWorker> const& worker, int64_t number);
   // True when the timer was pending: DoPoll will not return it.
   bool RemoveTimer(int64_t dueTime, int64_t number);

   // One pass of the poll thread: waits until something is ready, does the I/O, and appends what
   // has finished: descriptors first, then timers in the order of their due times. False after
   // Stop. What it has appended before it throws has finished as well.
   bool DoPoll(RefVector<Worker>& finished);
   // Ends the current pass and all later ones.
   void Stop();
   // After the last pass: lets go of all that is still pending. Removing goes on working.
   void Close();

private:
   struct Registration {
      Ref<IoWorker> worker;
      int64_t number = 0;
   };
   struct FdData {
      size_t pollEntry;
      Registration reader, writer;

      Registration& For(int events) { return events == POLLIN ? reader : writer; }
   };
   using FdTable = std::unordered_map<int, FdData>;
   struct ReadyIo {
      IoWorker* worker;
      int revents;
   };

   void BeginStep();
   void WakeupPoller();
   void Insert(Ref<IoWorker> const& worker, int64_t number);
   Ref<IoWorker> RemoveFromContainer(FdTable::iterator data, int events);
   void TakeReady(int count, RefVector<Worker>& finished);
   void TakeDueTimers(RefVector<Worker>& finished);

   Descriptor const _wakeup;
   std::atomic<int64_t> _lastNumber = 0;

   Ref<Mutex> _lock;
   Ref<Condition> _stepDone;
   unsigned _step = 0;
   bool _waiting = false;  // the poll thread may sleep and has not been woken yet
   bool _stopped = false;
   bool _closed = false;
   std::vector<pollfd> _ufds;
   FdTable _fdTable;
   std::map<std::pair<int64_t, int64_t>, Ref<TimedWorker>> _timers;  // by due time and number

   // The poll thread's own.
   std::vector<pollfd> _polled;
   std::vector<ReadyIo> _ready;
};

}
