#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>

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

   void AppendTo(RefList<T>& list) const {
      for (auto const& [id, filed] : _objects) list.push_back(filed.object);
   }

   // Files a new object, or one that is here already under its new time. A negative time is never.
   void File(std::string const& id, T* object, int64_t expiration) {
      auto const entry = _objects.try_emplace(id, Filed{object, expiration}).first;
      _order.erase({entry->second.expiration, entry->first});
      entry->second.expiration = expiration;
      if (expiration >= 0) _order.emplace(expiration, entry->first);
   }

   Ref<T> Remove(std::string const& id) {
      auto const entry = _objects.find(id);
      if (entry == _objects.end()) return nullptr;
      _order.erase({entry->second.expiration, entry->first});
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
   struct Filed {
      Ref<T> object;
      int64_t expiration;
   };

   std::map<std::string, Filed> _objects;
   std::set<std::pair<int64_t, std::string_view>> _order;  // the ids are the map's keys
   ExpiryTimer _timer;
};

}
