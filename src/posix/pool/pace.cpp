#include "posix/pool/pace.h"

#include <algorithm>

namespace Tavrik::System {

// An item that takes longer has blocked, or has much to do: waking somebody is cheap beside it.
// Where more than one in so many does, nobody counts as quick.
constexpr int64_t kLongItem = 100, kItemsPerLongOne = 16;
constexpr int64_t kLongPeriod = 20 * Pace::kTick;

int64_t Pace::Begin() {
   _begunNow++;
   return _period;
}

void Pace::End(int64_t period, int64_t duration) {
   if (period == _period) _begunNow--;
   if (period == _period - 1) _begunBefore--;
   _finished++;
   _long += duration > kLongItem;
}

void Pace::Measure(int64_t now) {
   int64_t const elapsed = now - _periodBegin;
   if (elapsed < (IsBrisk() ? kTick : kLongPeriod)) return;
   _quickWorkers = _long * kItemsPerLongOne > _finished ? 0 : _finished * kQuickItem / elapsed;
   _period++;
   _periodBegin = now;
   _begunBefore = _begunNow;
   _begunNow = _finished = _long = 0;
}

bool Pace::KeepsUp(int workers) const {
   return IsBrisk() && _quickWorkers >= std::min(workers, _processors);
}

}
