/*
 * Checks how processes share a database through a map's file: when they start together, call one
 * another back, die at bad moments or fill the map. Most tests fork children with Spawn, and each
 * child builds an Attachment of its own on the fixture's path. What a child finds comes back as
 * its exit status, because an expectation that fails there wouldn't reach the parent. The last
 * test covers the base64 wrappers.
 */
#include <tavrik/lib/qudb/memMap.h>

#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <functional>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include <tavrik/lib/qudb/base64.h>
#include <tavrik/lib/qudb/callback.h>
#include <tavrik/lib/qudb/declare.h>
#include <tavrik/lib/qudb/navigate.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/qudb/context/tenants.h"
#include "lib/qudb/database/database.h"
#include "lib/qudb/testPoll.h"

using namespace Tavrik::Qudb;
namespace fs = std::filesystem;

namespace {

// One party's map, database and context.
struct Attachment {
   explicit Attachment(std::string const& path, unsigned size = 1 << 20) {
      result = Qudb_AllocSimpleMemMap(path.c_str(), size, &map);
      if (result >= 0) result = Qudb_InitDbInterfaceFromMemMap(&db, map);
      if (result < 0) return;
      // Kept apart from `result`, which must go on telling a new database, 0, from one that was
      // found, 1. Only a failure replaces it.
      int status = QudbDeclaration(&db)
                      .Open("item")
                      .Open("#")
                      .Tuple("size", QUDB_TYPE_INT, "0")
                      .Tuple("name", QUDB_TYPE_STR)
                      .Close()
                      .Close()
                      .Finish();
      if (status >= 0) status = Qudb_AllocCtx(&db, &ctx);
      if (status < 0) result = status;
   }
   // In the reverse order of the constructor: context and database lie in the map's heap, which
   // Qudb_FreeMemMap unmaps.
   ~Attachment() {
      Qudb_FreeCtx(ctx);
      Qudb_DestroyDbInterface(&db);
      Qudb_FreeMemMap(map);
   }

   int Add() {
      // Comes back with a slash at its end, so that a name can follow directly.
      char element[QUDB_MAX_PATH];
      int const status = Qudb_NewArrayIndex(ctx, "/item/#", element);
      return status < 0 ? status : Qudb_SetInt(ctx, (std::string(element) + "size").c_str(), 1);
   }
   int Size() {
      int size;
      int const status = Qudb_GetArraySize(ctx, "/item/#", &size);
      return status < 0 ? status : size;
   }
   // The callback gets `this` back as its second argument. That is an address of the registering
   // process, so the object must stay where it is, and no other process may follow it.
   int Watch(IQudbPoll* poll) {
      QudbUpdateFn const count = [](uintptr_t, uintptr_t self, QudbUpdateInfo*) {
         ++reinterpret_cast<Attachment*>(self)->calls;
      };
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, uintptr_t(count));
      int const status = Qudb_RegisterCallback(
         ctx, "/item/#", QUDB_CB_SUBTREE | QUDB_CB_WANT_UPDATES, uintptr_t(this));
      return status < 0 ? status : Qudb_PollRegister(ctx, poll);
   }

   int result;
   QudbMemMap* map = nullptr;
   QudbDb db = {};
   QudbCtx* ctx = nullptr;
   int calls = 0;
};

// The child ends by _exit, so it neither returns into the test framework nor destroys its copies
// of the parent's objects, which would leave the map in the parent's name. The alarm ends a child
// that hangs, which then shows as a status other than 0.
pid_t Spawn(std::function<bool()> const& body) {
   pid_t const child = fork();
   if (child != 0) return child;
   alarm(60);
   _exit(body() ? 0 : 1);
}

// The raw status: 0 when the body gave true, 256 when it gave false, and the signal's number after
// a kill, so it can be compared with SIGKILL directly. -1 stays when the wait fails.
int StatusOf(pid_t child) {
   int status = -1;
   waitpid(child, &status, 0);
   return status;
}

// As the first process of a new PID namespace.
int StatusInContainer(std::function<bool()> const& body) {
   // unshare doesn't move its caller, but the children that it forks afterwards. So this takes two
   // forks, and the test itself stays in its own namespace.
   return StatusOf(Spawn([&] { return unshare(CLONE_NEWPID) == 0 && StatusOf(Spawn(body)) == 0; }));
}

// Holds processes back until all of them have arrived, and then until the test lets them go.
class Barrier {
public:
   void Arrive() const {
      eventfd_t one;
      eventfd_write(_arrived.Get(), 1);
      eventfd_read(_released.Get(), &one);
   }
   // A process that has failed must arrive all the same.
   void Await(int count) const {
      for (eventfd_t one; count-- > 0;) eventfd_read(_arrived.Get(), &one);
   }
   void Release(int count) const { eventfd_write(_released.Get(), count); }

private:
   // The counters are shared across fork. As semaphores they give 1 to each read: Release(8) lets
   // eight readers through, where a plain counter would hand all 8 to the first and leave seven
   // asleep.
   Tavrik::System::Descriptor const _arrived{eventfd(0, EFD_SEMAPHORE)};
   Tavrik::System::Descriptor const _released{eventfd(0, EFD_SEMAPHORE)};
};

// Each test has a fresh directory. Where it is empty at the end, the map's file and the wake-up
// fifos beside it are gone.
class MemMapTest : public testing::Test {
protected:
   static constexpr int kProcesses = 8;

   void FillTogether(int rounds) {
      for (int round = 0; round < rounds; ++round) {
         // `start` holds the children until all exist, so that they race to create the file.
         // `filled` keeps each from leaving or counting before all have added theirs, so that each
         // must see 8 * 1000 = 8000 elements.
         Barrier const start, filled;
         std::vector<pid_t> children(kProcesses);
         for (pid_t& child : children) {
            child = Spawn([&] {
               start.Arrive();
               Attachment own(path, 4 << 20);
               for (int i = 0; i < 1000 && own.result >= 0; ++i) own.result = own.Add();
               filled.Arrive();
               return own.result >= 0 && own.Size() == kProcesses * 1000;
            });
         }
         for (Barrier const* barrier : {&start, &filled}) {
            barrier->Await(kProcesses);
            barrier->Release(kProcesses);
         }
         for (pid_t child : children) EXPECT_EQ(StatusOf(child), 0);
         ASSERT_TRUE(fs::is_empty(directory.Path()));
      }
   }

   Tavrik::Lib::ScratchDirectory const directory;
   std::string const path = directory / "map";
};

// A host program's lock, which its forks take. That is known before the library is loaded, as where
// it is a plug-in: handlers of its own would run first.
constinit std::mutex hostsLock;
// Handlers that run before a fork do so in the reverse order of their registration. The one
// registered first thus takes its lock last, after those of any library that came later, and gives
// it back first in parent and child.
void LockAtFork() {
   auto const unlock = [] { hostsLock.unlock(); };
   pthread_atfork([] { hostsLock.lock(); }, unlock, unlock);
}
// The loader runs this array before the initializers of the shared libraries. The mutex is ready
// by then, as it is initialized at compile time.
[[gnu::section(".preinit_array"), gnu::used]] void (*const kBeforeLibraries)() = LockAtFork;

using SoakMemMap = MemMapTest;
using WordSizeMemMap = MemMapTest;

}

TEST_F(WordSizeMemMap, TheLastToLeaveRemovesTheFile) {
   auto first = std::make_unique<Attachment>(path);
   EXPECT_EQ(first->result, 0);
   EXPECT_EQ(first->Add(), 0);
   EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);

   // Someone who keeps only the map keeps the database too, even with a copy of the descriptor.
   QudbMemMap* keeper;
   // The duplicate shares its opening of the file with `first`, but HandleFor opens the file anew,
   // so the keeper holds locks of its own. 5520 is the smallest map, 4496 bytes of header and 1024
   // of heap; attaching with less than the whole is allowed.
   ASSERT_EQ(Qudb_AllocMemMap(dup(Qudb_MemMapGetHandle(first->map)), false, 5520, nullptr, &keeper),
             0);
   EXPECT_EQ(Qudb_MemMapGetSize(keeper), 1u << 20);
   QudbDb db;
   // This handle has mapped 5520 bytes of 1 MiB, and the database may lie behind them.
   EXPECT_EQ(Qudb_InitDbInterfaceFromMemMap(&db, keeper), QUDB_E_BAD_ARG);
   first.reset();
   {
      // The size 0 would be too small for a new map. Here the header gives it, because the
      // keeper's lock has kept the file.
      Attachment second(path, 0);
      Qudb_FreeMemMap(keeper);
      EXPECT_EQ(second.result, 1);
      EXPECT_EQ(second.Size(), 1);
      EXPECT_TRUE(fs::exists(path));
   }
   EXPECT_FALSE(fs::exists(path));
}

TEST_F(MemMapTest, RefusesWhatIsNoMapAndLeavesItAlone) {
   // The temporary lives until the end of the whole expression, so the file is read while the map
   // is in use. Only then does the Attachment leave and remove it.
   std::string const whole = (Attachment(path), directory.Read("map"));
   std::string otherWordSize = whole;
   otherWordSize.replace(whole.find("-bit") - 2, 2, sizeof(void*) == 8 ? "32" : "64");
   // In turn: too short for a label, no signature, a whole label of a file that is too short, the
   // same with a whole header, and the other word size. None counts as a leftover, which would be
   // deleted and made anew.
   for (std::string const& content :
        {std::string("text"), std::string(10'000, '\0'), whole.substr(0, 100),
         whole.substr(0, 10'000), otherWordSize}) {
      directory.Write("map", content);
      EXPECT_EQ(Attachment(path).result, QUDB_E_SHM_NOT_FORMATTED);
      EXPECT_TRUE(directory.Read("map") == content);
   }

   // An empty file would be accepted as a new map, so the failures that follow come from the link
   // and from the foreign owner alone.
   directory.Write("map", "");
   fs::create_symlink(path, directory / "link");
   EXPECT_EQ(Attachment(directory / "link").result, QUDB_E_FAIL);
   // Needs privileges; without them this part is passed over.
   if (chown(path.c_str(), geteuid() + 1, -1) == 0) {
      EXPECT_EQ(Attachment(path).result, QUDB_E_FAIL);
      ASSERT_EQ(chown(path.c_str(), geteuid(), -1), 0);
   }
   EXPECT_EQ(Attachment(path).result, 0);

   EXPECT_EQ(Attachment("map").result, QUDB_E_BAD_ARG);
   EXPECT_EQ(Attachment("/" + std::string(200, 'd') + "/map").result, QUDB_E_BAD_ARG);
   // One byte below the smallest map, then exactly that: the map itself can be made, but its heap
   // has no room for the database. The file must be gone after either.
   EXPECT_EQ(Attachment(path, 5519).result, QUDB_E_BAD_ARG);
   EXPECT_EQ(Attachment(path, 5520).result, QUDB_E_NO_MEMORY);
   EXPECT_FALSE(fs::exists(path));
}

TEST_F(MemMapTest, TheCallersOwnFileIsWipedAndStays) {
   QudbMemMap* map;
   int const file = open(path.c_str(), O_RDWR | O_CREAT, 0600);
   // The descriptor stays the caller's when the call fails, so it can be used again below. After a
   // success the map owns it, and Qudb_FreeMemMap closes it.
   EXPECT_EQ(Qudb_AllocMemMap(file, false, 5520, nullptr, &map), QUDB_E_SHM_NOT_FORMATTED);
   EXPECT_EQ(Qudb_AllocMemMap(-1, true, 5520, "/tmp", &map), QUDB_E_FAIL);
   ASSERT_EQ(Qudb_AllocMemMap(file, true, 5520, directory.Path().c_str(), &map), 0);
   EXPECT_EQ(Qudb_MemMapGetHandle(map), file);
   Qudb_FreeMemMap(map);
   EXPECT_EQ(fcntl(file, F_GETFD), -1);
   // The header's 4496 bytes are wiped. The file stays, since a map made from a descriptor knows
   // no path to unlink.
   EXPECT_TRUE(directory.Read("map").starts_with(std::string(4496, '\0')));
}

TEST_F(MemMapTest, ProcessesThatStartTogetherShareOneDatabase) {
   FillTogether(2);
}

TEST_F(SoakMemMap, ProcessesThatStartTogetherShareOneDatabase) {
   FillTogether(100);
}

TEST_F(MemMapTest, ACommitCallsBackInAnotherProcess) {
   TestPoll poll;
   Attachment watcher(path);
   ASSERT_EQ(watcher.Watch(&poll), 0);
   for (int calls = 1; calls <= 3; ++calls) {
      // The child has left again before the poll runs, so the call must come from what its commit
      // put into the map, once per commit.
      EXPECT_EQ(StatusOf(Spawn([&] { return Attachment(path).Add() == 0; })), 0);
      poll.Run();
      EXPECT_EQ(watcher.calls, calls);
   }
}

TEST_F(MemMapTest, AnyLaterCommitRepeatsAWakeUpThatFailed) {
   TestPoll poll;
   Attachment watcher(path);
   ASSERT_EQ(watcher.Watch(&poll), 0);
   auto const commit = [&] {
      Attachment own(path);
      rlimit limit;
      getrlimit(RLIMIT_NOFILE, &limit);
      // With no descriptor allowed, the child can't open anything to wake the watcher, though its
      // commit succeeds. Only the soft limit is lowered, so that it can be raised again.
      rlimit const none = {0, limit.rlim_max};
      setrlimit(RLIMIT_NOFILE, &none);
      int const unheard = own.Add();
      setrlimit(RLIMIT_NOFILE, &limit);
      // Nobody watches this path, yet its commit must bring the earlier wake-up. The watcher then
      // hears of the one item, and of nothing else.
      return unheard == 0 && Qudb_Set(own.ctx, "/db/info/cmdEnabled", "1") == 0;
   };
   EXPECT_EQ(StatusOf(Spawn(commit)), 0);
   poll.Run();
   EXPECT_EQ(watcher.calls, 1);
}

TEST_F(MemMapTest, AKilledWatcherDoesntFillTheMap) {
   // The 2000 rounds make at least 4000 changes, for which 131072 bytes leave less than 33 each.
   // If they were kept for the dead watcher, the map would be full long before the end.
   Attachment own(path, 1 << 17);
   StatusOf(Spawn([&] {
      TestPoll poll;
      Attachment victim(path);
      victim.Watch(&poll);
      return raise(SIGKILL);
   }));
   for (int i = 0; i < 2000; ++i) {
      ASSERT_EQ(own.Add(), 0) << i;
      ASSERT_EQ(Qudb_Unset(own.ctx, "/item"), 0) << i;
   }
}

// A map's size is fixed, and agents keep it for years.
TEST_F(MemMapTest, WhoEndsWithoutClearingUpLeavesNothing) {
   using End = void (*)(QudbCtx*);
   Attachment own(path);
   // Measures the free memory in contexts: makes them until one fails, and frees them again. A
   // leak shows as a smaller number.
   auto const room = [&] {
      std::vector<QudbCtx*> all;
      for (QudbCtx* ctx; Qudb_AllocCtx(&own.db, &ctx) == 0;) all.push_back(ctx);
      for (QudbCtx* ctx : all) Qudb_FreeCtx(ctx);
      return all.size();
   };
   for (auto const& [name, end] : std::vector<std::pair<char const*, End>>{
           {"killed in a transaction",
            [](QudbCtx* ctx) {
               Qudb_BeginTransaction(ctx);
               Qudb_Set(ctx, "/item/#1/name", "x");
               raise(SIGKILL);
            }},
           {"killed while it waits",
            [](QudbCtx* ctx) {
               QudbWaitFn const wait = [](uint32_t*) { return raise(SIGKILL); };
               Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(wait));
               Qudb_WaitForChange(ctx, "/item/#1/name", "x", true, 1);
            }},
           {"ends in its callback", [](QudbCtx* ctx) {
               QudbUpdateFn const end = [](uintptr_t, uintptr_t, QudbUpdateInfo*) { _exit(0); };
               Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, uintptr_t(end));
               Qudb_Set(ctx, "/item/#1/size", "1");
               Qudb_ProcessCallbacks(ctx);
            }}}) {
      SCOPED_TRACE(name);
      auto const run = [&](int times) {
         while (times-- > 0) {
            int const status = StatusOf(Spawn([&] {
               TestPoll poll;
               Attachment victim(path);
               if (victim.Watch(&poll) == 0) end(victim.ctx);
               return false;
            }));
            // A victim that survives its `end` returns false, which gives 256 and fails here.
            EXPECT_TRUE(status == 0 || status == SIGKILL) << status;
         }
         // Whoever attaches removes the records of tenants whose locks have ended, so this clears
         // up after the last victim before the room is measured.
         EXPECT_EQ(Attachment(path).result, 1);
         return room();
      };
      // The first death sets the measure. What it may change for good doesn't count, but whatever
      // grows with each further death does.
      size_t const afterOne = run(1);
      EXPECT_EQ(run(10), afterOne);
   }
   EXPECT_EQ(std::distance(fs::directory_iterator(directory.Path()), {}), 1);
}

TEST_F(MemMapTest, AContextOutlivesItsMakerWhereOthersMayUseIt) {
   TestPoll poll;
   Barrier othersHaveCome;
   Attachment own(path);
   StatusOf(Spawn([&] {
      // Never deleted, because the maker must end without leaving. Its child inherits the opening
      // of the file, and with it the lock that shows the tenant as present.
      auto const maker = new Attachment(path);
      QudbCtx* handedOver;
      Qudb_AllocCtx(&maker->db, &handedOver);
      Qudb_SetCurrentPath(handedOver, "/item/#2/");
      // The handle reaches the test as the value of /item/#2/size.
      Qudb_SetInt(handedOver, "size", int(Qudb_GetCtxDataHandle(handedOver)));
      Qudb_SetCurrentPath(maker->ctx, "/item/#1/");
      Spawn([&] {
         othersHaveCome.Arrive();
         return Qudb_Set(maker->ctx, "name", "the daemon's") == 0;
      });
      return true;
   }));
   auto const othersCome = [&] {
      // Each of these attaches three times, looking for dead tenants each time, and then dies as
      // one itself.
      for (int i = 0; i < 5; ++i) {
         StatusOf(Spawn([&] {
            Attachment first(path), second(path), third(path);
            return raise(SIGKILL);
         }));
      }
   };
   othersCome();
   othersHaveCome.Release(1);
   // The writer is a grandchild, for which the test can't wait, so it polls for the value.
   EXPECT_TRUE(
      poll.RunUntil([&] { return Qudb_TestEqual(own.ctx, "/item/#1/name", "the daemon's") == 0; }));

   othersCome();
   int handle;
   ASSERT_EQ(Qudb_GetInt(own.ctx, "/item/#2/size", &handle), 0);
   QudbCtx heir;
   Qudb_InitCtxInterface(&heir, &own.db, handle, nullptr, 0, false);
   // The relative name ends up below /item/#2/ because the context has kept the path that its
   // maker set.
   EXPECT_EQ(Qudb_Set(&heir, "name", "the heir's"), 0);
   EXPECT_EQ(Qudb_TestEqual(own.ctx, "/item/#2/name", "the heir's"), 0);
   Qudb_FreeCtx(&heir);
}

TEST_F(MemMapTest, ChildrenThatABusyProcessForksUseTheMap) {
   Attachment own(path);
   std::atomic<bool> isDone = false;
   auto const ask = [&] {
      for (int i = 0; i < 10'000; ++i) TenantHere(own.db.pool);
   };
   // Calls the library almost without a pause, with the host's lock and without it, so that forks
   // fall into such calls. A lock held at that moment by this thread would stay locked in the
   // child, where the thread doesn't exist.
   std::thread busy([&] {
      while (!isDone) {
         ask();
         std::lock_guard const guard(hostsLock);
         ask();
      }
   });
   for (int i = 0; i < 20; ++i) {
      int const status = StatusOf(Spawn([&] {
         // Replaces the 60 seconds of Spawn, so a child that hangs is noticed sooner.
         alarm(10);
         return Attachment(path).result == 1;
      }));
      EXPECT_EQ(status, 0);
   }
   isDone = true;
   busy.join();
}

TEST_F(MemMapTest, AWatcherOutlivesTheProcessThatMadeItWithAnother) {
   Attachment heir(path);
   StatusOf(Spawn([&] {
      TestPoll poll;
      Attachment maker(path);
      maker.Watch(&poll);
      return raise(SIGKILL);
   }));
   QudbCtx watcher;
   // The dead maker has told nobody its handle, so its context is reached through the database.
   // The function uses its first argument, which is given here. The second is the maker's `this`,
   // an address that means nothing in this process.
   Qudb_InitCtxInterface(
      &watcher, &heir.db, heir.db.data->contexts,
      [](uintptr_t calls, uintptr_t, QudbUpdateInfo*) { ++*reinterpret_cast<int*>(calls); },
      uintptr_t(&heir.calls), false);
   // Uses the context before the writer attaches, which clears up after dead tenants.
   ASSERT_EQ(Qudb_ProcessCallbacks(&watcher), 1);
   EXPECT_EQ(StatusOf(Spawn([&] {
                Attachment writer(path);
                for (int i = 0; i < 500; ++i) writer.Add();
                return writer.Size() == 500;
             })),
             0);
   EXPECT_EQ(Qudb_ProcessCallbacks(&watcher), 1);
   EXPECT_EQ(heir.calls, 500);
}

TEST_F(MemMapTest, ADeathWithTheLockHeldFailsAllCallsUntilEverybodyHasLeft) {
   TestPoll poll;
   auto survivor = std::make_unique<Attachment>(path);
   ASSERT_EQ(survivor->Watch(&poll), 0);
   StatusOf(Spawn([&] {
      Attachment victim(path);
      // Changes just the child's copy of `poll`; the references checked at the end are those of
      // the survivor.
      victim.Watch(&poll);
      QudbDbLock(&victim.db);
      return raise(SIGKILL);
   }));
   EXPECT_EQ(survivor->Size(), QUDB_E_BAD_STATE);
   EXPECT_EQ(survivor->Add(), QUDB_E_BAD_STATE);
   QudbCtx* ctx;
   EXPECT_EQ(Qudb_AllocCtx(&survivor->db, &ctx), QUDB_E_BAD_STATE);
   // The survivor is still attached, so the file is no leftover, and a newcomer meets the same
   // broken database instead of replacing it.
   EXPECT_EQ(Attachment(path).result, QUDB_E_BAD_STATE);
   survivor.reset();
   EXPECT_EQ(poll.references, 0);
   EXPECT_TRUE(fs::is_empty(directory.Path()));
}

// As after an update of the library.
TEST_F(MemMapTest, AMapOfAnotherFormatIsRefusedUntilItsProcessesHaveGone) {
   {
      Attachment const other(path);
      // The signature begins at byte 8 and "format " at 29, so the digit is at 36.
      size_t const digit = directory.Read("map").find("format ") + 7;
      ASSERT_EQ(pwrite(Qudb_MemMapGetHandle(other.map), "1", 1, digit), 1);
      EXPECT_EQ(Attachment(path).result, QUDB_E_SHM_NOT_FORMATTED);
   }
   EXPECT_TRUE(fs::exists(path));
   // `other` left without wiping or unlinking, since the signature was no longer its own. With
   // nobody attached, a map of any format is a leftover and is made anew, hence 0.
   EXPECT_EQ(Attachment(path).result, 0);
}

// They can't tell whether the holder of a lock still lives.
TEST_F(MemMapTest, ContainersUseAMapOneAfterTheOther) {
   if (StatusInContainer([] { return true; }) != 0) GTEST_SKIP() << "needs root";
   auto const isRefused = [&] { return Attachment(path).result == QUDB_E_SHM_NOT_FORMATTED; };
   {
      Attachment const own(path);
      EXPECT_EQ(StatusInContainer(isRefused), 0);
      EXPECT_EQ(Attachment(path).result, 1);
   }
   // Ends without leaving.
   EXPECT_EQ(StatusInContainer([&] { return (new Attachment(path))->Add() == 0; }), 0);
   QudbMemMap* heir;
   // Qudb_AllocSimpleMemMap would delete the abandoned file as a leftover. Going by a descriptor
   // attaches to it as it is, so the container's element is still there to be counted.
   ASSERT_EQ(Qudb_AllocMemMap(open(path.c_str(), O_RDWR), false, 1 << 20, nullptr, &heir), 0);
   EXPECT_EQ(StatusInContainer(isRefused), 0);
   EXPECT_EQ(Attachment(path).Size(), 1);
   Qudb_FreeMemMap(heir);
}

TEST_F(MemMapTest, AHostProgramMayLockWhatIsBehindTheEnd) {
   unsigned constexpr kSize = 1 << 20;
   // The length is left at 0, which in a lock means up to the largest offset. It covers the bytes
   // for the PID namespaces, so Join can't get its own and must do without. The marker at 2^62
   // lies far behind them and mustn't be taken for a namespace.
   struct flock const all = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = kSize};
   struct flock marker = all;
   marker.l_start = off_t(1) << 62;
   marker.l_len = 1;
   for (struct flock const& own : {all, marker}) {
      auto const share = [&] {
         int const file = open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
         QudbMemMap* map;
         return fcntl(file, F_OFD_SETLK, &own) == 0 &&
                Qudb_AllocMemMap(file, true, kSize, directory.Path().c_str(), &map) == 0 &&
                StatusOf(Spawn([&] { return Attachment(path).result == 0; })) == 0;
      };
      EXPECT_EQ(StatusOf(Spawn(share)), 0) << own.l_start;
   }
}

TEST_F(MemMapTest, AMapThatKilledProcessesLeftIsMadeAnew) {
   StatusOf(Spawn([&] {
      TestPoll poll;
      Attachment victim(path);
      victim.Watch(&poll);
      victim.Add();
      // The lock is held at the death, but nobody else is attached, so the next to come starts
      // with a new map and not with QUDB_E_BAD_STATE.
      QudbDbLock(&victim.db);
      return raise(SIGKILL);
   }));
   EXPECT_TRUE(fs::exists(path));
   EXPECT_EQ(Attachment(path).Size(), 0);
   EXPECT_TRUE(fs::is_empty(directory.Path()));
}

// In odd rounds one dies and the others must come to an end; in even rounds all die.
TEST_F(SoakMemMap, ProcessesDieAtAnyMoment) {
   using namespace std::chrono;
   std::mt19937 random;
   for (int round = 0; round < 200; ++round) {
      SCOPED_TRACE(round);
      auto const start = steady_clock::now();
      std::vector<pid_t> children(kProcesses);
      for (pid_t& child : children) {
         child = Spawn([&] {
            TestPoll poll;
            Attachment own(path, 16 << 20);
            if (own.result >= 0) own.result = own.Watch(&poll);
            for (int i = 0; i < 300 && own.result >= 0; ++i, poll.Run()) own.result = own.Add();
            // A peer that dies with the lock held breaks the map for the others. They may fail
            // then, but mustn't hang.
            return own.result >= 0 || own.result == QUDB_E_BAD_STATE;
         });
      }
      // Two rounds of four strike within 2 ms, near the start, and two within 50 ms, so that both
      // kinds meet one victim and all.
      usleep(random() % (round % 4 < 2 ? 2'000 : 50'000));
      int const victims = round % 2 ? 1 : kProcesses;
      for (int i = 0; i < victims; ++i) kill(children[i], SIGKILL);
      // Backwards, so that a single victim is waited for last. Until then it is a zombie whose
      // process id still exists, and the survivors must get by without its disappearing.
      for (int i = kProcesses - 1; i >= 0; --i) {
         int const status = StatusOf(children[i]);
         EXPECT_TRUE(status == 0 || (i < victims && status == SIGKILL)) << status;
      }
      EXPECT_LT(steady_clock::now() - start, seconds(10));
      ASSERT_EQ(Attachment(path).Size(), 0);
   }
}

TEST_F(WordSizeMemMap, AFullMapRefusesWholeCommitsAndRecovers) {
   TestPoll poll;
   Attachment own(path);
   ASSERT_EQ(own.Watch(&poll), 0);
   auto const element = [](int index) { return "/item/#" + std::to_string(index) + "/"; };
   int count = 0;
   auto const addTen = [&] {
      Qudb_BeginTransaction(own.ctx);
      for (int i = count; i < count + 10; ++i)
         EXPECT_EQ(Qudb_SetInt(own.ctx, (element(i) + "size").c_str(), i), 0);
      int const result = Qudb_EndTransaction(own.ctx, true);
      poll.Run();
      return result;
   };
   int result;
   while ((result = addTen()) == 0) count += 10;
   EXPECT_EQ(result, QUDB_E_NO_MEMORY);
   EXPECT_GT(count, 3000);
   // The ten of the refused transaction are not in `count`. Had a part of them been committed, the
   // calls here or the size in the other process would be higher.
   EXPECT_EQ(own.calls, count);
   EXPECT_EQ(StatusOf(Spawn([&] { return Attachment(path).Size() == count; })), 0);

   // Removing must work although the map is full. The poll runs after each step, so that the
   // watcher's updates don't pile up.
   for (; count > 0; poll.Run()) ASSERT_EQ(Qudb_Unset(own.ctx, element(--count).c_str()), 0);
   EXPECT_EQ(addTen(), 0);
   EXPECT_EQ(own.Size(), 10);
}

// A map's size is fixed, and chosen by what has fitted.
TEST_F(MemMapTest, AShortValueTakesLessThan160Bytes) {
   Attachment own(path);
   int count = 0;
   // Starting at 1000000 gives all paths the same length. 1048576 / 160 asks for more than 6553 of
   // them.
   while (Qudb_Set(own.ctx, ("/item/#" + std::to_string(1'000'000 + count)).c_str(), nullptr) == 0)
      ++count;
   EXPECT_GT(count, (1 << 20) / 160);
}

// What is free lies in holes, each too small for the next name.
TEST_F(WordSizeMemMap, AMapFullOfHolesCanBeCleared) {
   Attachment own(path);
   ASSERT_EQ(Qudb_Set(own.ctx, "/db/connection/#1/type", "sub"), 0);
   auto const element = [](int index) { return "/item/#" + std::to_string(index) + "/"; };
   auto const setName = [&](int index, size_t length) {
      return Qudb_Set(own.ctx, (element(index) + "name").c_str(), std::string(length, 'x').c_str());
   };
   int count = 0;
   while (setName(count, 1) == 0) ++count;
   // Takes every fourth, so that three elements stay between two holes and keep them from growing
   // together.
   for (int i = 0; i < count; i += 4) EXPECT_EQ(Qudb_Unset(own.ctx, element(i).c_str()), 0);
   // Long names use up what larger room is left, and short ones then fill the rest.
   for (size_t length : {150, 1}) {
      while (setName(count, length) == 0) ++count;
   }

   // However many contexts come to stay.
   std::vector<QudbCtx*> others;
   for (QudbCtx* other; Qudb_AllocCtx(&own.db, &other) == 0;) others.push_back(other);
   EXPECT_GT(others.size(), 10u);
   // The first two must still find room where the last, an ordinary value, no longer does.
   for (auto const& [below, expected] : {std::pair{"lastError", 0},
                                         {"type/sub/mountState/req/#1/val/path/#1/local", 0},
                                         {"tag", int(QUDB_E_NO_MEMORY)}}) {
      std::string const path = std::string("/db/connection/#1/") + below;
      EXPECT_EQ(Qudb_Set(own.ctx, path.c_str(), "1"), expected) << below;
   }
   while (count > 0) ASSERT_EQ(Qudb_Unset(own.ctx, element(--count).c_str()), 0);
   EXPECT_EQ(setName(0, 150), 0);
   for (QudbCtx* other : others) Qudb_FreeCtx(other);
}

TEST(QudbBase64, GivesCountsOrMinusOne) {
   uint8_t bytes[4] = {'a', 'b', 'c', 'd'};
   char text[9];
   // Four bytes make two groups, so 8 characters, and the closing zero needs a ninth. The result
   // counts the characters without it.
   EXPECT_EQ(QudbBase64_Encode(bytes, 4, text, 8), -1);
   EXPECT_EQ(QudbBase64_Encode(bytes, 4, text, QudbBase64_EncodedLength(bytes, 4)), 8);
   EXPECT_STREQ(text, "YWJjZA==");
   // Blanks and line breaks between the characters are skipped, while the asterisk below makes the
   // text invalid.
   EXPECT_EQ(QudbBase64_Decode("YW Jj\nZA==", bytes, QudbBase64_DecodedLength(text, 8)), 4);
   EXPECT_EQ(QudbBase64_Decode(text, bytes, 3), -1);
   EXPECT_EQ(QudbBase64_Decode(text, bytes, -1), -1);
   EXPECT_EQ(QudbBase64_Decode("YW*j", bytes, 4), -1);
}
