/*
 * Does the arithmetic of a meter: total, number of samples, minimum, maximum and a mean derived
 * from the first two. Samples are added singly or by merging another set of figures. Nothing here
 * locks, so callers sharing figures must do so.
 */
#include <tavrik/perfCounter/meter.h>

#include <algorithm>

namespace Tavrik::PerfCounter {

namespace {

long long WrappingSum(long long a, long long b) {
   // Unsigned addition wraps around, whereas signed overflow would be undefined behaviour.
   return static_cast<long long>(static_cast<unsigned long long>(a) + b);
}

}

// Names and figures share their indices, so the order here must match that of the figures.
char const* const Meter::CounterNames[numCounters] = {"total", "numSamples", "min", "max", "mean"};

Meter::Figures::Figures(long long total, long long numSamples, long long min, long long max)
   : array{total, numSamples, min, max, numSamples ? total / numSamples : 0} {}

void Meter::Figures::Sample(long long sample) {
   // The names refer to the stored elements, so assigning to them changes the figures.
   auto& [total, numSamples, min, max, mean] = static_cast<array&>(*this);
   total = WrappingSum(total, sample);
   numSamples = numSamples + 1;
   // The first sample replaces starting values instead of being compared with them: starting at 5,
   // a sample of 7 gives min, max and mean 7 but total 12.
   if (numSamples == 1) {
      min = max = mean = sample;
   } else {
      min = std::min<long long>(min, sample);
      max = std::max<long long>(max, sample);
      mean = total / numSamples;
   }
}

void Meter::Figures::Merge(Figures const& source) {
   auto& [total, numSamples, min, max, mean] = static_cast<array&>(*this);
   total = WrappingSum(total, source[TOTAL]);
   // Without samples the own min and max mean nothing and must not take part in the comparison.
   if (numSamples == 0) {
      min = source[MIN];
      max = source[MAX];
   } else {
      min = std::min<long long>(min, source[MIN]);
      max = std::max<long long>(max, source[MAX]);
   }
   numSamples = numSamples + source[NUM_SAMPLES];
   if (numSamples > 0) mean = total / numSamples;
}

std::string Meter::ToString() {
   std::string text;
   for (int i = 0; i < numCounters; ++i)
      text.append(" ").append(CounterNames[i]).append("=").append(std::to_string(_figures[i]));
   return text;
}

}
