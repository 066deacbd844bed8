#pragma once

#include <atomic>

#include <tavrik/api.h>

// True on the processors that need a load fence after every locked operation. Decided once, by the
// application's start-up, before the thread pool starts its threads.
extern "C" TAVRIK_API bool AtomicUseFence;

namespace Tavrik {

inline void FenceAfterAtomic() {
#if defined(__x86_64__) || defined(__i386__)
   // Not the compiler's own function, which a 32-bit program has only with SSE2.
   if (AtomicUseFence) __asm__ volatile("lfence" ::: "memory");
#endif
}

// A word that threads change only by locked read-modify-writes. Reads are plain loads.
template <class T>
class Atomic {
public:
   constexpr Atomic(T value = T()) noexcept : _value(value) {}
   Atomic(Atomic const&) = delete;
   Atomic& operator=(Atomic const&) = delete;

   T Read() const { return _value.load(std::memory_order_acquire); }

   // Only while no other thread can reach the word.
   void Set(T value) { _value.store(value, std::memory_order_relaxed); }

   // Returns the previous value.
   T Add(T delta) {
      T previous = _value.fetch_add(delta);
      FenceAfterAtomic();
      return previous;
   }

   // Returns the previous value.
   T Exchange(T value) {
      T previous = _value.exchange(value);
      FenceAfterAtomic();
      return previous;
   }

   // Stores `desired` if the value is still `expected`; returns whether it did.
   bool CompareAndSwap(T expected, T desired) {
      bool swapped = _value.compare_exchange_strong(expected, desired);
      FenceAfterAtomic();
      return swapped;
   }

private:
   std::atomic<T> _value;
};

}
