#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

// For tests of what a shortage of memory leaves. One file of a test program includes this, and so
// gives the whole program its own operator new.
namespace Tavrik {

// So many of a hundred requests for memory fail, but for those of the threads that are spared.
static std::atomic<int> failing = 0;
static constinit thread_local bool isSpared = false;

}

[[gnu::noinline]] void* operator new(size_t size) {
   using namespace Tavrik;
   static std::atomic<unsigned> requests = 0;
   bool const fails = failing > 0 && !isSpared && int(requests++ * 37 % 100) < failing;
   if (void* const block = fails ? nullptr : std::malloc(size)) return block;
   throw std::bad_alloc();
}
// A sanitizer's own would not match these.
[[gnu::noinline]] void* operator new(size_t size, std::nothrow_t const&) noexcept {
   try {
      return operator new(size);
   } catch (std::bad_alloc const&) {
      return nullptr;
   }
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
   std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
   std::free(block);
}
