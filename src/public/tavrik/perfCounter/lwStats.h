#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::PerfCounter {

class LwAccumulator;

// Makes the accumulator for a key that a builder meets for the first time.
class TAVRIK_API FactoryBase {
public:
   virtual void Create(Ref<LwAccumulator>& out) = 0;

protected:
   ~FactoryBase() = default;
};

template <class T>
class Factory : public FactoryBase {
public:
   void Create(Ref<LwAccumulator>& out) override { out = Ref<LwAccumulator>(new T()); }
};

// Collects light-weight statistics. Keys form a path: what is inserted under "RunningThreads"
// between Push("ThreadPool") and Pop() is "/ThreadPool/RunningThreads". Not for two threads at
// once.
class TAVRIK_API LwStatsBuilder {
public:
   virtual void Push(std::string const& name) = 0;
   virtual void Push(std::string const& name, std::string const& value) = 0;  // name='value'
   virtual void Pop() = 0;
   virtual void PushContext() = 0;
   virtual void PopContext() = 0;
   virtual std::string GetContext() = 0;
   virtual LwAccumulator* Insert(std::string const& key, long long sample,
                                 FactoryBase& factory) = 0;
   virtual LwAccumulator* Insert(std::string const& key, long long sample) = 0;
   virtual LwAccumulator* Insert(std::string const& key, LwAccumulator* source,
                                 FactoryBase& factory) = 0;

protected:
   ~LwStatsBuilder() = default;
};

// A component that can write its current figures into a builder.
class TAVRIK_API LwStatsProvider {
public:
   virtual void GetStats(LwStatsBuilder& builder) = 0;

protected:
   ~LwStatsProvider() = default;
};

}
