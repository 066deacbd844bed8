/*
 * Reads a meter's figures back from the registry by the five names that lie under its own name.
 */
#include <tavrik/perfCounter/meterAccessor.h>

namespace Tavrik::PerfCounter {

MeterAccessor::MeterAccessor(Registry* registry, std::string const& name) : _registry(registry) {
   for (char const* counter : CounterNames) _names.push_back(name + "/" + counter);
}

void MeterAccessor::Refresh() {
   // The query is made once and kept; it also finds counters that are published later.
   if (!_query) _registry->CreateNamesQuery(_names, _query);
   QueryResults results;
   _query->Execute(results);
   Consume(results);
}

void MeterAccessor::Consume(QueryResults const& results) {
   for (int i = 0; i < numCounters; ++i) {
      auto found = results.find(_names[i]);
      // A counter that is unpublished or hidden reads as -1, not as its last known figure.
      bool isKnown = found != results.end() && found->second;
      _figures[i] = isKnown ? found->second->GetValue().value : -1;
   }
}

std::string MeterAccessor::ToString() {
   return ObjectImpl::ToString() + Meter::ToString();
}

}
