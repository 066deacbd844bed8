/*
 * Builds counter keys from a stack of open levels and keeps one accumulator per full key. All
 * contexts share the string _path; _starts holds the offset where each open level begins, and
 * _contexts holds the index in _starts of each context's first level. Insert puts the current
 * context before the key, finds or creates the accumulator and then samples or merges into it.
 */
#include <tavrik/perfCounter/lwStatsBuilder.h>

#include <utility>

#include <tavrik/assert.h>

namespace Tavrik::PerfCounter {

void LwStatsBuilderImpl::Push(std::string const& name) {
   _starts.push_back(_path.size());
   _path.append(name).append("/");
}

void LwStatsBuilderImpl::Push(std::string const& name, std::string const& value) {
   _starts.push_back(_path.size());
   _path.append(name).append("='").append(value).append("'/");
}

void LwStatsBuilderImpl::Pop() {
   // The extra one protects the context's own root level, which only PopContext may remove.
   TAVRIK_ASSERT(_starts.size() > _contexts.back() + 1);
   _path.resize(_starts.back());
   _starts.pop_back();
}

void LwStatsBuilderImpl::PushContext() {
   _contexts.push_back(_starts.size());
   // The empty name adds just "/", the root of the new context. From "/A/" with starts {0, 1}, the
   // path becomes "/A//" with starts {0, 1, 3}, and GetContext returns the text from offset 3,
   // "/".
   Push("");
}

void LwStatsBuilderImpl::PopContext() {
   TAVRIK_ASSERT(_contexts.size() > 1);
   size_t context = _contexts.back();
   // Also discards levels left open inside the context. The path must be cut first, because its
   // length is read from the entry that the next line removes.
   _path.resize(_starts[context]);
   _starts.resize(context);
   _contexts.pop_back();
}

std::string LwStatsBuilderImpl::GetContext() {
   return _path.substr(_starts[_contexts.back()]);
}

LwAccumulator* LwStatsBuilderImpl::Insert(std::string const& key, long long sample,
                                          FactoryBase& factory) {
   LwAccumulator* accumulator = Obtain(key, factory);
   accumulator->Sample(sample);
   return accumulator;
}

LwAccumulator* LwStatsBuilderImpl::Insert(std::string const& key, long long sample) {
   Factory<LwCounter> counters;
   return Insert(key, sample, counters);
}

LwAccumulator* LwStatsBuilderImpl::Insert(std::string const& key, LwAccumulator* source,
                                          FactoryBase& factory) {
   LwAccumulator* accumulator = Obtain(key, factory);
   accumulator->Merge(source);
   return accumulator;
}

LwAccumulator* LwStatsBuilderImpl::Obtain(std::string const& key, FactoryBase& factory) {
   std::string compositeKey = GetContext() + key;
   // For a known key the factory is not asked, so the kind chosen first stays.
   if (auto found = _accumulators.find(compositeKey); found != _accumulators.end())
      return found->second.Get();

   Ref<LwAccumulator> created;
   factory.Create(created);
   created->SetName(compositeKey);
   // The map keeps a reference, so the returned pointer stays valid only while the entry does, for
   // instance until Reset.
   return _accumulators.emplace(std::move(compositeKey), created).first->second.Get();
}

void LwStatsBuilderImpl::Reset() {
   _accumulators.clear();
   _path.clear();
   _starts.clear();
   _contexts.clear();
   // The other methods read _contexts.back(), so a root context must exist at all times.
   PushContext();
}

void LwStatsBuilderImpl::Swap(LwStatsBuilderImpl& other) noexcept {
   std::swap(*this, other);
}

bool LwStatsBuilderImpl::GetTotalCount(char const* key, long long& total) {
   total = 0;
   // Expects the full path, regardless of the levels open at the moment.
   auto found = _accumulators.find(key);
   if (found == _accumulators.end()) return false;

   LwAccumulator::Values values;
   found->second->GetValues(values);
   unsigned long long sum = 0;  // wraps around
   for (auto const& [metadata, value] : values)
      if (value.valid) sum += value.value;
   total = sum;
   return true;
}

void LwStatsBuilderImpl::Serialize(Writer* writer) {
   for (auto const& [key, accumulator] : _accumulators) {
      LwAccumulator::Values values;
      accumulator->GetValues(values);
      for (auto const& [metadata, value] : values) {
         std::string line = metadata->GetName() + " " + std::to_string(value.value) + "\n";
         writer->Write(line.data(), static_cast<int>(line.size()));
      }
   }
}

}
