/*
 * Runs a query against the registry and fills a map from counter name to result. The first Execute
 * compiles the selection of the derived class into groups, one per publisher, and later runs reuse
 * them until Clear. Each publisher is thus asked once for all of its selected counters.
 */
#include "perfCounter/queryImpl.h"

#include <algorithm>

#include <tavrik/exception.h>

namespace Tavrik::PerfCounter {

std::string QueryResult::ToString() {
   return "{ " + ObjectImpl::ToString() + " _metadata(" + (_metadata ? _metadata->ToString() : "") +
          "), _value(" + (_value.valid ? std::to_string(_value.value) : "NaN") + ") }";
}

bool& QueryImpl::Option(QueryOption option) {
   switch (option) {
      case INCLUDE_METADATA:
         return _includeMetadata;
      case COLLECT_VALUES:
         return _collectValues;
   }
   throw InvalidArgumentException();
}

int QueryImpl::Execute(QueryResults& results) {
   // The groups hold plain pointers to publishers, so the registry stays locked for reading until
   // the values are collected.
   System::ReadGuard guard(*_registry);
   if (!_isCompiled) Compile();

   size_t count = 0;
   for (auto const& [id, group] : _groups) {
      std::vector<Value> values;
      if (_collectValues)
         group.publisher->CollectValues(group.counters, values);
      else
         values.resize(group.counters.size());

      // Pairs values with counters by position and tolerates a publisher that delivers fewer or
      // more than asked.
      size_t answered = std::min(values.size(), group.counters.size());
      for (size_t i = 0; i < answered; ++i) {
         Metadata* counter = group.counters[i].Get();
         // A name already in the map keeps its old result, yet it still adds to the returned
         // count.
         results.try_emplace(counter->GetName(),
                             MakeRef<QueryResult>(_includeMetadata ? counter : nullptr, values[i]));
      }
      count += answered;
   }
   return static_cast<int>(count);
}

void QueryImpl::Compile() {
   Selection selection;
   FilterCounters(_registry->GetCounters(), selection);
   _groups.clear();
   for (CounterNode const* node : selection) {
      // The publisher's id creates the group on first sight and finds it again for further
      // counters.
      Group& group = _groups[node->publisher->id];
      group.publisher = node->publisher->publisher.Get();
      group.counters.push_back(node->metadata);
   }
   _isCompiled = true;
}

void QueryImpl::Clear() {
   _groups.clear();
   _isCompiled = false;
}

void QueryImpl::FinalDecRef(std::type_info const& type) {
   // The registry must forget the query before the base class disposes of it.
   _registry->RemoveQuery(this);
   ObjectImpl::FinalDecRef(type);
}

}
