#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace Tavrik {

// For tests: whether `holds` comes true, however busy the machine is.
inline bool Eventually(std::function<bool()> const& holds) {
   using namespace std::chrono;
   for (auto const end = steady_clock::now() + 60s; !holds(); std::this_thread::sleep_for(1ms)) {
      if (steady_clock::now() > end) return false;
   }
   return true;
}

}
