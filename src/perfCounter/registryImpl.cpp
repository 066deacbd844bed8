/*
 * Keeps counters in groups under unique full names, together with the list of queries that select
 * from them. A registration checks all names, records the group, makes the item that can undo it,
 * fills the tree and has the queries forget their selections; `UnregisterGroup` takes the same
 * records out again. One read-write lock guards groups, tree and query list. Whatever may run a
 * foreign destructor is declared before the guard, so that it ends after the lock is released. The
 * tree's raw pointers stay valid because a group's record outlives its nodes.
 */
#include "perfCounter/registryImpl.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <sstream>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include "main/lib/installedApp.h"
#include "perfCounter/queryImpl.h"
#include "perfCounter/warningLog.h"

namespace Tavrik::PerfCounter {

namespace {

// Serves one counter as a group.
class SingleGroupPublisher : public ObjectImpl, public virtual GroupPublisher {
public:
   SingleGroupPublisher(Metadata* counter, Publisher* publisher)
      : _counter(counter), _publisher(publisher) {}

   // Pushes one value for each counter, in the order asked, so that values and counters stay in
   // step.
   void CollectValues(RefVector<Metadata> const& counters, std::vector<Value>& values) override {
      for (Ref<Metadata> const& counter : counters) {
         if (counter != _counter) throw InvalidArgumentException(_counter->GetName());
         values.push_back(_publisher->GetValue(counter.Get()));
      }
   }

private:
   Ref<Metadata> const _counter;
   Ref<Publisher> const _publisher;
};

// "/cpu/usage" passes; "", "/", "cpu/usage", "/cpu/" and "/cpu//usage" do not. A slash at the end
// must stay out of names because `EnumeratePath` takes it as the mark of a directory.
bool IsCounterName(std::string const& name) {
   return name.starts_with('/') && !name.ends_with('/') && name.find("//") == std::string::npos;
}

}

// The caller's hold on one group: the registration ends with `Unregister` or with the last
// reference to the item. Until then it keeps the registry alive.
class RegistryImpl::RegistryItemImpl : public ObjectImpl, public virtual RegistryItem {
public:
   RegistryItemImpl(RegistryImpl* registry, int group) : _registry(registry), _group(group) {}
   ~RegistryItemImpl() override {
      try {
         Unregister();
      } catch (std::exception const& error) {
         WarningLog().Add("Exception %1 thrown while unregistering a group of counters", &error);
      }
   }

   void Unregister() override {
      // Emptying the member first makes a second call, or the destructor after a call, do nothing.
      // The local reference keeps the registry alive until its lock is released.
      if (Ref<RegistryImpl> registry = std::exchange(_registry, nullptr))
         registry->UnregisterGroup(_group);
   }

private:
   Ref<RegistryImpl> _registry;  // empty once the group is unregistered
   int const _group;
};

RegistryImpl::RegistryImpl() {
   Service::App* app = Service::InstalledApp();
   if (Service::Logger* logger = app ? app->GetAppLogger() : nullptr)
      logger->CreateLogger("PerfCounter::Registry", _logger);
}

// Queries and items keep the registry alive, so both warnings tell of a broken one.
RegistryImpl::~RegistryImpl() {
   WarningLog warnings(_logger);
   if (!_queries.empty())
      warnings.Add("Destruction: Queries are still registered -- %1 queries.", _queries.size());
   if (!_counters.empty())
      warnings.Add("Destruction: Counters are still registered -- %1 counters.", _counters.size());
}

void RegistryImpl::Register(Metadata* counter, Publisher* publisher, Ref<RegistryItem>& item) {
   // The temporary publisher lives until the call returns; by then the group's record holds its
   // own reference.
   RegisterGroup({counter}, MakeRef<SingleGroupPublisher>(counter, publisher).Get(), item);
}

void RegistryImpl::RegisterGroup(RefVector<Metadata> const& counters, GroupPublisher* publisher,
                                 Ref<RegistryItem>& item) {
   WarningLog warnings(_logger);
   // Ends after the lock: with it goes what `item` held before, or a group that was half added.
   Ref<RegistryItem> registered;
   System::WriteGuard guard(*this);
   // Comes before any change, so a refused name leaves the registry as it was.
   ValidateNewCounters(counters, warnings);

   auto group = MakeRef<RegistryPublisher>(_nextGroupId++, counters, publisher);
   _groups.emplace(group->id, group);
   // Made before the tree is filled: if an insertion throws, this item's destructor runs after the
   // guard and removes the group with the nodes added so far.
   registered = MakeRef<RegistryItemImpl>(this, group->id);
   for (Ref<Metadata> const& counter : counters)
      _counters.emplace(counter->GetName(), CounterNode{counter.Get(), group.Get()});
   ClearQueries();
   // Comes last, so a call that fails leaves `item` untouched.
   registered.Swap(item);
}

void RegistryImpl::ValidateNewCounters(RefVector<Metadata> const& counters,
                                       WarningLog& warnings) const {
   // Finds repeats within the batch, such as "/new" given twice, which the tree cannot show
   // because nothing has been added yet.
   std::set<std::string> seen;
   for (Ref<Metadata> const& counter : counters) {
      std::string const& name = counter->GetName();
      if (!IsCounterName(name)) throw InvalidArgumentException(name);
      if (!seen.insert(name).second) {
         warnings.Add("ValidateNewCounters: Counter %1 added twice.", name);
         throw AlreadyExistsException();
      }
      if (_counters.contains(name)) {
         warnings.Add("ValidateNewCounters: Counter %1 exists.", name);
         throw AlreadyExistsException();
      }
   }
}

void RegistryImpl::UnregisterGroup(int id) {
   // Ends after the lock: a publisher's destructor may use the registry.
   Ref<RegistryPublisher> group;
   System::WriteGuard guard(*this);
   auto found = _groups.find(id);
   if (found == _groups.end()) throw NotFoundException();
   // Moves the reference out of the map, so that erasing the entry does not end the group under
   // the lock.
   group.Swap(found->second);
   _groups.erase(found);

   // The queries drop their references to metadata while `group` still holds its own, so no
   // metadata ends here under the lock.
   ClearQueries();
   for (Ref<Metadata> const& counter : group->counters) {
      auto node = _counters.find(counter->GetName());
      // After a registration that broke off, some names have no node, and another thread may have
      // taken them since. A node of another group stays.
      if (node != _counters.end() && node->second.publisher == group.Get()) _counters.erase(node);
   }
}

// Appends to `names` and returns how many were added. A path without a slash at the end stands for
// one counter, never for a directory.
int RegistryImpl::EnumeratePath(std::string const& path, std::vector<std::string>& names) {
   System::ReadGuard guard(*this);
   if (!path.ends_with('/')) {
      if (!_counters.contains(path)) return 0;
      names.push_back(path);
      return 1;
   }

   std::set<std::string> children;
   // The tree is sorted, so all names that begin with the path lie next to each other from here
   // on.
   for (auto counter = _counters.lower_bound(path);
        counter != _counters.end() && counter->first.starts_with(path); ++counter) {
      // With the path "/a/", "/a/b" has no further slash and is listed whole, while "/a/c/d" and
      // "/a/c/e" are both cut to "/a/c/", which the set keeps once.
      size_t slash = counter->first.find('/', path.size());
      children.insert(slash == std::string::npos ? counter->first
                                                 : counter->first.substr(0, slash + 1));
   }
   names.insert(names.end(), children.begin(), children.end());
   return static_cast<int>(children.size());
}

void RegistryImpl::CreateNamesQuery(std::vector<std::string> const& names, Ref<Query>& query) {
   AddQuery(MakeNamesQuery(this, names), query);
}

void RegistryImpl::CreateRegexQuery(std::string const& expression, bool caseSensitive,
                                    Ref<Query>& query) {
   // The query is made before `AddQuery` takes the lock, so compiling an expression holds nobody
   // up, and one that throws never reaches the list.
   AddQuery(MakeRegexQuery(this, expression, caseSensitive), query);
}

void RegistryImpl::AddQuery(Ref<QueryImpl> const& created, Ref<Query>& query) {
   Ref<Query> added(created);  // ends after the lock, as what `query` held before
   System::WriteGuard guard(*this);
   _queries.push_back(created.Get());
   added.Swap(query);
}

// Takes the write lock itself, so a query must not end in a thread that holds the lock. One that
// never got onto the list is passed over.
void RegistryImpl::RemoveQuery(QueryImpl* query) {
   System::WriteGuard guard(*this);
   auto found = std::find(_queries.begin(), _queries.end(), query);
   if (found != _queries.end()) _queries.erase(found);
}

void RegistryImpl::ClearQueries() {
   for (QueryImpl* query : _queries) query->Clear();
}

std::string RegistryImpl::ToString() {
   System::ReadGuard guard(*this);
   std::ostringstream text;
   // Each title opens the brace that this closes. The separator is empty for the first entry and
   // ", " from the second on.
   auto list = [&](char const* title, auto const& entries, auto write) {
      text << title;
      char const* separator = "";
      for (auto const& entry : entries) {
         text << std::exchange(separator, ", ");
         write(entry);
      }
      text << "}";
   };

   text << ObjectImpl::ToString();
   list(" Publisher = { ", _groups, [&](auto& group) { text << group.second->ToString(); });
   list(" CounterTree = { ", _counters, [&](auto& counter) {
      text << "{" << counter.first << " => " << counter.second.metadata << "}";
   });
   list(" Queries = { ", _queries, [&](QueryImpl* query) { text << query->ToString(); });
   return text.str();
}

Registry* GetCounterRegistry() {
   // Never destroyed: threads may outlive main.
   static auto* const registry = new Ref<RegistryImpl>(new RegistryImpl);
   return registry->Get();
}

}
