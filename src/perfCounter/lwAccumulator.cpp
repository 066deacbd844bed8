/*
 * Implements the accumulators that gather samples without locking: a running total, a five-figure
 * meter and a meter that also keeps its latest samples. GetValues turns the figures into pairs of
 * description and value named after the accumulator, and Merge adds the figures of another
 * accumulator of a fitting kind.
 */
#include <tavrik/perfCounter/lwAccumulator.h>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

namespace Tavrik::PerfCounter {

namespace {

void Append(LwAccumulator::Values& values, std::string const& name, std::string const& suffix,
            CounterType type, long long value) {
   // The description is made anew on every call, so callers must compare names, not pointers.
   values.emplace_back(MakeRef<Metadata>(name + "/" + suffix, type), Value{true, value});
}

}

void LwCounter::GetValues(Values& values) {
   Append(values, GetName(), Meter::CounterNames[Meter::TOTAL], CUMULATIVE, _total);
}

void LwCounter::Merge(LwAccumulator* source) {
   // A source of another kind throws TypeMismatchException before the total changes.
   _total += NarrowToType<LwCounter>(source)->_total;
}

LwMeterAccumulator::LwMeterAccumulator(long long total, long long numSamples, long long min,
                                       long long max)
   : _figures(total, numSamples, min, max) {}

void LwMeterAccumulator::GetValues(Values& values) {
   // The figures before MIN, total and numSamples, only accumulate; min, max and mean are
   // momentary.
   for (int i = 0; i < Meter::numCounters; ++i)
      Append(values, GetName(), Meter::CounterNames[i], i < Meter::MIN ? CUMULATIVE : ABSOLUTE,
             _figures[i]);
}

void LwMeterAccumulator::Merge(LwAccumulator* source) {
   Meter::Figures const& figures = NarrowToType<LwMeterAccumulator>(source)->_figures;
   TAVRIK_ASSERT_TEXT(figures[Meter::NUM_SAMPLES] >= 0, "src->_numSamples >= 0");
   _figures.Merge(figures);
}

void LwHistoryMeterAccumulator::Sample(long long sample) {
   LwMeterAccumulator::Sample(sample);
   _history.push_back(sample);
   // Drops the oldest sample, so HIST_0 is the oldest one kept: with a length of 4, samples 1 to 5
   // leave 2, 3, 4, 5.
   if (_history.size() > _historyLength) _history.pop_front();
}

void LwHistoryMeterAccumulator::GetValues(Values& values) {
   LwMeterAccumulator::GetValues(values);
   for (size_t i = 0; i < _history.size(); ++i)
      Append(values, GetName(), "HIST_" + std::to_string(i), ABSOLUTE, _history[i]);
}

void LwHistoryMeterAccumulator::Merge(LwAccumulator*) {
   throw NotSupportedException();
}

}
