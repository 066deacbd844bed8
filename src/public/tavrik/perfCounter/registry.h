#pragma once

#include <string>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/perfCounter/metadata.h>
#include <tavrik/ref.h>

namespace Tavrik::PerfCounter {

class Query;

// The source of one counter. It is called under the registry's read lock: it must not register,
// unregister, or create or release queries.
class TAVRIK_API Publisher : public virtual Object {
public:
   virtual Value GetValue(Metadata* counter) = 0;
};

// The source of a group of counters; called as a Publisher is.
class TAVRIK_API GroupPublisher : public virtual Object {
public:
   // Appends one value for each of the counters, which are some or all of the group's own.
   virtual void CollectValues(RefVector<Metadata> const& counters, std::vector<Value>& values) = 0;
};

// Keeps a group of counters registered. Dropping it unregisters them, too. One thread at a time.
class TAVRIK_API RegistryItem : public virtual Object {
public:
   virtual void Unregister() = 0;
};

// The directory of all performance counters. Any thread may use it, except from inside a
// publisher's answer. What an out-argument held before is released after the call's work is done.
class TAVRIK_API Registry : public virtual Object {
public:
   virtual void Register(Metadata* counter, Publisher* publisher, Ref<RegistryItem>& item) = 0;
   // Registers all or none. A name starts with "/", does not end with it, and holds no "//": others
   // throw InvalidArgumentException. A name that is taken throws AlreadyExistsException.
   virtual void RegisterGroup(RefVector<Metadata> const& counters, GroupPublisher* publisher,
                              Ref<RegistryItem>& item) = 0;

   // Appends what lies directly below a path that ends with "/", sub-directories with a "/" at
   // their end; of any other path, the counter of that name. Returns how many names it appended.
   virtual int EnumeratePath(std::string const& path, std::vector<std::string>& names) = 0;

   // Queries follow the registry: counters that come later are found as soon as they are there.
   virtual void CreateNamesQuery(std::vector<std::string> const& names, Ref<Query>& query) = 0;
   // Selects the counters whose names hold a match of a Perl regular expression. An invalid one
   // throws boost::regex_error, which is a std::runtime_error. So do the constructs that the
   // matcher can't run safely: "(*VERB)", "\Q" and, after "(?", all but groups, looking ahead or
   // behind, and the options i, m and s.
   virtual void CreateRegexQuery(std::string const& expression, bool caseSensitive,
                                 Ref<Query>& query) = 0;
};

// The process's registry, made on first use; borrowed, and valid until the process ends.
TAVRIK_API Registry* GetCounterRegistry();

}
