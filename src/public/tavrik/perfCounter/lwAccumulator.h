#pragma once

#include <deque>
#include <string>
#include <utility>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/perfCounter/lwStats.h>
#include <tavrik/perfCounter/metadata.h>
#include <tavrik/perfCounter/meter.h>
#include <tavrik/ref.h>

namespace Tavrik::PerfCounter {

// Gathers the samples of one key. Not for two threads at once: PublishedAccumulator adds a lock.
class TAVRIK_API LwAccumulator : public ObjectImpl {
public:
   using Values = std::vector<std::pair<Ref<Metadata>, Value>>;

   virtual std::string const& GetName() { return _name; }
   virtual void SetName(std::string const& name) { _name = name; }
   virtual void SwapName(std::string& name) { _name.swap(name); }

   virtual void Sample(long long sample) = 0;
   // Appends the current figures. Each is named after the accumulator: "/ThreadPool/Threads/total".
   virtual void GetValues(Values& values) = 0;
   // Adds what `source` has gathered. Throws TypeMismatchException when it is of another kind.
   virtual void Merge(LwAccumulator* source) = 0;

private:
   std::string _name;
};

// A running total.
class TAVRIK_API LwCounter : public LwAccumulator {
public:
   void Sample(long long sample) override { _total += sample; }
   void GetValues(Values& values) override;
   void Merge(LwAccumulator* source) override;

private:
   unsigned long long _total = 0;  // wraps around
};

// Total, number, minimum, maximum and mean of the samples.
class TAVRIK_API LwMeterAccumulator : public LwAccumulator {
public:
   LwMeterAccumulator() = default;
   LwMeterAccumulator(long long total, long long numSamples, long long min, long long max);

   void Sample(long long sample) override { _figures.Sample(sample); }
   void GetValues(Values& values) override;
   // Also takes a history meter.
   void Merge(LwAccumulator* source) override;

private:
   Meter::Figures _figures;
};

// A meter that also shows its newest samples, the oldest of them as HIST_0.
class TAVRIK_API LwHistoryMeterAccumulator : public LwMeterAccumulator {
public:
   LwHistoryMeterAccumulator() = default;
   LwHistoryMeterAccumulator(long long total, long long numSamples, long long min, long long max,
                             unsigned historyLength)
      : LwMeterAccumulator(total, numSamples, min, max), _historyLength(historyLength) {}

   void Sample(long long sample) override;
   void GetValues(Values& values) override;
   // Histories can't be joined: throws NotSupportedException.
   void Merge(LwAccumulator* source) override;

private:
   std::deque<long long> _history;
   unsigned _historyLength = 4;
};

}
