/*
 * Tests the registry directly: listing by path, batches that are refused, release of foreign
 * objects, and the text dump. `Register` hands back the item that keeps a group registered, so a
 * test holds it for as long as it needs the counters. Comparing dumps before and after a call
 * shows whether anything was left behind.
 */
#include "perfCounter/registryImpl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/perfCounter/query.h>
#include "main/logger/capturedLog.h"
#include "perfCounter/testPublisher.h"

namespace Tavrik::PerfCounter {

using testing::ElementsAre;
using testing::IsEmpty;

class RegistryTest : public testing::Test {
protected:
   Ref<RegistryItem> Register(std::vector<std::string> const& names) {
      Ref<RegistryItem> item;
      registry->RegisterGroup(Counters(names), publisher.Get(), item);
      return item;
   }

   std::vector<std::string> List(std::string const& path) {
      // The entry put in first shows that `EnumeratePath` appends, and that it counts only what it
      // added.
      std::vector<std::string> names = {"before"};
      int added = registry->EnumeratePath(path, names);
      names.erase(names.begin());
      EXPECT_EQ(added, names.size());
      return names;
   }

   Ref<RegistryImpl> registry = MakeRef<RegistryImpl>();
   Ref<TestPublisher> publisher = MakeRef<TestPublisher>();
};

TEST_F(RegistryTest, ListsCountersLikeADirectory) {
   Ref<RegistryItem> first = Register({"/a/c/e", "/a/b", "/ab/x"}), second = Register({"/a/c/d"});
   EXPECT_THAT(List("/"), ElementsAre("/a/", "/ab/"));
   EXPECT_THAT(List("/a/"), ElementsAre("/a/b", "/a/c/"));
   EXPECT_THAT(List("/a/b"), ElementsAre("/a/b"));
   // "/a" is only a directory and lacks its slash; "/a/b/" asks for children of a counter, which
   // has none.
   for (char const* path : {"", "/a", "/a/b/", "/b/"}) EXPECT_THAT(List(path), IsEmpty()) << path;

   first->Unregister();
   // The second call must do nothing, not throw for a group that is gone.
   first->Unregister();
   // The directory stays as long as "/a/c/d" of the other group needs it.
   EXPECT_THAT(List("/a/"), ElementsAre("/a/c/"));
   second.Reset();
   EXPECT_THAT(List("/"), IsEmpty());
}

// A batch that is refused must leave nothing behind: its names would be taken for ever.
TEST_F(RegistryTest, RegistersAllOfABatchOrNone) {
   Service::CapturedLog log;
   Service::SetDefaultLogger(log.logger.Get());
   Ref<RegistryItem> taken = Register({"/taken"});
   std::string const before = registry->ToString();

   // "/new" is valid and comes first each time, so adding names before all are checked would show
   // in the dump.
   for (char const* name : {"", "/", "cpu/usage", "/cpu/", "/cpu//usage"}) {
      try {
         Register({"/new", name});
         ADD_FAILURE() << name;
      } catch (InvalidArgumentException const& error) {
         EXPECT_EQ(error.what(), std::string("Invalid argument : ") + name);
      }
   }
   EXPECT_THROW(Register({"/new", "/new"}), AlreadyExistsException);
   EXPECT_THROW(Register({"/new", "/taken"}), AlreadyExistsException);
   EXPECT_EQ(registry->ToString(), before);
   // Malformed names are reported by the exception alone; only the two duplicates leave a warning.
   EXPECT_EQ(log.Lines(),
             "warning 'Test'] ValidateNewCounters: Counter /new added twice.\n"
             "warning 'Test'] ValidateNewCounters: Counter /taken exists.\n");
   Service::SetDefaultLogger(nullptr);
}

// Foreign destructors run when the registry lets go: under its lock they would end the process.
TEST_F(RegistryTest, LetsGoOutsideItsLock) {
   Ref<RegistryItem> other = Register({"/other"});
   Ref<Query> query;
   registry->CreateNamesQuery({}, query);

   publisher = MakeRef<TestPublisher>();
   // Both calls need the registry's write lock, so this destructor can only finish when the lock
   // is free.
   publisher->atEnd = [&] {
      query.Reset();
      other->Unregister();
   };
   Ref<RegistryItem> item = Register({"/a"});
   // The fixture lets go of the first publisher, which leaves the registry with the last reference
   // to it.
   publisher = MakeRef<TestPublisher>();
   // Takes the place of the item that held "/a".
   registry->RegisterGroup(Counters({"/b"}), publisher.Get(), item);
   // Shows that `atEnd` ran during the registration above, when the replaced item took "/a" and
   // its publisher with it.
   EXPECT_FALSE(query);
   EXPECT_THAT(List("/"), ElementsAre("/b"));

   registry->CreateNamesQuery({}, query);
   // Replaces the first query, which must take the lock to leave the list, and so may end only
   // after `AddQuery` has released it.
   registry->CreateNamesQuery({}, query);
}

TEST_F(RegistryTest, Dump) {
   Ref<Query> query;
   registry->CreateNamesQuery({}, query);
   // Given out of order to show that the tree sorts by name; kept here because the dump prints
   // their addresses.
   RefVector<Metadata> counters = Counters({"/b", "/a"});
   Ref<RegistryItem> item;
   registry->RegisterGroup(counters, publisher.Get(), item);

   char tree[100];
   std::snprintf(tree, sizeof tree, "CounterTree = { {/a => %p}, {/b => %p}}",
                 static_cast<void*>(counters[1].Get()), static_cast<void*>(counters[0].Get()));
   EXPECT_THAT(
      registry->ToString(),
      testing::MatchesRegex(R"(\[.*RegistryImpl.* Publisher = \{ \[.*RegistryPublisher.*\]\} .*)"));
   EXPECT_THAT(registry->ToString(), testing::HasSubstr(tree));
   EXPECT_THAT(registry->ToString(), testing::EndsWith(" Queries = { " + query->ToString() + "}"));
}

}
