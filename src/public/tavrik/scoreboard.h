#pragma once

#include <string>

#include <tavrik/perfCounter/lwStats.h>

namespace Tavrik {

// Counts the live objects of every class. Keys are type-name pointers, compared as pointers.
class TAVRIK_API Scoreboard : public PerfCounter::LwStatsProvider {
public:
   virtual void Increment(char const* key) = 0;
   virtual void Decrement(char const* key) = 0;
   virtual void Serialize(std::string& out) = 0;
   virtual ~Scoreboard() = default;
};

}
