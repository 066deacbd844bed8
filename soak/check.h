#pragma once

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <random>
#include <string>
#include <thread>

namespace Soak {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Ends the test at once; the host follows when its input ends.
inline void Require(bool holds, std::string const& complaint) {
   if (holds) return;
   std::cerr << "FAILED: " << complaint << std::endl;
   std::_Exit(1);
}

template <class Condition>
bool Eventually(Condition const& holds, Clock::duration patience = 30s) {
   for (auto const end = Clock::now() + patience; !holds(); std::this_thread::sleep_for(100ms))
      if (Clock::now() > end) return false;
   return true;
}

// From 0 to `count` - 1.
inline int Random(int count) {
   thread_local std::mt19937 generator(std::random_device{}());
   return generator() % count;
}

}
