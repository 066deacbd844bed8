#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/perfCounter/lwStatsBuilder.h>
#include <tavrik/perfCounter/publishedAccumulator.h>
#include <tavrik/perfCounter/registry.h>
#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::PerfCounter {

// Published accumulators by key. Threads collect samples without a lock, and the map takes them in
// when they leave their statistics scope:
//
//    PublishedAccumulatorMap::TlsScope scope;   // the thread pool opens one around every work item
//    ...
//    GetPublishedAccumulatorMap()->GetTlsMapBuilder()->Insert("Requests", 1);
//
// A key becomes the first part of the names of its counters ("/Requests/total"). Failures to
// publish and to unpublish are logged. Any thread.
class TAVRIK_API PublishedAccumulatorMap : public ObjectImpl {
public:
   // The span in which a thread collects statistics. Scopes nest; the end of the outermost one
   // merges what the thread has collected, and never throws. A scope in which nothing was recorded
   // costs next to nothing. Begin and end it on the same thread.
   class TAVRIK_API TlsScope {
   public:
      [[nodiscard]] TlsScope();
      TlsScope(TlsScope const&) = delete;
      TlsScope& operator=(TlsScope const&) = delete;
      ~TlsScope();
   };

   // The registry must outlive the map. Entries still published when the map ends stay registered.
   explicit PublishedAccumulatorMap(Registry* registry);

   // Null when there is none. The map keeps the entry.
   PublishedAccumulator* Find(std::string const& key);
   // The factory is used only when the key is new.
   PublishedAccumulator* Add(std::string const& key, FactoryBase& factory);
   void Remove(std::string const& key);
   void Clear();
   // Takes over the accumulators of keys that are new to the map: reset the builder afterwards.
   void Merge(LwStatsBuilderImpl& builder);

   // The calling thread's builder for this map, valid until the end of the thread's outermost
   // scope. A thread that never entered a scope ends the process.
   LwStatsBuilderImpl* GetTlsMapBuilder();

private:
   RefHashMap<std::string, PublishedAccumulator> _accumulators;
   Registry* _registry;
   Ref<System::Mutex> _lock;
};

// The map on the process's registry, made on first use; borrowed, and valid until the process ends.
TAVRIK_API PublishedAccumulatorMap* GetPublishedAccumulatorMap();

// Tests a name that came from elsewhere: segments that start with a capital letter, each with at
// most one value, separated by slashes, as in "ThreadPool/Pool='io'".
TAVRIK_API bool ValidateStatsScope(std::string const& scope);

}
