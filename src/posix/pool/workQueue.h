#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include <tavrik/ref.h>

#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

// Items in the order of their arrival. A group that may not run leaves the way free for the
// others, however many of its items wait. Nothing here needs memory.
class WorkQueue {
public:
   WorkQueue() = default;
   WorkQueue(WorkQueue const&) = delete;
   WorkQueue& operator=(WorkQueue const&) = delete;
   // One by one: a long chain of references would need as much stack.
   ~WorkQueue() {
      for (ThreadLabel label : GetOrder())
         while (Has(label)) Pop(label);
   }

   void Swap(WorkQueue& other) noexcept {
      std::swap(_groups, other._groups);
      std::swap(_size, other._size);
   }

   void Push(Ref<Worker> item) {
      Group& group = _groups[int(item->_label)];
      item->_arrival = ++_lastNumber;
      Worker* const last = std::exchange(group.last, item.Get());
      (last ? last->_next : group.first) = std::move(item);
      _size++;
   }

   // The group's oldest item. There must be one.
   Ref<Worker> Pop(ThreadLabel label) {
      Group& group = _groups[int(label)];
      Ref<Worker> item = std::move(group.first);
      group.first = std::move(item->_next);
      if (!group.first) group.last = nullptr;
      _size--;
      return item;
   }

   bool Has(ThreadLabel label) const { return !!_groups[int(label)].first; }
   size_t GetSize() const { return _size; }

   // Whether an item has been waiting since before the last call.
   bool CheckForBacklog() {
      int64_t const checked = std::exchange(_checkedNumber, _lastNumber);
      return std::ranges::any_of(_groups, [checked](Group const& group) {
         return group.first && group.first->_arrival <= checked;
      });
   }

   // All groups, first the one whose turn it is.
   std::array<ThreadLabel, kThreadLabelCount> GetOrder() const {
      Ref<Worker> const &io = _groups[int(ThreadLabel::Io)].first,
                        &task = _groups[int(ThreadLabel::Task)].first;
      if (task && (!io || task->_arrival < io->_arrival))
         return {ThreadLabel::Tick, ThreadLabel::Task, ThreadLabel::Io};
      return {ThreadLabel::Tick, ThreadLabel::Io, ThreadLabel::Task};
   }

private:
   struct Group {
      Ref<Worker> first;
      Worker* last = nullptr;
   };

   std::array<Group, kThreadLabelCount> _groups;
   size_t _size = 0;
   int64_t _lastNumber = 0;
   int64_t _checkedNumber = 0;
};

}
