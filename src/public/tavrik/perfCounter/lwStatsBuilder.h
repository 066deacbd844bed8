#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include <tavrik/perfCounter/lwAccumulator.h>
#include <tavrik/perfCounter/lwStats.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik::PerfCounter {

// Hand one to any number of providers, then print or inspect what they wrote:
//
//    LwStatsBuilderImpl builder;
//    pool->GetStats(builder);
//    builder.Serialize(writer);
//
// Copies share the accumulators.
class TAVRIK_API LwStatsBuilderImpl final : public LwStatsBuilder {
public:
   LwStatsBuilderImpl() { PushContext(); }

   void Push(std::string const& name) override;
   void Push(std::string const& name, std::string const& value) override;
   void Pop() override;
   void PushContext() override;
   void PopContext() override;
   std::string GetContext() override;
   // The accumulator stays the builder's.
   LwAccumulator* Insert(std::string const& key, long long sample, FactoryBase& factory) override;
   LwAccumulator* Insert(std::string const& key, long long sample) override;
   LwAccumulator* Insert(std::string const& key, LwAccumulator* source,
                         FactoryBase& factory) override;

   // Makes the builder as good as new.
   void Reset();
   void Swap(LwStatsBuilderImpl& other) noexcept;

   // Adds up all values under a whole key, such as "/ThreadPool/RunningThreads". False, and a total
   // of 0, when there is no such key.
   bool GetTotalCount(char const* key, long long& total);
   // Writes a line "name value" for each value, in the order of the keys.
   void Serialize(Writer* writer);

   RefMap<std::string, LwAccumulator> const& GetAccumulators() const { return _accumulators; }

private:
   LwAccumulator* Obtain(std::string const& key, FactoryBase& factory);

   RefMap<std::string, LwAccumulator> _accumulators;
   std::string _path;              // the paths of all open contexts, the innermost last
   std::vector<size_t> _starts;    // where each open context and level starts in it
   std::vector<size_t> _contexts;  // which of the starts are those of contexts
};

}
