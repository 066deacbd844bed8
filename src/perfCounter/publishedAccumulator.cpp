/*
 * Wraps an accumulator with a lock so that threads can sample, merge and read it at once, and
 * registers its values as counters. Publish hands the present descriptions to the registry, which
 * later asks CollectValues for the figures until Unpublish.
 */
#include <tavrik/perfCounter/publishedAccumulator.h>

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::PerfCounter {

PublishedAccumulator::PublishedAccumulator(LwAccumulator* accumulator) : _accumulator(accumulator) {
   System::GetSystemFactory()->CreateSimpleMutex(_lock);
   SetName(accumulator->GetName());
}

void PublishedAccumulator::Sample(long long sample) {
   System::Guard guard(_lock);
   _accumulator->Sample(sample);
}

void PublishedAccumulator::GetValues(Values& values) {
   System::Guard guard(_lock);
   _accumulator->GetValues(values);
}

void PublishedAccumulator::Merge(LwAccumulator* source) {
   // Guards only the accumulator inside; the source must not be changed by others meanwhile.
   System::Guard guard(_lock);
   _accumulator->Merge(source);
}

// By name, because the accumulator describes its values anew each time.
void PublishedAccumulator::CollectValues(RefVector<Metadata> const& counters,
                                         std::vector<Value>& values) {
   Values current;
   // Takes all values under one lock, so they belong together, and the search below can do without
   // it.
   GetValues(current);
   for (Ref<Metadata> const& counter : counters) {
      auto found = std::find_if(current.begin(), current.end(), [&](auto const& candidate) {
         return candidate.first->GetName() == counter->GetName();
      });
      // What was registered must still be reported, with the same type.
      TAVRIK_ASSERT_TEXT(found != current.end(), "itr2 != ctrData.end()");
      TAVRIK_ASSERT_TEXT(found->first->GetType() == counter->GetType(),
                         "(*itr)->GetType() == itr2->first->GetType()");
      values.push_back(found->second);
   }
}

void PublishedAccumulator::Publish(Registry* registry) {
   if (IsPublished()) throw InvalidStateException();
   Values current;
   GetValues(current);
   RefVector<Metadata> counters;
   // Fixes the group at this moment. A history meter published with one sample registers HIST_0,
   // and a HIST_1 that appears later does not become visible.
   for (auto const& [metadata, value] : current) counters.push_back(metadata);
   registry->RegisterGroup(counters, this, _item);
   TAVRIK_ASSERT_TEXT(IsPublished(), "_item != __null");
}

void PublishedAccumulator::Unpublish() {
   if (!IsPublished()) throw InvalidStateException();
   // The registry may have held the last reference to this object.
   Ref<RegistryItem> item;
   // With the item in a local variable, the last call needs no member even if it destroys this
   // object.
   item.Swap(_item);
   item->Unregister();
}

}
