#pragma once

#include <sys/epoll.h>

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>

#include "posix/descriptor.h"
#include "posix/pool/briefLock.h"
#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

// What a pool waits for: descriptors and timers. Any number of threads may wait at once; each event
// reaches one of them, the one that began to wait last. Others add and remove meanwhile, without
// disturbing them, and what is idle costs nothing.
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
   // Returns the worker when it was still pending, and then DoPoll will not. In any case no
   // thread touches the worker's descriptor or buffer any more. Not from within DoPoll.
   Ref<IoWorker> RemoveIoWorker(int handle, int events, int64_t number);

   void AddTimer(Ref<TimedWorker> const& worker, int64_t number);
   // True when the timer was pending: TakeDueTimers will not return it.
   bool RemoveTimer(int64_t dueTime, int64_t number);

   // One pass: waits until something is ready, does the I/O, and appends what has finished. A
   // negative time means no limit. False after Stop.
   bool DoPoll(RefVector<Worker>& finished, int milliseconds = -1);
   // Has to follow every pass. Appends the timers that have ended it, in the order of their due
   // times.
   void TakeDueTimers(RefVector<Worker>& finished);
   // From the first call to the second, no pass waits.
   void Interrupt();
   void Resume();
   // Ends the current passes and all later ones.
   void Stop();
   // After the last pass: lets go of all that is still pending. Removing goes on working.
   void Close();

private:
   struct Registration {
      Ref<IoWorker> worker;  // null: none
      int64_t number = 0;
   };
   // By descriptor, as the kernel's own table: for reading and for writing.
   using FdTable = std::vector<std::array<Registration, 2>>;
   struct ReadyIo {
      Registration registration;
      int revents;
   };
   using Batch = std::vector<ReadyIo>;

   // Has the kernel report the registration. Returns the error number.
   int Watch(int operation, IoWorker const& worker, int64_t number);
   void HandleUnwatchable(IoWorker const& worker, int64_t number, int error);
   int WaitForEvents(epoll_event* events, int milliseconds);

   // With _lock held.
   bool Insert(Ref<IoWorker> const& worker, int64_t number);
   Registration* Find(int handle, int events);
   Registration* Find(int handle, int events, int64_t number);
   Ref<IoWorker> Remove(Registration& registration);
   void Take(Registration& registration, int revents);
   bool IsBeingProcessed(int64_t number) const;
   void InsertTimer(int64_t dueTime, int64_t number, Ref<TimedWorker> const& worker);
   void SetAlarm();
   void TakeEvents(std::span<epoll_event const> events);
   void FindClosedDescriptors();

   // The kernel's sets. That of the writers is a member of the other one.
   Descriptor const _readers;
   Descriptor const _writers;
   Descriptor const _alarm;
   Descriptor const _bell;  // readable while no pass is to wait
   std::atomic<bool> _alarmRang = false;

   alignas(64) std::atomic<int64_t> _lastNumber = 0;
   BriefLock _lock;
   bool _stopped = false;
   bool _closed = false;
   FdTable _fdTable;
   int _fdCount = 0;
   Batch _ready;  // has left the table, for the next pass
   // By due time and number. An empty one stands for FindClosedDescriptors.
   std::map<std::pair<int64_t, int64_t>, Ref<TimedWorker>> _timers;
   bool _willCheck = false;

   std::list<Batch> _processing;  // a pass does their I/O
   std::list<Batch> _spare;       // keep their memory
   std::condition_variable _ioDone;
};

}
