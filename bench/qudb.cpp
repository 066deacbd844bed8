// The database beside SQLite in memory, as it grows, in a map, and among watchers.
//
//   taskset -c 0-3 build/release/bench/bench_qudb
//
// Times are processor time for one operation or value: the best of a few rounds.

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#ifdef HAVE_SQLITE
#include <sqlite3.h>
#endif

#include <tavrik/lib/qudb.h>

namespace {

using Paths = std::vector<std::string>;

// Times single operations of the database and prints them in tables of two columns, with the ratio
// of the second to the first and the aim for it. Database sets up the same schema on the heap or
// in a memory map, and Nanoseconds does the timing. Measure takes one filled database through its
// operations in a fixed order, and the Compare functions set two such results, or two rivals, side
// by side. The aims are only printed; what ends the program early is a failed operation, through
// Check.
int constexpr kOperations = 200'000;

void Check(bool condition, char const* what) {
   if (condition) return;
   std::fprintf(stderr, "%s failed\n", what);
   std::exit(1);
}

template <class Work>
double Nanoseconds(size_t count, Work work, int rounds = 3) {
   // Processor time of this thread alone, so waiting and other threads do not count.
   auto const now = [] {
      timespec time;
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
      return time.tv_sec * 1e9 + time.tv_nsec;
   };
   double best = 1e30;
   while (rounds-- > 0) {
      double const start = now();
      work();
      // Other activity on the machine mostly adds time, so the smallest round is closest to the
      // true cost. Work that cannot be repeated has to ask for one round.
      best = std::min(best, now() - start);
   }
   return best / count;
}

template <class Operation>
double EachOf(Paths const& paths, Operation operation) {
   // Goes round the paths as often as needed: 100 paths are visited 2000 times each, 200,000 paths
   // once. The list must not be empty.
   return Nanoseconds(kOperations, [&] {
      for (int i = 0; i < kOperations; ++i) operation(paths[i % paths.size()].c_str());
   });
}

// Calls index with each position and prints the result in hexadecimal, so 255 gives
// "/item/#ff/size/". The format must take exactly one unsigned number.
template <class Index>
Paths MakePaths(int count, Index index, char const* format = "/item/#%x/size/") {
   Paths paths;
   for (int i = 0; i < count; ++i) {
      char path[QUDB_MAX_PATH];
      std::snprintf(path, sizeof path, format, unsigned(index(i)));
      paths.push_back(path);
   }
   return paths;
}

Paths AllPaths(int values) {
   return MakePaths(values, [](int i) { return i; });
}

Paths RandomPaths(int values) {
   // The fixed seed gives the same sequence in each run and to both rivals. Paths may repeat, and
   // they are made beforehand so that the drawing is not timed.
   return MakePaths(kOperations,
                    [&, random = std::mt19937(1)](int) mutable { return random() % values; });
}

class Database {
public:
   enum Kind { kHeap, kMap };

   explicit Database(Kind kind) {
      if (kind == kMap) {
         auto const file =
            std::filesystem::temp_directory_path() / ("qudbBench." + std::to_string(getpid()));
         // Room for 256 MiB, which has to hold the million values of the largest run.
         Check(Qudb_AllocSimpleMemMap(file.c_str(), 256 << 20, &_map) == 0 &&
                  Qudb_InitDbInterfaceFromMemMap(db, _map) == 0,
               "map");
      } else {
         Check(Qudb_AllocDb(&db) == 0, "database");
      }
      QudbDeclaration schema(db);
      schema.Open("item").Open("#").Tuple("size", QUDB_TYPE_INT, "0").Close().Close();
      // Stays empty; it is there for the watchers of another array in CompareWithWatchers.
      schema.Open("other").Tuple("#", QUDB_TYPE_INT, "0").Close();
      Check(schema.Finish() == 0 && Qudb_AllocCtx(db, &ctx) == 0, "context");
   }
   ~Database() {
      // Taken down in the reverse order: the context, the database it belongs to, then the map
      // beneath.
      Qudb_FreeCtx(ctx);
      Qudb_ReleaseDb(db);
      Qudb_FreeMemMap(_map);
   }

   // Whatever ran before, all sizes and both kinds pay for new pages.
   double Fill(Paths const& paths) {
      malloc_trim(0);
      // A single round, because a second would overwrite values instead of creating them.
      return Nanoseconds(
         paths.size(),
         [&] {
            for (auto const& path : paths) Check(Qudb_Set(ctx, path.c_str(), "4711") == 0, "fill");
         },
         1);
   }
   double Get(Paths const& paths) {
      char value[32];
      return EachOf(paths, [&](char const* path) {
         Check(Qudb_Get(ctx, path, value, sizeof value) == 0, "get");
      });
   }
   double Set(Paths const& paths) {
      int value = 0;
      return EachOf(paths,
                    [&](char const* path) { Check(Qudb_SetInt(ctx, path, ++value) == 0, "set"); });
   }

   // Points at the member for a map, whose set-up fills it in; on the heap Qudb_AllocDb replaces
   // the pointer.
   QudbDb* db = &_attachment;
   QudbCtx* ctx;

private:
   QudbDb _attachment;
   QudbMemMap* _map = nullptr;
};

void Heading(char const* title, char const* first, char const* second) {
   std::printf("\n%-26s%14s%14s%8s\n", title, first, second, "ratio");
}

// The ratio is the second over the first: 100 ns and 150 ns give 1.50. Against SQLite more is
// better, in the other tables less.
void Row(char const* name, double first, double second, char const* aim) {
   std::printf("  %-24s%11.0f ns%11.0f ns%8.2f   %s\n", name, first, second, second / first, aim);
}

#ifdef HAVE_SQLITE
void CompareWithSqlite() {
   Paths const all = AllPaths(100'000), random = RandomPaths(100'000);
   Database ours(Database::kHeap);
   ours.Fill(all);

   sqlite3* theirs;
   sqlite3_open(":memory:", &theirs);
   // WITHOUT ROWID keeps the rows in the tree of the primary key, so a search by path goes through
   // one tree, not two.
   sqlite3_exec(theirs, "CREATE TABLE t (path TEXT PRIMARY KEY, value INT) WITHOUT ROWID", nullptr,
                nullptr, nullptr);
   sqlite3_stmt *insert, *select, *update;
   sqlite3_prepare_v2(theirs, "INSERT INTO t VALUES (?1, 4711)", -1, &insert, nullptr);
   sqlite3_prepare_v2(theirs, "SELECT value FROM t WHERE path = ?1", -1, &select, nullptr);
   sqlite3_prepare_v2(theirs, "UPDATE t SET value = ?2 WHERE path = ?1", -1, &update, nullptr);
   auto const run = [](sqlite3_stmt* statement, char const* path, int expected) {
      // SQLite does not copy the path, so it must stay valid while bound; the lists above outlive
      // the statements.
      sqlite3_bind_text(statement, 1, path, -1, SQLITE_STATIC);
      Check(sqlite3_step(statement) == expected, "SQLite");
      // Fetches the value too, as the get on our side does.
      if (expected == SQLITE_ROW) sqlite3_column_int(statement, 0);
      // A statement must be reset before it can be bound and run again.
      sqlite3_reset(statement);
   };
   for (auto const& path : all) run(insert, path.c_str(), SQLITE_DONE);

   int value = 0;
   Heading("100,000 values, at random", "Tavrik", "SQLite");
   Row("get", ours.Get(random),
       EachOf(random, [&](char const* path) { run(select, path, SQLITE_ROW); }), "at least 1.2");
   Row("set", ours.Set(random),
       EachOf(random,
              [&](char const* path) {
                 // The path is bound inside run; a reset leaves the bindings in place.
                 sqlite3_bind_int(update, 2, ++value);
                 run(update, path, SQLITE_DONE);
              }),
       "at least 1.5");
   for (sqlite3_stmt* statement : {insert, select, update}) sqlite3_finalize(statement);
   sqlite3_close(theirs);
}
#endif

struct Costs {
   // All in nanoseconds for one operation or value, except the bytes.
   double fill, randomGet, get, set, sibling, traverse, query, unset, bytes;
};

Costs Measure(Database::Kind kind, int values) {
   Paths const all = AllPaths(values);
   // A hundred elements at even distances, every 100th of 10,000 or every 10,000th of 1,000,000.
   // As the number of paths is the same for both sizes, growth shows the cost of the search rather
   // than of a larger set of paths.
   auto const spread = [&](int i) { return i * (values / 100); };
   auto const used = [] { return mallinfo2().uordblks; };
   Database database(kind);
   QudbCtx* const ctx = database.ctx;
   // Taken after the paths and the empty database exist, so the difference is what the values
   // alone occupy on the heap.
   size_t const before = used();
   Costs costs = {database.Fill(all)};
   costs.bytes = double(used() - before) / values;
   costs.randomGet = database.Get(RandomPaths(values));
   // The other costs stay zero for a map; CompareSizes reads only its fill and random get.
   if (kind == Database::kMap) return costs;

   costs.get = database.Get(MakePaths(100, spread));
   costs.set = database.Set(MakePaths(100, spread));
   // The last element asked for is 9,900 of 10,000, so each one has a next sibling.
   costs.sibling = EachOf(MakePaths(100, spread, "/item/#%x/"), [&](char const* path) {
      char next[QUDB_MAX_PATH];
      Check(Qudb_GetNextSibling(ctx, path, next) == 0, "sibling");
   });
   costs.traverse = Nanoseconds(values, [&] {
      Check(Qudb_Traverse(
               ctx, "/item/", [](QudbCtx*, char const*, void*) { return 0; }, nullptr, false) == 0,
            "traverse");
   });
   QudbQuery* const query = Qudb_AllocQuery();
   QudbParseError parseError;
   QudbExecError execError;
   // Exactly 100 elements match at either size: those that the set above rewrote, which end with
   // values from 599,901 to 600,000. The rest still hold 4711.
   Check(Qudb_ParseQuery(query, "SELECT FROM $/item/# WHERE $size > 5000", &parseError) == 0,
         "parse");
   costs.query =
      Nanoseconds(values, [&] { Check(Qudb_ExecuteQuery(query, ctx, &execError) == 0, "query"); });
   Qudb_FreeQuery(query);
   malloc_trim(0);
   // Comes last because it empties the database, and runs once because a second round would find
   // nothing to remove. The node count then confirms it.
   costs.unset = Nanoseconds(
      values, [&] { Check(Qudb_Unset(ctx, "/item/") == 0, "unset"); }, 1);
   Check(Qudb_GetDbNodeCount(database.db, "/", false) == 0, "unset");
   return costs;
}

void CompareSizes() {
   Costs const small = Measure(Database::kHeap, 10'000), smallMap = Measure(Database::kMap, 10'000);
   Costs const large = Measure(Database::kHeap, 1'000'000),
               largeMap = Measure(Database::kMap, 1'000'000);
   Heading("Growth", "10,000", "1,000,000");
   // Pairs each name with a pointer to a member, which picks the same cost from both results.
   for (auto [name, cost] : {std::pair{"get", &Costs::get},
                             {"set", &Costs::set},
                             {"next sibling", &Costs::sibling},
                             {"fill", &Costs::fill},
                             {"traverse", &Costs::traverse},
                             {"query", &Costs::query},
                             {"unset all", &Costs::unset}})
      Row(name, small.*cost, large.*cost, "at most 2.5");
   std::printf("  %-24s%14.0f%14.0f%8s   at most 300\n", "bytes for a value", small.bytes,
               large.bytes, "");

   Heading("In a map", "heap", "map");
   Row("fill 10,000", small.fill, smallMap.fill, "at most 2");
   Row("get among 10,000", small.randomGet, smallMap.randomGet, "at most 2");
   Row("fill 1,000,000", large.fill, largeMap.fill, "at most 2");
   Row("get among 1,000,000", large.randomGet, largeMap.randomGet, "at most 2");
}

void CompareWithWatchers() {
   Database database(Database::kHeap);
   database.Fill(AllPaths(100'000));
   Paths const random = RandomPaths(100'000);
   // Measured before any watcher exists; both rows compare with it.
   double const alone = database.Set(random);
   Heading("1,000 contexts that watch", "alone", "beside them");
   for (auto [name, format] :
        {std::pair{"another array", "/other/#%x/"}, {"other elements", "/item/#%x/size/"}}) {
      std::vector<QudbCtx*> watchers;
      for (auto const& path : MakePaths(
              1000, [](int i) { return 100'000 + 1000 * i; }, format)) {
         Check(
            Qudb_AllocCtx(database.db, &watchers.emplace_back()) == 0 &&
               Qudb_RegisterCallback(watchers.back(), path.c_str(), QUDB_CB_WANT_UPDATES, 0) == 0,
            "watcher");
      }
      Row(name, alone, database.Set(random), "at most 1.5");
      // Freed in each pass so that the second kind of watcher is measured without the first.
      std::ranges::for_each(watchers, Qudb_FreeCtx);
   }
}

}

int main() {
#ifdef HAVE_SQLITE
   CompareWithSqlite();
#endif
   CompareSizes();
   CompareWithWatchers();
}
