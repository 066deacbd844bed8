#include <algorithm>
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
// To the rest of the pool a driver is a worker with one long item, who takes up room in both
// groups. Each tick the poll thread replaces drivers that have got stuck, and closes all lanes if
// somebody needs their room.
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
int ThreadPoolPosix::ChooseLane(IoWorker const& worker) const {
   if (!_areLanesOpen || !worker.IsReader()) return PollContainer::kNoLane;
   if (!IsDriving()) return PollContainer::kAnyLane;
   return sLane->TakeDiversion().value_or(sLane - _lanes.data());
}

// As an item of the group Io.
void ThreadPoolPosix::EnterLane(Lane& lane) {
   Guard guard(_workLock);
   if (!_areLanesOpen) return;
   if (!HasRoom(ThreadLabel::Task, 1)) return CloseLanes();
   if (!lane.Enter()) return;
   _currentThreads[int(ThreadLabel::Task)]++;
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

bool ThreadPoolPosix::IsShortOfRoom() const {
   auto lacksRoom = [this](ThreadLabel label) {
      return _workQueue.Has(label) && !HasRoom(label, 1);
   };
   return lacksRoom(ThreadLabel::Io) || lacksRoom(ThreadLabel::Task) ||
          (_workQueue.GetSize() > 0 && _totalWorking == _numThreadsRunning);
}

void ThreadPoolPosix::SteerLanes(int64_t now) {
   if (_areLanesOpen && IsShortOfRoom()) CloseLanes();
   if (_areLanesOpen)
      for (Lane& lane : _lanes)
         if (lane.IsStalled(now - Pace::kTick)) CallDriver(lane);

   std::optional<int64_t> const period = _lanePolicy.EndPeriod(now);
   if (!period) return;
   int64_t const events = _statistics.workItems - _workItemsBefore;
   if (_areLanesOpen)
      JudgeLanes(*period);
   else if (_lanePolicy.IsWorthATry(_pace, events, *period))
      OpenLanes();
   _workItemsBefore = _statistics.workItems;
}

void ThreadPoolPosix::JudgeLanes(int64_t period) {
   std::array<Lane::Tally, kMaxLanes> buffer;
   std::span const tallies(buffer.data(), _lanes.size());
   std::ranges::transform(_lanes, tallies.begin(), [this](Lane& lane) { return TakeTally(lane); });
   if (!_lanePolicy.Pays(tallies, period)) return CloseLanes();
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
   int const room = _lanes.size() + 1;
   if (_shuttingDown || !HasRoom(ThreadLabel::Io, room) || !HasRoom(ThreadLabel::Task, room))
      return;
   _areLanesOpen = true;
   _lanePolicy.Opened();
   for (Lane& lane : _lanes) CallDriver(lane);
}

void ThreadPoolPosix::CloseLanes() {
   if (!_areLanesOpen.exchange(false)) return;
   _lanePolicy.Closed();
   for (Lane& lane : _lanes) {
      DismissDriver(lane);
      TakeTally(lane);
   }
}

void ThreadPoolPosix::CallDriver(Lane& lane) {
   _workQueue.Push(new RegularWork([this, &lane] { EnterLane(lane); }, ThreadLabel::Io));
   DismissDriver(lane);
}

// He may be at his last item for long, and keeps the room for that one only.
void ThreadPoolPosix::DismissDriver(Lane& lane) {
   if (std::optional<ThreadLabel> const label = lane.Vacate(_workQueue))
      _currentThreads[int(label == ThreadLabel::Io ? ThreadLabel::Task : ThreadLabel::Io)]--;
}

}
