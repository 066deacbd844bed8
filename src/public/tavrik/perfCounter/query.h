#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/perfCounter/metadata.h>
#include <tavrik/ref.h>

namespace Tavrik::PerfCounter {

// What a query found for one counter.
class TAVRIK_API QueryResult : public ObjectImpl {
public:
   QueryResult(Metadata* metadata, Value value) : _metadata(metadata), _value(value) {}

   // Null when the query leaves the metadata out.
   Metadata* GetMetadata() const { return _metadata.Get(); }
   Value GetValue() const { return _value; }
   std::string ToString() override;

private:
   Ref<Metadata> const _metadata;
   Value const _value;
};

// By the counter's name.
using QueryResults = RefMap<std::string, QueryResult>;

enum QueryOption : int {
   INCLUDE_METADATA,  // results refer to their counter's metadata
   COLLECT_VALUES,    // when off, no publisher is asked and all values are absent
};

// A standing request for the values of some counters. Both options are on at first. One thread at a
// time; different queries may run at once.
class TAVRIK_API Query : public virtual Object {
public:
   virtual bool GetQueryOption(QueryOption option) = 0;
   virtual void SetQueryOption(QueryOption option, bool value) = 0;

   // Asks the publishers of all counters that the query selects now. Results that the map holds
   // already stay as they are, but count. Passes on what a publisher throws. A regular expression
   // that takes too long on the counters' names throws boost::regex_error.
   virtual int Execute(QueryResults& results) = 0;
};

}
