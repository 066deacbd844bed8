#pragma once

#include <sys/epoll.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>

#include "posix/descriptor.h"
#include "posix/pool/fdTable.h"
#include "posix/pool/threadPoolHelper.h"
#include "posix/thread/briefLock.h"

namespace Tavrik::System {

// What a pool waits for: descriptors and timers. Any number of threads may wait at once; each event
// reaches one of them, the one that began to wait last. Others add and remove meanwhile, without
// disturbing them, and what is idle costs nothing.
//
// A descriptor that is read again and again may be put into a lane. While the lanes are apart, only
// PollLane reports it.
class PollContainer : public ObjectImpl {
public:
   // Entries for descriptors; one is the container's own.
   static constexpr int kCapacity = 8192;
   // So long after a new registration comes the search for descriptors that have been closed.
   static constexpr int64_t kCheckInterval = 1000000;
   // Instead of a lane's index. The second: where the descriptor was last, or else the next in
   // turn.
   static constexpr int kNoLane = FdTable::kNoLane, kAnyLane = -2;

   explicit PollContainer(int lanes = 0);

   // Each names one registration, or one timer.
   static int64_t MakeNumber();
   int64_t MakeTimerNumber() { return ++_lastTimerNumber; }

   // Returns whether the worker has been able to do its I/O at once: no pass will return it
   // then. Throws InvalidStateException after Stop, AlreadyExistsException when the descriptor has
   // a registration for that direction, and FullException.
   bool AddIoWorker(Ref<IoWorker> const& worker, int64_t number, int lane = kNoLane);
   // Returns the worker when it was still pending, and then no pass will. In any case no
   // thread touches the worker's descriptor or buffer any more. Not from within a pass.
   Ref<IoWorker> RemoveIoWorker(int handle, int events, int64_t number);

   void AddTimer(Ref<TimedWorker> const& worker, int64_t number);
   // True when the timer was pending: TakeDueTimers will not return it.
   bool RemoveTimer(int64_t dueTime, int64_t number);

   // One pass: waits until something is ready, does the I/O, and appends what has finished. A
   // negative time means no limit.
   void DoPoll(RefVector<Worker>& finished, int milliseconds = -1);
   // Has to follow every DoPoll. Appends the timers that have ended it, in the order of their due
   // times.
   void TakeDueTimers(RefVector<Worker>& finished);
   // From the first call to the second, no DoPoll waits.
   void Interrupt();
   void Resume();

   // A pass over one lane. Nothing but its readers ends the wait early.
   void PollLane(int lane, RefVector<Worker>& finished, int milliseconds);
   // For one thread only. Joining them again may fail for want of memory: then it has to be
   // repeated.
   void SetLanesApart(bool apart);
   bool AreLanesApart() const { return _areLanesApart; }
   // The events since the last call that a lane could have had, but had not.
   int64_t TakeMissedByLanes() { return _missedByLanes.exchange(0); }

   // Ends the current passes and all later ones.
   void Stop();
   // After the last pass: lets go of all that is still pending. Removing goes on working.
   void Close();

private:
   Descriptor const& GetSet(int events, int lane) const;
   // Has the kernel report the registration. Returns the error number.
   int Watch(int operation, IoWorker const& worker, int64_t number, int lane);
   int Insert(FdTable::Entry& entry, Ref<IoWorker> const& worker, int64_t number, int& lane);
   int StartAnew(FdTable::Entry& entry, IoWorker const& worker);
   void Displace(FdTable::Entry& entry, int events);
   Ref<IoWorker> Withdraw(FdTable::Entry& entry, int events, int64_t number);
   void ReportUnwatchable(IoWorker const& worker, int64_t number, int revents);
   void PlanCheck();

   void Collect(int set, RefVector<Worker>& finished, int milliseconds);
   void Process(epoll_event const& event, RefVector<Worker>& finished);
   void CollectUnreported(RefVector<Worker>& finished);
   void CollectClosed(RefVector<Worker>& finished);

   // With _lock held.
   void InsertTimer(int64_t dueTime, int64_t number, Ref<TimedWorker> const& worker);
   void SetAlarm();

   // The kernel's sets. The others are members of the first one: the lanes, unless they are apart.
   Descriptor const _readers;
   Descriptor const _writers;
   std::vector<Descriptor> _lanes;
   bool _areLanesApart = true;
   Descriptor const _alarm;
   Descriptor const _bell;  // readable while no pass is to wait
   std::atomic<bool> _stopped = false;
   std::atomic<bool> _willCheck = false;
   FdTable _fdTable{kCapacity - 1};

   alignas(64) std::atomic<int64_t> _lastTimerNumber = 0;
   std::atomic<unsigned> _lastLane = 0;
   std::atomic<int64_t> _missedByLanes = 0;
   std::atomic<bool> _alarmRang = false;

   // Guards all that follows. It may be taken under the lock of a descriptor.
   BriefLock _lock;
   bool _closed = false;
   // By due time and number. An empty one stands for CollectClosed.
   std::map<std::pair<int64_t, int64_t>, Ref<TimedWorker>> _timers;
   // What the kernel will not report, for the next pass.
   std::vector<epoll_event> _unwatchable;
   RefVector<IoWorker> _displaced;
   bool _isCheckDue = false;
};

}
