// What a reference costs, beside an intrusive pointer that counts in the object itself.

#include <benchmark/benchmark.h>

#include <atomic>
#include <stdexcept>

#include <tavrik/exception.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace {

using Tavrik::Object;
using Tavrik::ObjectImpl;
using Tavrik::Ref;

struct Intrusive {
   virtual ~Intrusive() = default;
   void IncRef() { count.fetch_add(1, std::memory_order_relaxed); }
   void DecRef() {
      if (count.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
   }
   std::atomic<int> count = 0;
};

template <class T>
void CopyReference(benchmark::State& state) {
   Ref<T> held(new T());
   for (auto _ : state) {
      Ref<T> copy(held);
      benchmark::DoNotOptimize(copy);
   }
}
BENCHMARK(CopyReference<Intrusive>);
BENCHMARK(CopyReference<ObjectImpl>);

// The life of an object: its allocation, its first and its last reference.
template <class T>
void LiveAndDie(benchmark::State& state) {
   for (auto _ : state) {
      Ref<T> object(new T());
      benchmark::DoNotOptimize(object);
   }
}
BENCHMARK(LiveAndDie<Intrusive>)->ThreadRange(1, 8)->UseRealTime();
BENCHMARK(LiveAndDie<ObjectImpl>)->ThreadRange(1, 8)->UseRealTime();

// An exception takes a back trace when it is made: beside one of the standard library.
template <class E>
void ThrowAndCatch(benchmark::State& state) {
   for (auto _ : state) {
      try {
         throw E("Operation timed out");
      } catch (std::exception const& error) {
         benchmark::DoNotOptimize(error.what());
      }
   }
}
BENCHMARK(ThrowAndCatch<std::runtime_error>);
BENCHMARK(ThrowAndCatch<Tavrik::TimeoutException>);

}
