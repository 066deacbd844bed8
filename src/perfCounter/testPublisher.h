/*
 * Gives the tests a publisher to watch and metadata made from plain names. `asked` grows from call
 * to call until a test clears it, and `atEnd` runs when the last reference goes.
 */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include <tavrik/perfCounter/registry.h>

namespace Tavrik::PerfCounter {

// For tests: answers 10, 20 ... and remembers which counters it was asked for.
class TestPublisher : public ObjectImpl, public virtual GroupPublisher {
public:
   ~TestPublisher() override {
      if (atEnd) atEnd();
   }

   void CollectValues(RefVector<Metadata> const& counters, std::vector<Value>& values) override {
      for (Ref<Metadata> const& counter : counters) {
         asked.push_back(counter->GetName());
         // With `answers` at 1, two counters are both noted but only the first gets a value.
         if (values.size() < answers)
            values.push_back({true, 10 * (static_cast<long long>(values.size()) + 1)});
      }
   }

   size_t answers = 100;
   std::vector<std::string> asked;
   std::function<void()> atEnd;
};

inline RefVector<Metadata> Counters(std::vector<std::string> const& names) {
   RefVector<Metadata> counters;
   for (std::string const& name : names) counters.push_back(MakeRef<Metadata>(name, ABSOLUTE));
   return counters;
}

}
