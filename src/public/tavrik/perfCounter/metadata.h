#pragma once

#include <string>

#include <tavrik/object.h>

namespace Tavrik::PerfCounter {

// What a counter shows at one moment. The default is an absent value.
struct Value {
   bool valid = false;
   long long value = -1;

   bool operator==(Value const&) const = default;
};

enum CounterType : int {
   CUMULATIVE,  // a running total or count
   ABSOLUTE,    // stands for itself: a minimum, a mean, one sample
};

// Describes one counter; never changes. The name is a path: "/net/server/requests".
class TAVRIK_API Metadata : public ObjectImpl {
public:
   // The bounds are the range the counter is declared to take. An end of -1 is open.
   Metadata(std::string const& name, CounterType type, Value lowerBound = {}, Value upperBound = {})
      : _name(name), _type(type), _lowerBound(lowerBound), _upperBound(upperBound) {}

   std::string const& GetName() const { return _name; }
   CounterType GetType() const { return _type; }
   Value GetLowerBound() const { return _lowerBound; }
   Value GetUpperBound() const { return _upperBound; }
   std::string ToString() override;

private:
   std::string const _name;
   CounterType const _type;
   Value const _lowerBound;
   Value const _upperBound;
};

}
