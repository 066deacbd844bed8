#pragma once

#include <string>
#include <unordered_set>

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

// Would observe the first and last references of chosen classes.
class TAVRIK_API RefTracker {
public:
   virtual void GetScores(std::string& out) = 0;

protected:
   ~RefTracker() = default;
};

// Not implemented on this platform: ends the process.
TAVRIK_API RefTracker* CreateRefTracker(std::unordered_set<std::string> const& classNames);

}
