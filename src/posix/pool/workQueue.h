#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <utility>

#include <tavrik/ref.h>

#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

// Items in the order of their arrival. A group that may not run leaves the way free for the
// others, however many of its items wait.
class WorkQueue {
public:
   void Push(Ref<Worker> item) {
      ThreadLabel const label = item->_label;
      Items(label).push_back({++_lastNumber, std::move(item)});
   }

   // The group's oldest item. There must be one.
   Ref<Worker> Pop(ThreadLabel label) {
      Ref<Worker> item = std::move(Items(label).front().item);
      Items(label).pop_front();
      return item;
   }

   bool Has(ThreadLabel label) const { return !_items[int(label)].empty(); }
   size_t GetSize() const { return _items[0].size() + _items[1].size() + _items[2].size(); }

   // Whether an item has been waiting since before the last call.
   bool CheckForBacklog() {
      int64_t const checked = std::exchange(_checkedNumber, _lastNumber);
      return std::ranges::any_of(_items, [checked](std::deque<Entry> const& items) {
         return !items.empty() && items.front().number <= checked;
      });
   }

   // All groups, first the one whose turn it is.
   std::array<ThreadLabel, kThreadLabelCount> GetOrder() const {
      auto const& [io, task, tick] = _items;
      bool const taskFirst =
         !task.empty() && (io.empty() || task.front().number < io.front().number);
      if (taskFirst) return {ThreadLabel::Tick, ThreadLabel::Task, ThreadLabel::Io};
      return {ThreadLabel::Tick, ThreadLabel::Io, ThreadLabel::Task};
   }

private:
   struct Entry {
      int64_t number;
      Ref<Worker> item;
   };

   std::deque<Entry>& Items(ThreadLabel label) { return _items[int(label)]; }

   std::array<std::deque<Entry>, kThreadLabelCount> _items;
   int64_t _lastNumber = 0;
   int64_t _checkedNumber = 0;
};

}
