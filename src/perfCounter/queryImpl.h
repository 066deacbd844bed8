#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include <tavrik/perfCounter/query.h>
#include "perfCounter/registryImpl.h"

namespace Tavrik::PerfCounter {

// What all queries share: which counters they select, kept until the registry changes. The
// registry's lock guards it: held for reading by Execute, and for writing by whoever calls Clear.
class QueryImpl : public ObjectImpl, public virtual Query {
public:
   using Selection = std::set<CounterNode const*>;

   explicit QueryImpl(RegistryImpl* registry) : _registry(registry) {}

   bool GetQueryOption(QueryOption option) override { return Option(option); }
   void SetQueryOption(QueryOption option, bool value) override { Option(option) = value; }
   int Execute(QueryResults& results) override;

   // Forgets the selection: the next execution makes a new one.
   void Clear();
   // Takes the query off the registry's list while it is still whole.
   void FinalDecRef(std::type_info const& type) override;

protected:
   virtual void FilterCounters(CounterTree const& counters, Selection& selection) = 0;

private:
   struct Group {
      GroupPublisher* publisher;
      RefVector<Metadata> counters;
   };

   bool& Option(QueryOption option);
   void Compile();

   Ref<RegistryImpl> const _registry;
   std::map<int, Group> _groups;  // the selected counters, by the id of their group
   bool _isCompiled = false;
   bool _includeMetadata = true;
   bool _collectValues = true;
};

Ref<QueryImpl> MakeNamesQuery(RegistryImpl* registry, std::vector<std::string> const& names);
Ref<QueryImpl> MakeRegexQuery(RegistryImpl* registry, std::string const& expression,
                              bool caseSensitive);

}
