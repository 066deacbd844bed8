#pragma once

#include <sys/epoll.h>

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
#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

// What one poll thread waits for: descriptors and timers. Other threads add and remove while it
// waits, without disturbing it, and what is idle costs nothing.
class PollContainer : public ObjectImpl {
public:
   // Entries for descriptors; one is the container's own.
   static constexpr int kCapacity = 8192;
   // So long after a new registration comes the search for descriptors that have been closed.
   static constexpr int64_t kCheckInterval = 1000000;

   PollContainer();

   // Names one registration or timer.
   int64_t MakeNumber() { return ++_lastNumber; }

   // Returns whether the worker has been able to do its I/O at once: DoPoll will not return it
   // then. Throws InvalidStateException after Stop, AlreadyExistsException when the descriptor has
   // a registration for that direction, and FullException.
   bool AddIoWorker(Ref<IoWorker> const& worker, int64_t number);
   // Returns the worker when it was still pending, and then DoPoll will not. In any case the poll
   // thread has done with the worker's descriptor. Not for the poll thread itself.
   Ref<IoWorker> RemoveIoWorker(int handle, int events, int64_t number);

   void AddTimer(Ref<TimedWorker> const& worker, int64_t number);
   // True when the timer was pending: DoPoll will not return it.
   bool RemoveTimer(int64_t dueTime, int64_t number);

   // One pass of the poll thread: waits until something is ready, does the I/O, and appends what
   // has finished: descriptors first, then timers in the order of their due times. False after
   // Stop.
   bool DoPoll(RefVector<Worker>& finished);
   // Whether events follow one another so closely that sleeping in between doesn't pay.
   bool IsBusy() const { return _isBusy.load(std::memory_order_relaxed); }
   // Ends the current pass and all later ones.
   void Stop();
   // After the last pass: lets go of all that is still pending. Removing goes on working.
   void Close();

private:
   struct Registration {
      Ref<IoWorker> worker;
      int64_t number;
   };
   using FdTable = std::unordered_map<uint32_t, Registration>;  // by KeyOf
   struct ReadyIo {
      Registration registration;
      int revents;
   };

   static uint32_t KeyOf(int handle, int events);

   // Has the kernel report the registration. Returns the error number.
   int Watch(int operation, Registration const& registration);
   void HandleUnwatchable(Registration const& registration, int error);
   int WaitForReaders();
   void BookLook(bool wasWorthIt);
   int WaitForEvents();

   // With _lock held.
   void Insert(Registration const& registration);
   FdTable::iterator Find(int handle, int events, int64_t number);
   Ref<IoWorker> Remove(FdTable::iterator registration);
   void Take(FdTable::iterator registration, int revents);
   void InsertTimer(int64_t dueTime, int64_t number, Ref<TimedWorker> const& worker);
   void SetAlarm();
   bool TakeEvents(int count);
   void TakeDueTimers(RefVector<Worker>& finished);
   void FindClosedDescriptors();

   // The kernel's sets. That of the writers is a member of the other one.
   Descriptor const _readers;
   Descriptor const _writers;
   Descriptor const _alarm;
   std::atomic<int64_t> _lastNumber = 0;

   Ref<Mutex> _lock;
   bool _stopped = false;
   bool _closed = false;
   FdTable _fdTable;
   int _fdCount = 0;
   std::vector<ReadyIo> _ready;  // has left the table, for the poll thread
   // By due time and number. An empty one stands for FindClosedDescriptors.
   std::map<std::pair<int64_t, int64_t>, Ref<TimedWorker>> _timers;
   bool _willCheck = false;

   bool _processing = false;  // the poll thread does I/O,
   unsigned _pass = 0;        // for this time
   Ref<Condition> _ioDone;

   std::atomic<bool> _isBusy = false;  // set by the poll thread
   // The poll thread's own.
   int _pause = 0;         // so many short waits follow a look-out in vain,
   int _waitsToSleep = 0;  // and these are left of them
   std::vector<epoll_event> _events;
   std::vector<ReadyIo> _batch;
};

}
