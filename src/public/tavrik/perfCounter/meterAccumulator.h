#pragma once

#include <array>
#include <string>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/perfCounter/meter.h>
#include <tavrik/perfCounter/registry.h>
#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::PerfCounter {

// A counter that takes samples and can be published. Samples come from any thread; one thread at a
// time publishes and unpublishes. Both throw InvalidStateException when there is nothing to do.
class TAVRIK_API Accumulator : public virtual Object {
public:
   virtual std::string GetName() = 0;
   virtual void Sample(long long sample) = 0;
   virtual void Publish() = 0;
   virtual void Unpublish() = 0;
   virtual bool IsPublished() = 0;
};

// The published meter: request times, sizes, queue lengths. While it is published, the registry
// keeps it alive. MeterAccessor reads it.
class TAVRIK_API MeterAccumulator : public Meter,
                                    public ObjectImpl,
                                    public virtual Accumulator,
                                    public virtual GroupPublisher {
public:
   MeterAccumulator(Registry* registry, std::string const& name);
   // Total, minimum, maximum and mean show the initial value before the first sample. The bounds
   // are for readers only.
   MeterAccumulator(Registry* registry, std::string const& name, Value initial, Value lower,
                    Value upper);

   // What the constructors do: makes all counters anew, and visible. Not while the meter is
   // published or sampled.
   void Init(Registry* registry, std::string const& name, Value initial, Value lower, Value upper);

   // Hidden counters are left out when the meter is published, until when this may be called.
   void SetCounterVisible(Counter counter, bool visible);

   std::string ToString() override;
   std::string GetName() override { return _name; }
   void Sample(long long sample) override;
   void Publish() override;
   void Unpublish() override;
   bool IsPublished() override { return static_cast<bool>(_item); }
   void CollectValues(RefVector<Metadata> const& counters, std::vector<Value>& values) override;

private:
   struct PublishedCounter {
      bool visible = true;
      Ref<Metadata> metadata;
   };

   Ref<Registry> _registry;
   Ref<RegistryItem> _item;
   std::string _name;
   std::array<PublishedCounter, numCounters> _counters;
   Ref<System::Mutex> _lock;  // for the statistics
};

}
