/*
 * Provides the query that selects counters by their exact names; the base class collects the
 * values.
 */
#include "perfCounter/queryImpl.h"

namespace Tavrik::PerfCounter {

namespace {

class NamesQueryImpl : public QueryImpl {
public:
   NamesQueryImpl(RegistryImpl* registry, std::vector<std::string> const& names)
      : QueryImpl(registry), _names(names) {}

private:
   void FilterCounters(CounterTree const& counters, Selection& selection) override {
      // A name that isn't registered is passed over, so there may be fewer results than names.
      for (std::string const& name : _names)
         if (auto found = counters.find(name); found != counters.end())
            selection.insert(&found->second);
   }

   // A copy, because the selection runs after the constructor has returned.
   std::vector<std::string> const _names;
};

}

Ref<QueryImpl> MakeNamesQuery(RegistryImpl* registry, std::vector<std::string> const& names) {
   return MakeRef<NamesQueryImpl>(registry, names);
}

}
