#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include <tavrik/system/clock.h>

namespace Tavrik::System {

// For what peers can make go wrong as often as they like. They don't decide how soon the log files
// have rolled over.
class LineLimit {
public:
   // For lines of which each tells something, as long as they are few.
   static constexpr int kSeveral = 16;

   // After as many pauses, `atOnce` lines may come together.
   explicit constexpr LineLimit(int atOnce = 1, int pauseSeconds = 1)
      : _pause(pauseSeconds * int64_t{1'000'000}), _ahead((atOnce - 1) * _pause) {}

   // True once in each pause at most, in the long run.
   bool IsDue() {
      int64_t const now = GetMonotonicTime();
      int64_t due = _next;
      while (due <= now + _ahead) {
         if (_next.compare_exchange_weak(due, std::max(due, now) + _pause)) return true;
      }
      return false;
   }
   // Whether it is as if there had never been a line.
   bool HasRecovered() const { return _next <= GetMonotonicTime(); }

private:
   int64_t const _pause;
   int64_t const _ahead;
   std::atomic<int64_t> _next = 0;
};

// For lines of several kinds: what goes wrong all the time must not hide what seldom does. Beyond
// the common limit each kind has a few lines of its own, and all of them together one a second.
class KindLimit {
public:
   // A kind is any number, but none that peers can choose as they like: they could hide others.
   bool IsDue(size_t kind) {
      if (_common.IsDue()) return true;
      for (Place& place : _places)
         if (place.kind == kind) return place.limit.IsDue();
      for (Place& place : _places) {
         if (!place.limit.HasRecovered()) continue;
         place.kind = kind;
         return place.limit.IsDue();
      }
      return false;
   }

private:
   static constexpr int kPlaces = 16;

   // Belongs to a kind until it has recovered and another one needs it. Threads that take the same
   // one at once share it for once.
   struct Place {
      std::atomic<size_t> kind = 0;
      LineLimit limit{4, kPlaces};
   };

   LineLimit _common{LineLimit::kSeveral};
   Place _places[kPlaces];
};

}
