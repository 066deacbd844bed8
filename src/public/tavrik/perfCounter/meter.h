#pragma once

#include <array>
#include <atomic>
#include <string>

#include <tavrik/object.h>

namespace Tavrik::PerfCounter {

// The statistics of a series of samples. Published under the name P, a meter has the counters
// P/total, P/numSamples, P/min, P/max and P/mean.
class TAVRIK_API Meter : public virtual Object {
public:
   enum Counter : int { TOTAL, NUM_SAMPLES, MIN, MAX, MEAN };
   static constexpr int numCounters = 5;
   static char const* const CounterNames[numCounters];

   // One of the five numbers: written by one thread at a time, read by any.
   class Figure {
   public:
      Figure(long long value = 0) : _value(value) {}
      Figure(Figure const& other) : _value(other) {}
      Figure& operator=(Figure const& other) { return *this = static_cast<long long>(other); }
      Figure& operator=(long long value) {
         _value.store(value, std::memory_order_relaxed);
         return *this;
      }
      operator long long() const { return _value.load(std::memory_order_relaxed); }

   private:
      std::atomic<long long> _value;
   };

   // All five, by Counter.
   class TAVRIK_API Figures : public std::array<Figure, numCounters> {
   public:
      // Before the first sample, minimum, maximum and mean show the initial value.
      explicit Figures(long long initial = 0) : array{initial, 0, initial, initial, initial} {}
      Figures(long long total, long long numSamples, long long min, long long max);

      // The total wraps around; the mean is cut off towards zero.
      void Sample(long long sample);
      void Merge(Figures const& source);
   };

   Meter() = default;
   explicit Meter(long long initial) : _figures(initial) {}

   long long GetTotal() const { return _figures[TOTAL]; }
   long long GetNumSamples() const { return _figures[NUM_SAMPLES]; }
   long long GetMin() const { return _figures[MIN]; }
   long long GetMax() const { return _figures[MAX]; }
   long long GetMean() const { return _figures[MEAN]; }
   bool Equals(Meter const* other) const { return _figures == other->_figures; }
   std::string ToString() override;

protected:
   ~Meter() = default;

   Figures _figures;
};

}
