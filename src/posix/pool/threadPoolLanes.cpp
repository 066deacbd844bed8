#include <algorithm>
#include <new>
#include <utility>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>

#include "main/logger/unhandledException.h"
#include "posix/pool/threadPool.h"

// Lanes, for a flood of quick requests. What those cost most is memory that goes from processor to
// processor: the connection's, in the kernel too, and that of the queue. So the readers are dealt
// out to lanes, one for each processor. A lane's driver collects its events and runs their
// completions, what these schedule and what they register, and passes no common lock.
//
// To the rest of the pool a driver is a worker with one long task, and an open lane takes up the
// room of one I/O item. Each tick the poll thread replaces drivers that have got stuck, and closes
// all lanes if somebody needs their room.
namespace Tavrik::System {

static constinit thread_local Lane* sLane = nullptr;
static constinit thread_local ThreadPoolPosix const* sDrivingFor = nullptr;

bool ThreadPoolPosix::KeepInLane(Ref<Worker>& item, Ref<Worker>& earlier) const {
   return IsDriving() && sLane->Keep(item, earlier);
}

bool ThreadPoolPosix::IsDriving() const {
   return sDrivingFor == this;
}

// A listener in a lane would have its driver serve every new connection.
int ThreadPoolPosix::ChooseLane(IoWorker const& worker, int followed) const {
   if (!_areLanesOpen || !worker.IsReader()) return PollContainer::kNoLane;
   if (!IsDriving()) return PollContainer::kAnyLane;
   int const own = sLane - _lanes.data();
   bool const follows = followed != PollContainer::kNoLane && followed != own;
   if (follows) return followed % _lanes.size();  // it may be that of an earlier pool
   return sLane->TakeDiversion().value_or(own);
}

void IoTicket::FollowThisThread() {
   int const lane = sDrivingFor ? sLane - sDrivingFor->_lanes.data() : PollContainer::kNoLane;
   _followed.store(lane, std::memory_order_relaxed);
}

// As a task.
void ThreadPoolPosix::EnterLane(Lane& lane) {
   Guard guard(_workLock);
   if (!_areLanesOpen || !lane.Enter()) return;
   sLane = &lane;
   sDrivingFor = this;
}

// Nobody can wake a driver who waits, so he doesn't for long.
void ThreadPoolPosix::DriveLane(WorkerThread& self) {
   constexpr int kPatience = 5;  // milliseconds
   if (!IsDriving()) return;
   Finally leave([] { sDrivingFor = nullptr; });
   for (Ref<Worker> item; sLane->Next(self.collected, item); item.Reset()) {
      if (item) {
         self.label = item->_label;
         RunItem(*item);
         continue;
      }
      try {
         _poller->PollLane(sLane - _lanes.data(), self.collected, kPatience);
      } catch (...) {
         Service::LogUnhandledException(_logger, "Poller");
         Guard guard(_workLock);
         CloseLanes();
      }
   }
   Guard guard(_workLock);
   QueueCollected(self.collected);
}

bool ThreadPoolPosix::HasRoom(ThreadLabel label, int items) const {
   return _currentThreads[int(label)] + items <= _settings[label].realMax;
}

// A group that is full of quick items has room enough.
bool ThreadPoolPosix::IsShortOfRoom() const {
   constexpr int kQuickItemsPerTick = 5;
   return std::ranges::any_of(_workQueue.GetOrder(), [this](ThreadLabel label) {
      bool const isFull = label != ThreadLabel::Tick && !HasRoom(label, 1);
      return _workQueue.Has(label) && (isFull || _totalWorking == _numThreadsRunning) &&
             _takenSinceTick[int(label)] < kQuickItemsPerTick;
   });
}

void ThreadPoolPosix::SteerLanes(int64_t now) try {
   if (now - _lastTick < Pace::kTick) return;
   if (_areLanesOpen && IsShortOfRoom()) CloseLanes();
   _lastTick = now;
   _takenSinceTick = {};
   for (Lane& lane : _lanes)
      if (_areLanesOpen && lane.IsStalled(now - Pace::kTick)) ReplaceDriver(lane);

   std::optional<int64_t> const period = _lanePolicy.EndPeriod(now);
   if (!period) return;
   int64_t const missed = _poller->TakeMissedByLanes();
   if (_areLanesOpen)
      JudgeLanes(missed, *period);
   else if (_lanePolicy.IsWorthATry(_pace, missed, *period))
      OpenLanes();
} catch (std::bad_alloc const&) {  // there is a lane without a driver
   CloseLanes();
}

void ThreadPoolPosix::JudgeLanes(int64_t missed, int64_t period) {
   std::array<Lane::Tally, kMaxLanes> buffer;
   std::span const tallies(buffer.data(), _lanes.size());
   std::ranges::transform(_lanes, tallies.begin(), [this](Lane& lane) { return TakeTally(lane); });
   if (!_lanePolicy.Pays(tallies, missed, period, _workQueue.CheckForBacklog()))
      return CloseLanes();
   if (auto const move = LanePolicy::Balance(tallies))
      _lanes[move->from].Divert(move->registrations, move->to);
}

Lane::Tally ThreadPoolPosix::TakeTally(Lane& lane) {
   Lane::Tally const tally = lane.TakeTally();
   _statistics.workItems += tally.events;
   _statistics.workPushes += tally.passes;
   return tally;
}

void ThreadPoolPosix::OpenLanes() {
   int const count = _lanes.size();
   bool const fits =
      HasRoom(ThreadLabel::Io, count + 1) && count < _settings[ThreadLabel::Task].realMax;
   if (!fits || _shuttingDown) return;
   _areLanesOpen = true;
   _lanePolicy.Opened();
   _currentThreads[int(ThreadLabel::Io)] += count;
   for (Lane& lane : _lanes) CallDriver(lane);
}

void ThreadPoolPosix::CloseLanes() {
   if (!_areLanesOpen.exchange(false)) return;
   _lanePolicy.Closed();
   _currentThreads[int(ThreadLabel::Io)] -= _lanes.size();
   for (Lane& lane : _lanes) {
      DismissDriver(lane);
      lane.MoveItems(_workQueue);
      TakeTally(lane);
   }
}

void ThreadPoolPosix::CallDriver(Lane& lane) {
   _workQueue.Push(new RegularWork([this, &lane] { EnterLane(lane); }));
}

// The items wait for the next driver: in the queue they would wake many workers, who would take the
// other drivers' processors. But they must not block one after the other.
void ThreadPoolPosix::ReplaceDriver(Lane& lane) {
   CallDriver(lane);
   DismissDriver(lane);
   if (!lane.HasMadeProgress()) lane.MoveItems(_workQueue);
   if (!HasRoom(ThreadLabel::Io, 0)) CloseLanes();
}

// He may be at his last item for long, and from now on counts in the group of that.
void ThreadPoolPosix::DismissDriver(Lane& lane) {
   if (lane.Vacate() != ThreadLabel::Io) return;
   _currentThreads[int(ThreadLabel::Task)]--;
   _currentThreads[int(ThreadLabel::Io)]++;
}

}
