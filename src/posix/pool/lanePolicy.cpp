#include "posix/pool/lanePolicy.h"

#include <algorithm>
#include <utility>

namespace Tavrik::System {

// The lanes open at one event in so much time, and close at half of that rate.
constexpr int64_t kTimePerEvent = 50;
// At first the drivers share their processors with those who work off the queue.
constexpr int64_t kRunningIn = 5 * LanePolicy::kPeriod;

std::optional<int64_t> LanePolicy::EndPeriod(int64_t now) {
   if (now - _periodBegin < kPeriod) return {};
   return now - std::exchange(_periodBegin, now);
}

bool LanePolicy::IsWorthATry(Pace const& pace, int64_t missed, int64_t period) const {
   if (_isEager) return true;
   return pace.IsBrisk() && missed * kTimePerEvent >= period && _periodBegin >= _nextTry;
}

// In a lane the items wait for one another. So they have to be quick, and quicker yet where there
// are more processors than lanes; and few may be so slow that the lane needs another driver.
bool LanePolicy::Pays(std::span<Lane::Tally const> tallies, int64_t missed, int64_t period,
                      bool hasBacklog) const {
   if (_isEager || _periodBegin - _openedAt < kRunningIn) return true;
   // The lanes would keep overtaking it, and one that needs a new driver would wait behind it.
   if (hasBacklog) return false;
   Lane::Tally all;
   for (Lane::Tally const& tally : tallies) {
      all.events += tally.events;
      all.items += tally.items;
      all.busy += tally.busy;
      all.stalls += tally.stalls;
   }
   return 2 * (all.events + missed) * kTimePerEvent >= period &&
          all.busy * _workers <= all.items * Pace::kQuickItem * _lanes &&
          4 * all.stalls * Pace::kTick <= period * _lanes;
}

// A driver who has time to spare finds one event a pass; one who hasn't, up to all of his.
std::optional<LanePolicy::Move> LanePolicy::Balance(std::span<Lane::Tally const> tallies) {
   auto backlog = [](Lane::Tally const& tally) {
      return tally.passes ? double(tally.events) / tally.passes : 0;
   };
   auto const [least, most] = std::ranges::minmax_element(tallies, {}, backlog);
   double const excess = backlog(*most) - backlog(*least);
   if (excess <= std::max(backlog(*least), 1.1)) return {};
   return Move{int(most - tallies.begin()), int(least - tallies.begin()), 1 + int(excess / 8)};
}

void LanePolicy::Closed() {
   constexpr int64_t kSoon = 20 * kPeriod, kLongestPause = 50 * kPeriod;
   _pause = _periodBegin - _openedAt < kSoon ? std::clamp(2 * _pause, kPeriod, kLongestPause) : 0;
   _nextTry = _periodBegin + _pause;
}

}
