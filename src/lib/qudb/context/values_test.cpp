/*
 * Tests reading, writing and committing values through the public calls, on a small database that
 * TestDatabase sets up. The first tests each pin down one rule by comparing results, log lines and
 * the printed tuples, where the number in brackets is a tuple's sequence number. The last two run
 * a long random series of calls against Model, a plain map with the same rules, once on a counting
 * heap and once in a memory map.
 */
#include <map>
#include <random>
#include <set>
#include <thread>

#include <tavrik/lib/qudb/memMap.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/qudb/containers/testPool.h"
#include "lib/qudb/testDatabase.h"

using namespace Tavrik::Qudb;
using testing::HasSubstr;
using testing::Not;

namespace {

struct QudbValues : testing::Test, TestDatabase {};

TEST_F(QudbValues, PathReadsAsItsDefaultUntilItIsSet) {
   EXPECT_EQ(Get("/a/x/"), "default 0");
   Set({{"/a/x/", "5"}});
   EXPECT_EQ(Get("a/x"), "5");
   EXPECT_EQ(Tuples(), "/a/x/ = 5 (1)\n");
   EXPECT_EQ(Qudb_Unset(ctx, "/a/"), 0);
   // Unsetting a plain path keeps its tuple, and the number goes on from 1 to 2.
   EXPECT_EQ(Tuples(), "/a/x/ = (null) (2) not set\n");
   EXPECT_EQ(Qudb_IsSet(ctx, "/a/x/"), 1);

   EXPECT_EQ(Qudb_Set(ctx, "/b/", "1"), QUDB_E_NO_SCHEMA);
   for (size_t length : {254, 10000}) {
      // The length counts both slashes, so the first name has 252 letters.
      std::string const path = "/" + std::string(length - 2, 'x') + "/";
      EXPECT_EQ(Qudb_Set(ctx, path.c_str(), "1"), QUDB_E_BAD_PATH);
      EXPECT_EQ(Get(path), "error -16");
   }
}

TEST_F(QudbValues, ConversionsLoseNothing) {
   int number;
   // Qudb_GetInt takes what fits 32 bits, signed or unsigned: 4294967295 is the last that passes,
   // one more fails with -11.
   for (auto [value, result] :
        {std::pair<int64_t, int>{-5000000000, -11}, {4294967296, -11}, {4294967295, 0}, {-5, 0}}) {
      ASSERT_EQ(Qudb_SetInt64(ctx, "/a/x/", value), 0);
      EXPECT_EQ(Qudb_GetInt(ctx, "/a/x/", &number), result) << value;
   }
   // From the last round; the next check needs it too, as "-5" and its terminator don't fit in two
   // bytes.
   EXPECT_EQ(number, -5);
   char bytes[4];
   EXPECT_EQ(Qudb_Get(ctx, "/a/x/", bytes, 2), QUDB_E_BUFFER_TOO_SMALL);

   ASSERT_EQ(Qudb_SetBinary(ctx, "/a/bytes/", "a\0bc", 4), 0);
   int size = 3;
   EXPECT_EQ(Qudb_GetBinary(ctx, "/a/bytes/", bytes, &size), QUDB_E_BUFFER_TOO_SMALL);
   // `size` isn't set again: the failed call has raised it from 3 to the 4 that are needed.
   EXPECT_EQ(Qudb_GetBinary(ctx, "/a/bytes/", bytes, &size), 0);
   EXPECT_EQ(std::string(bytes, size), std::string("a\0bc", 4));

   Bool modified;
   // The path isn't set yet, and 0 is what it reads as, so nothing is modified.
   EXPECT_TRUE(Qudb_SetIntIfModified(ctx, "/a/y/", 0, &modified) == 0 && !modified);
   EXPECT_TRUE(Qudb_SetIntIfModified(ctx, "/a/y/", 1, &modified) == 0 && modified);
}

TEST_F(QudbValues, TransactionFailsWhenWhatItSawHasChanged) {
   auto const other = NewContext();
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), QUDB_E_NOT_IN_TRANSACTION);
   // A transaction that has only read ends well although its value is out of date; with a write,
   // the same read makes the commit fail.
   for (bool writes : {false, true}) {
      ASSERT_EQ(Qudb_BeginTransaction(ctx), 0);
      EXPECT_EQ(Qudb_BeginTransaction(ctx), QUDB_E_IN_TRANSACTION);
      std::string const seen = Get("/a/x/");
      EXPECT_EQ(Qudb_SetInt(other.get(), "/a/x/", 7 + writes), 0);
      // The other context has committed by now, but the transaction repeats its first read.
      EXPECT_EQ(Get("/a/x/"), seen);
      if (writes) Set({{"/a/y/", "1"}});
      EXPECT_EQ(Qudb_EndTransaction(ctx, true), writes ? QUDB_E_STALE : 0);
   }
   // The write to /a/y/ is missing, as it failed together with the stale read.
   EXPECT_EQ(Tuples(), "/a/x/ = 8 (2)\n");
   // Both numbers are 2: the read found the tuple at 1 and expected 2 to be next, and the other
   // context's write has taken it.
   EXPECT_THAT(
      log.Lines(),
      HasSubstr(
         "[Qudb_Get] Stale data for path: /a/x/ (current value '8' -> new value '7') [2->2]"));
}

// The new element's numbers begin where the old one's did.
TEST_F(QudbValues, TransactionFailsWhenAnElementThatItReadWasMadeAnew) {
   auto const other = NewContext();
   for (bool reads : {true, false}) {
      EXPECT_EQ(Qudb_SetInt(other.get(), "/car/#3/x/", 1), 0);
      // The transaction starts with the tuple at 1 and expects to write 2. The other context
      // removes the element and makes it again, so its tuple is at 1 once more and the number
      // fits. Only the transaction that has read can tell the difference; the blind write goes
      // through.
      Qudb_BeginTransaction(ctx);
      if (reads) Get("/car/#3/x/");
      Set({{"/car/#3/x/", "2"}});
      EXPECT_EQ(Qudb_Unset(other.get(), "/car/#3/"), 0);
      EXPECT_EQ(Qudb_SetInt(other.get(), "/car/#3/x/", 500), 0);
      EXPECT_EQ(Qudb_EndTransaction(ctx, true), reads ? QUDB_E_STALE : 0);
      EXPECT_EQ(Get("/car/#3/x/"), reads ? "500" : "2");
      // Lets the second round start without the element, like the first.
      EXPECT_EQ(Qudb_Unset(ctx, "/car/#3/"), 0);
   }
}

TEST_F(QudbValues, WarningsShowNoSecretAndForgeNoLine) {
   EXPECT_EQ(Qudb_Set(ctx, "/a/secret/", "hunter"), QUDB_E_TYPE_MISMATCH);
   Qudb_BeginTransaction(ctx);
   Set({{"/a/secret/", "1hunter"}});
   // The open transaction has made its write for a path without a tuple. This one creates the
   // tuple first, so the commit is stale and has two values to keep out of its warning.
   EXPECT_EQ(Qudb_Set(NewContext().get(), "/a/secret/", "2hunter"), 0);
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), QUDB_E_STALE);
   EXPECT_EQ(Qudb_Set(ctx, "/a\nforged/", "\nforged"), QUDB_E_NO_SCHEMA);
   EXPECT_THAT(log.Lines(),
               HasSubstr("Qudb_Set: Failed to set /a/secret/ to <hidden> (Type mismatch)"));
   // Part of all three values, so one search covers them.
   EXPECT_THAT(log.Lines(), Not(HasSubstr("hunter")));
   EXPECT_THAT(log.Lines(), Not(HasSubstr("\nforged")));
}

TEST_F(QudbValues, CrossReferenceLeadsToItsTarget) {
   // The reference has no target yet.
   EXPECT_EQ(Get("/favourite/x/"), "error -18");
   Set({{"/favourite/", "/car/#7/"}, {"/favourite/x/", "3"}});
   EXPECT_EQ(Get("/favourite/"), "/car/#7/");
   // The second value was written through the reference and lies at its target, with nothing under
   // /favourite/. The reference is stored relative, though it was set and is read as absolute.
   EXPECT_EQ(Tuples(), "/car/#7/x/ = 3 (1)\n/favourite/ = ../car/#7/ (1)\n");
   EXPECT_TRUE(Qudb_CheckPath(ctx, "/favourite/x/", "/car/#/x/"));
}

TEST_F(QudbValues, AnotherChoiceUnsetsTheOldBranch) {
   EXPECT_EQ(Qudb_Set(ctx, "/drive/battery/", "1"), QUDB_E_ONEOF_CONFLICT);
   // Choosing "fuel" a second time must not unset the litres.
   Set({{"/drive/", "fuel"}, {"/drive/fuel/litres/", "40"}, {"/drive/", "fuel"}});
   Qudb_BeginTransaction(ctx);
   // Refused for its type before the old branch is touched.
   EXPECT_EQ(Qudb_Set(ctx, "/drive/", "wind"), QUDB_E_TYPE_MISMATCH);
   EXPECT_EQ(Get("/drive/fuel/litres/"), "40");
   Set({{"/drive/", "battery"}, {"/drive/battery/", "80"}});
   EXPECT_EQ(Qudb_Set(ctx, "/drive/fuel/litres/", "1"), QUDB_E_ONEOF_CONFLICT);
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), 0);
   // /drive/ has had three commits: "fuel" twice, then "battery". Inside the transaction its unset
   // and its set share one entry, and so take one number.
   EXPECT_EQ(Tuples(),
             "/drive/ = battery (3)\n/drive/battery/ = 80 (1)\n/drive/fuel/litres/ = (null) (2) "
             "not set\n");
}

TEST_F(QudbValues, ThreadsLoseNoUpdate) {
   // Stale commits are expected here in great numbers, and their warnings would fill the log.
   log.logger->SetLevel(Tavrik::Service::Logger::error);
   std::vector<std::jthread> threads;
   for (int i = 0; i < 8; ++i) {
      // A transaction belongs to its context, so each thread needs its own.
      threads.emplace_back([&, own = NewContext()] {
         for (int done = 0; done < 10000;) {
            int value = 0;
            Qudb_BeginTransaction(own.get());
            Qudb_GetInt(own.get(), "/a/x/", &value);
            Qudb_SetInt(own.get(), "/a/x/", value + 1);
            int const result = Qudb_EndTransaction(own.get(), true);
            ASSERT_TRUE(result == 0 || result == QUDB_E_STALE);
            // A stale round is tried again without being counted, so each thread adds exactly
            // 10000.
            if (result != 0) continue;
            ASSERT_EQ(Qudb_SetInt(own.get(), "/a/y/", ++done), 0);
         }
      });
   }
   // Joins the threads before the result is read.
   threads.clear();
   // 8 threads with 10000 commits each make 80000. The very last write to /a/y/ is also its own
   // thread's last, hence 10000.
   EXPECT_EQ(Tuples(), "/a/x/ = 80000 (80000)\n/a/y/ = 10000 (80000)\n");
}

// Values by path. A plain path that was unset stays, empty, and keeps its element alive.
class Model {
public:
   void Set(std::string const& path, std::string const& value) { _values[path] = value; }
   void Unset(std::string const& path) {
      for (auto at = _values.lower_bound(path);
           at != _values.end() && at->first.starts_with(path);) {
         // Where the last component of the unset path begins. A '#' from there on means that the
         // path is an element or has one below it. Unsetting /car/#3/wheel/ gives 7, so
         // /car/#3/wheel/#1/ is erased; unsetting /car/#3/x/ also gives 7, finds none and only
         // empties the value.
         size_t const last = path.rfind('/', path.size() - 2);
         at->second.clear();
         at = at->first.find('#', last) != std::string::npos ? _values.erase(at) : ++at;
      }
   }
   std::string Get(std::string const& path) const {
      auto const found = _values.find(path);
      return found == _values.end() || found->second.empty() ? "default 0" : found->second;
   }
   std::string Elements(std::string const& parent) const {
      std::set<std::string> names;
      for (auto const& [path, value] : _values) {
         // For the parent /car/ and the path /car/#3/x/ the next slash is at 7, which gives
         // "car/#3/". Emptied paths count as well, as they keep their element.
         if (path.starts_with(parent)) names.insert(path.substr(1, path.find('/', parent.size())));
      }
      std::string all;
      for (auto const& name : names) all += name + " ";
      return all;
   }

private:
   std::map<std::string, std::string> _values;
};

void CompareWithModel(MemPool* pool) {
   TestDatabase const database(pool);
   // A fixed seed, so that a failure comes again at the same step i.
   std::mt19937 random(1);
   // Only twelve names, so that elements are often met again, unset and made anew.
   auto const element = [&] { return "#" + std::to_string(random() % 12) + "/"; };
   Model model, committed;
   bool inTransaction = false;
   for (int i = 0; i < 100000; ++i) {
      std::string const car = "/car/" + element();
      std::string const leaf = car + (random() % 3 ? "wheel/" + element() : "x/");
      int const choice = random() % 100;
      if (choice < 45) {
         // The step makes each value unique, and the tail varies its length.
         std::string const value = std::to_string(i) + std::string(random() % 24, 'v');
         ASSERT_EQ(Qudb_Set(database.ctx, leaf.c_str(), value.c_str()), 0);
         model.Set(leaf, value);
      } else if (choice < 58) {
         // Inside a transaction, what keeps an element alive is decided at the commit.
         std::string const path = random() % 200 == 0            ? "/car/"
                                  : inTransaction || choice < 48 ? car
                                  : choice < 50                  ? car + "wheel/"
                                                                 : leaf;
         ASSERT_EQ(Qudb_Unset(database.ctx, path.c_str()), 0);
         model.Unset(path);
      } else if (choice < 80) {
         ASSERT_EQ(database.Get(leaf), model.Get(leaf)) << i;
      } else if (choice < 90) {
         std::string const parent = choice < 85 ? "/car/" : car + "wheel/";
         ASSERT_EQ(database.Siblings((parent + "#").c_str()), model.Elements(parent)) << i;
      } else if (inTransaction = !inTransaction; inTransaction) {
         ASSERT_EQ(Qudb_BeginTransaction(database.ctx), 0);
         // Restored below when the transaction is given up, as happens for 3 of the 10 choices
         // that end one.
         committed = model;
      } else {
         ASSERT_EQ(Qudb_EndTransaction(database.ctx, choice < 97), 0);
         if (choice >= 97) model = committed;
      }
   }
}

TEST(WordSizeQudbModel, AgreesOnTheHeapAndLeaksNothing) {
   MeteredPool pool;
   CompareWithModel(&pool);
   // The database has gone with the call, so each block must have come back.
   EXPECT_EQ(MeteredPool::blocks, 0);
}

TEST(WordSizeQudbModel, AgreesInAMap) {
   Tavrik::Lib::ScratchDirectory const directory;
   QudbMemMap* map;
   QudbDb attached;
   ASSERT_EQ(Qudb_AllocSimpleMemMap((directory.Path() + "/map").c_str(), 1 << 20, &map), 0);
   ASSERT_EQ(Qudb_InitDbInterfaceFromMemMap(&attached, map), 0);
   CompareWithModel(&attached.pool);
   Qudb_DestroyDbInterface(&attached);
   Qudb_FreeMemMap(map);
}

}
