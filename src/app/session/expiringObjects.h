#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include <tavrik/ref.h>

#include "app/session/expiryTimer.h"

namespace Tavrik {

// Objects by id, each filed under the time when it expires, whatever it says itself later on. The
// owner's lock guards them. What is removed is returned, for the owner to drop without its lock.
template <class T>
class ExpiringObjects {
public:
   // Null when there is none.
   T* Find(std::string const& id) const {
      auto const found = _objects.find(id);
      return found == _objects.end() ? nullptr : found->second.object.Get();
   }

   // In the order of the ids.
   void AppendTo(RefList<T>& list) const {
      std::vector<std::pair<std::string_view, T*>> all;
      for (auto const& [id, filed] : _objects) all.emplace_back(id, filed.object.Get());
      std::ranges::sort(all);
      for (auto const& [id, object] : all) list.push_back(object);
   }

   // Files a new object, or one that is here already under its new time. A negative time is never.
   void File(std::string const& id, T* object, int64_t expiration) {
      auto const entry = _objects.try_emplace(id, Filed{object}).first;
      auto& place = entry->second.place;
      if (place) _order.erase(*std::exchange(place, {}));
      if (expiration >= 0) place = _order.emplace_hint(_order.end(), expiration, entry->first);
   }

   Ref<T> Remove(std::string const& id) {
      auto const entry = _objects.find(id);
      if (entry == _objects.end()) return nullptr;
      if (entry->second.place) _order.erase(*entry->second.place);
      return std::move(_objects.extract(entry).mapped().object);
   }

   // The earliest one, when its time is before `now`; otherwise null.
   Ref<T> RemoveExpired(int64_t now) {
      if (_order.empty() || _order.begin()->first >= now) return nullptr;
      return Remove(std::string(_order.begin()->second));
   }

   // Has `reap` run when the next one expires. Needed after File and at the end of `reap`.
   void ScheduleReaping(Functor<void> const& reap) {
      if (!_order.empty()) _timer.Schedule(_order.begin()->first, reap);
   }

private:
   using Order = std::set<std::pair<int64_t, std::string_view>>;  // the ids are the map's keys

   struct Filed {
      Ref<T> object;
      std::optional<Order::iterator> place = {};
   };

   std::unordered_map<std::string, Filed> _objects;
   Order _order;
   ExpiryTimer _timer;
};

}
