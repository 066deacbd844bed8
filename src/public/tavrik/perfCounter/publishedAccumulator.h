#pragma once

#include <string>
#include <vector>

#include <tavrik/perfCounter/lwAccumulator.h>
#include <tavrik/perfCounter/registry.h>
#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::PerfCounter {

// Makes a light-weight accumulator safe for all threads, and its values visible to queries. Its own
// name does not change theirs.
class TAVRIK_API PublishedAccumulator : public LwAccumulator, public GroupPublisher {
public:
   // From now on the accumulator is used through this object only.
   explicit PublishedAccumulator(LwAccumulator* accumulator);

   void Sample(long long sample) override;
   void GetValues(Values& values) override;
   void Merge(LwAccumulator* source) override;
   void CollectValues(RefVector<Metadata> const& counters, std::vector<Value>& values) override;

   // Registers the values that the accumulator has now. The registry then keeps this object alive
   // until Unpublish. Both throw InvalidStateException when there is nothing to do, and are for one
   // thread at a time.
   void Publish(Registry* registry);
   void Unpublish();
   bool IsPublished() const { return static_cast<bool>(_item); }

private:
   Ref<LwAccumulator> _accumulator;
   Ref<RegistryItem> _item;
   Ref<System::Mutex> _lock;
};

}
