#pragma once

#include <cstdint>

namespace Tavrik::System {

// Tells whether the workers get through their items so fast that a waiting item is better left to
// one of them than to a worker that has to be woken first. Times are in microseconds. Has no lock.
class Pace {
public:
   // While the pace is brisk, somebody has to call Measure so often. That is how long a worker that
   // blocks may go unnoticed, or at most twice that.
   static constexpr int64_t kTick = 1000;
   // One finished item in so much time counts as one quick worker.
   static constexpr int64_t kQuickItem = 50;

   explicit Pace(int processors) : _processors(processors) {}

   // An item begins. The result is for End.
   int64_t Begin();
   void End(int64_t period, int64_t duration);
   // Ends a period. It takes a long one to become brisk, and one tick to stop being so.
   void Measure(int64_t now);

   bool IsBrisk() const { return _quickWorkers > 0; }
   // The workers that run an item, without those that have been at it for a whole period.
   int GetMoving() const { return _begunNow + _begunBefore; }
   // Whether so many workers, or as many as there are processors, are known to be quick.
   bool KeepsUp(int workers) const;
   int GetProcessors() const { return _processors; }

private:
   int const _processors;
   int64_t _quickWorkers = 0;  // in the last period

   int64_t _period = 0;
   int64_t _periodBegin = 0;
   int _begunNow = 0;     // running items of this period,
   int _begunBefore = 0;  // and of the one before
   int64_t _finished = 0;
   int64_t _long = 0;
};

}
