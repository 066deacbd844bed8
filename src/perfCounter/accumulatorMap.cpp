/*
 * Keeps accumulators by name and publishes them in a registry. One lock guards the map and is also
 * held while entries are published, unpublished or merged, so map and registry change together.
 * Errors from those calls don't reach the caller but go to a WarningLog, declared ahead of the
 * guard so that it is destroyed after the lock is free.
 */
#include <tavrik/perfCounter/accumulatorMap.h>

#include <tavrik/exception.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemFactory.h>
#include "perfCounter/warningLog.h"

namespace Tavrik::PerfCounter {

namespace {

char const kPublishing[] = "Exception %1 thrown while publishing ctr %2";
char const kUnpublishing[] = "Exception %1 thrown while unpublishing ctr %2";
char const kMerging[] = "Exception %1 thrown while merging %2";

}

PublishedAccumulatorMap::PublishedAccumulatorMap(Registry* registry) : _registry(registry) {
   System::GetSystemFactory()->CreateSimpleMutex(_lock);
}

PublishedAccumulator* PublishedAccumulatorMap::Find(std::string const& key) {
   System::Guard guard(_lock);
   auto found = _accumulators.find(key);
   return found == _accumulators.end() ? nullptr : found->second.Get();
}

PublishedAccumulator* PublishedAccumulatorMap::Add(std::string const& key, FactoryBase& factory) {
   if (PublishedAccumulator* known = Find(key)) return known;

   // Created without the lock, so another thread may add the same key meanwhile. Then emplace
   // keeps that entry, and this one is dropped unpublished.
   Ref<LwAccumulator> accumulator;
   factory.Create(accumulator);
   accumulator->SetName(key);
   auto created = MakeRef<PublishedAccumulator>(accumulator.Get());

   WarningLog warnings;
   System::Guard guard(_lock);
   auto [entry, isNew] = _accumulators.emplace(key, created);
   try {
      if (isNew) created->Publish(_registry);
   } catch (Exception const& error) {
      // The entry stays in the map and is returned, though publishing failed.
      warnings.Add(kPublishing, &error, key);
   }
   return entry->second.Get();
}

void PublishedAccumulatorMap::Remove(std::string const& key) {
   WarningLog warnings;
   // Takes the entry out of the map but outlives the guard, so the map's reference is released
   // after unlocking.
   decltype(_accumulators)::node_type removed;
   System::Guard guard(_lock);
   auto found = _accumulators.find(key);
   if (found == _accumulators.end()) return;
   try {
      // Comes first: if it throws, the entry stays in the map.
      found->second->Unpublish();
      removed = _accumulators.extract(found);
   } catch (Exception const& error) {
      warnings.Add(kUnpublishing, &error, key);
   }
}

void PublishedAccumulatorMap::Clear() {
   WarningLog warnings;
   decltype(_accumulators) removed;
   // Held until all names are free: a key that comes back at once could else not be published.
   System::Guard guard(_lock);
   // Unlike in Remove, entries are gone from the map even if unpublishing them fails.
   removed.swap(_accumulators);
   for (auto const& [key, accumulator] : removed) {
      try {
         accumulator->Unpublish();
      } catch (Exception const& error) {
         warnings.Add(kUnpublishing, &error, key);
      }
   }
}

void PublishedAccumulatorMap::Merge(LwStatsBuilderImpl& builder) {
   WarningLog warnings;
   System::Guard guard(_lock);
   for (auto const& [key, accumulator] : builder.GetAccumulators()) {
      // Inside the loop, so that one failing key doesn't stop the rest.
      try {
         if (auto known = _accumulators.find(key); known != _accumulators.end()) {
            known->second->Merge(accumulator.Get());
         } else {
            // A new key takes over the builder's own accumulator instead of merging into an empty
            // one.
            auto created = MakeRef<PublishedAccumulator>(accumulator.Get());
            _accumulators.emplace(key, created);
            created->Publish(_registry);
         }
      } catch (Exception const& error) {
         warnings.Add(kMerging, &error, key);
      }
   }
}

PublishedAccumulatorMap* GetPublishedAccumulatorMap() {
   // Never destroyed: threads may outlive main.
   static auto* const map =
      new Ref<PublishedAccumulatorMap>(new PublishedAccumulatorMap(GetCounterRegistry()));
   return map->Get();
}

// Accepts Pool='a'/Queue: each part starts with a capital, and = may occur once in a part, with a
// quote after it. An empty scope fails, as its first character reads as zero.
bool ValidateStatsScope(std::string const& scope) {
   auto isCapital = [](char c) { return c >= 'A' && c <= 'Z'; };
   if (!isCapital(scope[0])) return false;
   bool hasValue = false;
   for (size_t i = 1; i < scope.size(); ++i) {
      // At the last character this reads the terminating zero, which std::string allows.
      char next = scope[i + 1];
      if (scope[i] == '=') {
         if (hasValue || next != '\'') return false;
         hasValue = true;
      } else if (scope[i] == '/') {
         if (!isCapital(next)) return false;
         hasValue = false;
      }
   }
   return true;
}

}
