#pragma once

#include <map>
#include <string>
#include <vector>

#include <tavrik/perfCounter/registry.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/rwLock.h>

namespace Tavrik::PerfCounter {

class QueryImpl;
class WarningLog;

// The registry's record of one group. It owns what the counter tree points to.
struct RegistryPublisher : public ObjectImpl {
   RegistryPublisher(int id, RefVector<Metadata> const& counters, GroupPublisher* publisher)
      : id(id), counters(counters), publisher(publisher) {}

   int const id;
   RefVector<Metadata> const counters;
   Ref<GroupPublisher> const publisher;
};

struct CounterNode {
   Metadata* metadata;
   RegistryPublisher* publisher;
};

// Every counter by its full name. The directories are only what names have in common.
using CounterTree = std::map<std::string, CounterNode>;

class RegistryImpl : public System::RWLockableObjectImpl, public virtual Registry {
public:
   RegistryImpl();
   ~RegistryImpl() override;

   std::string ToString() override;
   void Register(Metadata* counter, Publisher* publisher, Ref<RegistryItem>& item) override;
   void RegisterGroup(RefVector<Metadata> const& counters, GroupPublisher* publisher,
                      Ref<RegistryItem>& item) override;
   int EnumeratePath(std::string const& path, std::vector<std::string>& names) override;
   void CreateNamesQuery(std::vector<std::string> const& names, Ref<Query>& query) override;
   void CreateRegexQuery(std::string const& expression, bool caseSensitive,
                         Ref<Query>& query) override;

   void UnregisterGroup(int id);
   void RemoveQuery(QueryImpl* query);
   // The caller holds the lock.
   CounterTree const& GetCounters() const { return _counters; }

private:
   class RegistryItemImpl;

   void AddQuery(Ref<QueryImpl> const& created, Ref<Query>& query);
   void ValidateNewCounters(RefVector<Metadata> const& counters, WarningLog& warnings) const;
   void ClearQueries();

   Ref<Service::Logger> _logger;  // empty without an application
   int _nextGroupId = 0;
   std::map<int, Ref<RegistryPublisher>> _groups;
   CounterTree _counters;
   std::vector<QueryImpl*> _queries;  // they leave before they end
};

}
