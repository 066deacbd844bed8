#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>

#include "posix/pool/lane.h"
#include "posix/pool/pace.h"

namespace Tavrik::System {

// Says when lanes pay, and how to even them out. Times are in microseconds. Has no lock.
class LanePolicy {
public:
   // Is judged as a whole.
   static constexpr int64_t kPeriod = 10'000;

   struct Move {
      int from;
      int to;
      int registrations;
   };

   // `workers` could be at work at once without lanes.
   LanePolicy(int lanes, int workers) : _lanes(lanes), _workers(workers) {}

   // The length of the period that ends now; none: it goes on.
   std::optional<int64_t> EndPeriod(int64_t now);

   // While they are closed. They have missed so many events in the period.
   bool IsWorthATry(Pace const& pace, int64_t missed, int64_t period) const;
   // While they are open, and perhaps still filling. A backlog has waited for the whole period.
   bool Pays(std::span<Lane::Tally const> tallies, int64_t missed, int64_t period,
             bool hasBacklog) const;
   static std::optional<Move> Balance(std::span<Lane::Tally const> tallies);

   // In the current period. Each try that ends soon doubles the pause before the next.
   void Opened() { _openedAt = _periodBegin; }
   void Closed();

   // For tests, which may run at any speed: lanes always pay.
   static inline std::atomic<bool> _isEager = false;

private:
   int const _lanes;
   int const _workers;
   int64_t _periodBegin = 0;
   int64_t _openedAt = 0;
   int64_t _pause = 0;
   int64_t _nextTry = 0;
};

}
