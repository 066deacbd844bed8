/*
 * Hands one worker his items one by one while other threads may look in or take the lane away, all
 * under _lock. The driver calls Enter, then Next again and again; Keep puts what an item schedules
 * in front of the rest. After Vacate, Next and Keep return false to him, and MoveItems gives the
 * queue what he hasn't begun.
 */
#include "posix/pool/lane.h"

#include <utility>

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

namespace Tavrik::System {

bool Lane::Enter() {
   Guard guard(_lock);
   if (_driver) return false;
   _driver = pthread_self();
   _label = ThreadLabel::Task;  // that has brought him here
   _finished = 0;
   return true;
}

bool Lane::Next(RefVector<Worker>& collected, Ref<Worker>& item) {
   int64_t const now = GetMonotonicTime();
   Guard guard(_lock);
   if (!IsCallerDriver()) return false;
   if (_begin) {
      _finished++;
      _tally.items++;
      _tally.busy += now - std::exchange(_begin, 0);
   }
   if (!collected.empty()) {
      // The old items must all have been taken by now, as clear lets go of any that are left.
      _tally.passes++;
      _tally.events += collected.size();
      _items.swap(collected);
      collected.clear();
      _taken = 0;
   }
   _chain = _followUp ? _chain + 1 : 1;
   _hasScheduled = false;
   if (_followUp)
      item = std::move(_followUp);
   else if (_taken < _items.size())
      item = std::move(_items[_taken++]);
   else
      return true;
   _label = item->_label;
   _begin = now;
   return true;
}

bool Lane::Keep(Ref<Worker>& item, Ref<Worker>& earlier) {
   Guard guard(_lock);
   if (!IsCallerDriver()) return false;
   bool const isFirst = !std::exchange(_hasScheduled, true);
   // A collected item has _chain 1 and its follow-ups 2, 3 and 4; what the one at 4 schedules is
   // refused.
   bool const keeps = isFirst && _chain < kLongestChain;
   _followUp.Swap(keeps ? item : earlier);
   return keeps;
}

std::optional<int> Lane::TakeDiversion() {
   Guard guard(_lock);
   if (_diversions == 0) return {};
   _diversions--;
   return _divertTo;
}

bool Lane::IsStalled(int64_t time) {
   Guard guard(_lock);
   bool const isStalled = _begin && _begin < time;
   _tally.stalls += isStalled;
   return isStalled;
}

bool Lane::HasMadeProgress() {
   constexpr int kFew = 8;
   Guard guard(_lock);
   return _finished > kFew;
}

std::optional<ThreadLabel> Lane::Vacate() {
   Guard guard(_lock);
   if (!std::exchange(_driver, {})) return {};
   // Else the next driver's first call of Next would book an item that he never ran.
   _begin = 0;
   return _label;
}

void Lane::MoveItems(WorkQueue& queue) {
   Guard guard(_lock);
   if (_followUp) queue.Push(std::move(_followUp));
   while (_taken < _items.size()) queue.Push(std::move(_items[_taken++]));
}

Lane::Tally Lane::TakeTally() {
   Guard guard(_lock);
   return std::exchange(_tally, {});
}

void Lane::Divert(int registrations, int toLane) {
   Guard guard(_lock);
   _diversions = registrations;
   _divertTo = toLane;
}

}
