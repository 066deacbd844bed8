/*
 * Gathers samples under a lock and offers the figures to the registry as a group of up to five
 * counters. Init describes the counters, Publish registers the visible ones, and the registry then
 * fetches their values through CollectValues until Unpublish. Visibility has to be settled before
 * publishing.
 */
#include <tavrik/perfCounter/meterAccumulator.h>

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::PerfCounter {

MeterAccumulator::MeterAccumulator(Registry* registry, std::string const& name)
   : MeterAccumulator(registry, name, {true, 0}, {}, {}) {}

MeterAccumulator::MeterAccumulator(Registry* registry, std::string const& name, Value initial,
                                   Value lower, Value upper)
   : Meter(initial.value) {
   Init(registry, name, initial, lower, upper);
}

void MeterAccumulator::Init(Registry* registry, std::string const& name, Value, Value lower,
                            Value upper) {
   _registry.Reset(registry);
   _name = name;
   // An upper bound of -1 marks a figure that may grow without end. With bounds 1 and 9, total is
   // described as 1..-1 but min, max and mean as 1..9.
   Value const open{true, -1}, from{true, lower.value}, to{true, upper.value};
   auto describe = [&](Counter counter, CounterType type, Value lowerBound, Value upperBound) {
      _counters[counter] = {.metadata = MakeRef<Metadata>(name + "/" + CounterNames[counter], type,
                                                          lowerBound, upperBound)};
   };
   describe(TOTAL, CUMULATIVE, from, open);
   // The number of samples counts from zero whatever the lower bound of the samples is.
   describe(NUM_SAMPLES, CUMULATIVE, {true, 0}, open);
   for (Counter counter : {MIN, MAX, MEAN}) describe(counter, ABSOLUTE, from, to);
   System::GetSystemFactory()->CreateSimpleMutex(_lock);
}

void MeterAccumulator::SetCounterVisible(Counter counter, bool visible) {
   // Visibility is read only while publishing, so a later change would have no effect on the
   // registered group.
   if (IsPublished()) throw InvalidStateException();
   if (counter < 0 || counter >= numCounters) TAVRIK_NOT_REACHED();
   _counters[counter].visible = visible;
}

std::string MeterAccumulator::ToString() {
   return ObjectImpl::ToString() + Meter::ToString();
}

void MeterAccumulator::Sample(long long sample) {
   // The same lock is taken in CollectValues, so a reader can't see a total that lacks its sample
   // count.
   System::Guard guard(_lock);
   _figures.Sample(sample);
}

void MeterAccumulator::Publish() {
   if (IsPublished()) throw InvalidStateException();
   RefVector<Metadata> counters;
   for (PublishedCounter const& counter : _counters)
      if (counter.visible) counters.push_back(counter.metadata);
   // Registers the very description objects held in _counters, which CollectValues later
   // recognises by identity. The call also fills _item, the mark of being published.
   _registry->RegisterGroup(counters, this, _item);
   TAVRIK_ASSERT_TEXT(IsPublished(), "_item != __null");
}

void MeterAccumulator::Unpublish() {
   if (!IsPublished()) throw InvalidStateException();
   // The registry may have held the last reference to this object.
   Ref<RegistryItem> item;
   // Moves the item into a local variable first. The call below may destroy this object, so no
   // member may be touched after it.
   item.Swap(_item);
   item->Unregister();
}

void MeterAccumulator::CollectValues(RefVector<Metadata> const& counters,
                                     std::vector<Value>& values) {
   System::Guard guard(_lock);
   for (Ref<Metadata> const& counter : counters) {
      auto found = std::find_if(_counters.begin(), _counters.end(), [&](auto const& candidate) {
         return candidate.metadata == counter;
      });
      if (found == _counters.end()) throw InvalidArgumentException(counter->GetName());
      // The position of the description is also the index of its figure.
      values.push_back({true, _figures[found - _counters.begin()]});
   }
}

}
