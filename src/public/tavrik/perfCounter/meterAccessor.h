#pragma once

#include <string>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/perfCounter/meter.h>
#include <tavrik/perfCounter/query.h>
#include <tavrik/perfCounter/registry.h>
#include <tavrik/ref.h>

namespace Tavrik::PerfCounter {

// Reads a published meter by its name. The getters show what was read last, 0 at first and -1 where
// there is no such counter. One thread at a time.
class TAVRIK_API MeterAccessor : public ObjectImpl, public virtual Meter {
public:
   MeterAccessor(Registry* registry, std::string const& name);

   void Refresh();
   // Takes the values from the results of a query of the caller's own.
   void Consume(QueryResults const& results);
   std::string ToString() override;

private:
   Ref<Registry> const _registry;
   std::vector<std::string> _names;  // by Counter
   Ref<Query> _query;
};

}
