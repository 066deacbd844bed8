#pragma once

#include <sched.h>

#include <array>
#include <ranges>

namespace Tavrik::System {

// A value for each processor, for what every request writes to: processors that share one pass its
// memory to and fro. That is only about speed. A thread may be moved at any time, and many
// processors do share, so each value still has to be safe for several threads.
template <class T>
class PerProcessor {
public:
   T& Get() { return _places[unsigned(sched_getcpu()) % kPlaces].value; }
   auto GetAll() { return std::views::transform(_places, &Place::value); }

private:
   static constexpr unsigned kPlaces = 32;

   struct alignas(64) Place {
      T value{};
   };

   std::array<Place, kPlaces> _places;
};

}
