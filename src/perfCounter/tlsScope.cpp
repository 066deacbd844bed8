#include <list>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/perfCounter/accumulatorMap.h>
#include "main/logger/defaultLogger.h"
#include "system/perThread.h"

namespace Tavrik::PerfCounter {

namespace {

// What one thread collects. It lives in a slot of the thread, because slots are emptied after all
// thread_local objects have gone and may still record something; the pointer beside it spares an
// empty scope the search.
class TlsMapObj : public ObjectImpl {
public:
   static TlsMapObj* Find() { return _current; }
   static TlsMapObj* Obtain();
   ~TlsMapObj() override {
      if (_current == this) _current = nullptr;
   }

   void Enter() { ++_nesting; }
   void Leave() noexcept {
      if (_nesting == 1 && !_builders.empty()) Merge();
      --_nesting;
   }
   LwStatsBuilderImpl* GetBuilder(PublishedAccumulatorMap* map);

private:
   struct MapBuilder {
      Ref<PublishedAccumulatorMap> map;
      LwStatsBuilderImpl builder;
   };

   void Merge() noexcept;

   static thread_local constinit TlsMapObj* _current;

   std::list<MapBuilder> _builders;
   int _nesting = 0;
};

thread_local constinit TlsMapObj* TlsMapObj::_current = nullptr;

TlsMapObj* TlsMapObj::Obtain() {
   if (!_current) {
      static System::PerThread<TlsMapObj> const slot;
      Ref<TlsMapObj> created = MakeRef<TlsMapObj>();
      slot.Set(created.Get());
      _current = created.Get();
   }
   return _current;
}

LwStatsBuilderImpl* TlsMapObj::GetBuilder(PublishedAccumulatorMap* map) {
   for (MapBuilder& known : _builders)
      if (known.map == map) return &known.builder;
   return &_builders.emplace_back(MapBuilder{map, {}}).builder;
}

void LogMergeFailure(PrintFormatter const& failure) {
   Ref<Service::Logger> logger = Service::HoldDefaultLogger();
   TAVRIK_LOG(logger, error, "Exception %1 thrown while merging TLS counters", failure);
}

void TlsMapObj::Merge() noexcept {
   // What the merging itself records, through a log writer for instance, waits for the next scope.
   std::list<MapBuilder> builders = std::exchange(_builders, {});
   for (auto& [map, builder] : builders) {
      try {
         map->Merge(builder);
      } catch (std::exception const& failure) {
         LogMergeFailure(&failure);
      } catch (...) {
         LogMergeFailure("of unknown type");
      }
   }
}

}

PublishedAccumulatorMap::TlsScope::TlsScope() {
   TlsMapObj::Obtain()->Enter();
}

PublishedAccumulatorMap::TlsScope::~TlsScope() {
   TlsMapObj::Find()->Leave();
}

LwStatsBuilderImpl* PublishedAccumulatorMap::GetTlsMapBuilder() {
   TlsMapObj* tlsMapObj = TlsMapObj::Find();
   TAVRIK_ASSERT_TEXT(tlsMapObj != nullptr, "tlsMapObj != __null");
   return tlsMapObj->GetBuilder(this);
}

}
