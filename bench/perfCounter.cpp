// What a statistics scope adds to a work item.

#include <benchmark/benchmark.h>

#include <tavrik/perfCounter/accumulatorMap.h>

namespace {

using Tavrik::PerfCounter::GetPublishedAccumulatorMap;
using Tavrik::PerfCounter::PublishedAccumulatorMap;

void EmptyScope(benchmark::State& state) {
   for (auto _ : state) PublishedAccumulatorMap::TlsScope scope;
}
BENCHMARK(EmptyScope)->ThreadRange(1, 8);

// The argument is the number of samples under one key.
void RecordingScope(benchmark::State& state) {
   for (auto _ : state) {
      PublishedAccumulatorMap::TlsScope scope;
      for (int i = 0; i < state.range(0); ++i)
         GetPublishedAccumulatorMap()->GetTlsMapBuilder()->Insert("Requests", 1);
   }
}
BENCHMARK(RecordingScope)->Arg(1)->Arg(10)->ThreadRange(1, 8);

}
