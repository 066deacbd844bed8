/*
 * Tests commits under three conditions: pools that run out of memory at a chosen point, a security
 * policy with a chosen answer, and a connection whose operations merely record what the engine
 * asks. Updates enter through the public calls or, as if from the peer, through Receive; results,
 * stored tuples and recorded requests are then compared. The recorded requests, the answers and
 * the policy's counters are static, because the callbacks are lambdas without captures and can't
 * reach an object of their own.
 */
#include <thread>

#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/containers/testPool.h"
#include "lib/qudb/database/connection.h"
#include "lib/qudb/testDatabase.h"

using namespace Tavrik::Qudb;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

TEST(QudbShortage, EveryAllocationCanFailWithoutALeak) {
   Tavrik::Service::CapturedLog const log;
   SetDefaultLogger(log.logger.Get());
   // The limit rises by one until the whole set-up succeeds, so the failure moves on through the
   // allocations one after the other. `result` starts as an error only to enter the loop.
   for (int limit = 0, result = QUDB_E_NO_MEMORY; result != 0; ++limit) {
      MeteredPool pool(limit);
      QudbDb* db;
      result = Qudb_AllocDbEx(&pool, nullptr, &db);
      if (result == 0) Qudb_ReleaseDb(db);
      ASSERT_TRUE(result == 0 || result == QUDB_E_NO_MEMORY) << limit;
      // Checked after failures too: a set-up that broke off must have given back all its blocks.
      ASSERT_EQ(MeteredPool::blocks, 0) << limit;
   }
}

TEST(QudbShortage, CommitAppliesAndTellsAllOrNothing) {
   for (int limit = 0, result = QUDB_E_NO_MEMORY; result != 0; ++limit) {
      MeteredPool pool;
      {
         // The inner scope ends the database and its listener before the blocks are counted.
         TestDatabase const database(&pool);
         database.Set({{"/a/x/", "1"}, {"/car/#1/x/", "1"}});
         std::string const before = database.Tuples();
         TestListener listener(database);
         listener.Watch("/");
         Qudb_BeginTransaction(database.ctx);
         Qudb_Unset(database.ctx, "/car/#1/");
         // Together with the unset this covers a changed value, a new tuple whose text needs
         // memory of its own, and an element removed and set again in one transaction.
         database.Set(
            {{"/a/x/", "2"}, {"/a/text/", "too long to lie in its tuple"}, {"/car/#1/x/", "3"}});
         // Set just before the commit, so that filling the transaction doesn't use up the limit.
         MeteredPool::allowed = limit;
         result = Qudb_EndTransaction(database.ctx, true);
         MeteredPool::allowed = 0;
         // One callback after a success, none after a failure: the bool is compared as 1 or 0.
         EXPECT_EQ(listener.Deliver().size(), result == 0);
         // /car/#1/x/ goes on to number 2 although its element was unset in the same transaction.
         EXPECT_EQ(database.Tuples(), result != 0 ? before
                                                  : "/a/text/ = too long to lie in its tuple (1)\n"
                                                    "/a/x/ = 2 (2)\n/car/#1/x/ = 3 (2)\n");
      }
      ASSERT_TRUE(result == 0 || result == QUDB_E_NO_MEMORY);
      ASSERT_EQ(MeteredPool::blocks, 0) << limit;
   }
}

struct TestPolicy : QudbSecPolicy {
   // The first two rise and fall with the engine's calls and must end at 0. `refusal` is the
   // answer to the question about a whole transaction.
   static inline int references, locks, refusal;

   TestPolicy()
      : QudbSecPolicy{
           [](QudbSecPolicy*) { ++references; }, [](QudbSecPolicy*) { --references; },
           [](QudbSecPolicy*, Bool locking) { locks += locking ? 1 : -1; },
           [](QudbSecPolicy*, char const* user, char const* path, int, char const*, uint32_t*,
              uint32_t*) {
              // Only a context with a user is refused, and only at this path.
              return user && QudbStrEqual(path, "/a/secret/") ? QUDB_E_ACCESS_DENIED : 0;
           },
           [](QudbSecPolicy*, char const*, uint32_t*, QudbUpdateInfo*) { return refusal; }} {}
};

TEST(QudbPolicy, RefusalFailsTheWholeCommit) {
   TestPolicy policy;
   {
      TestDatabase const database;
      ASSERT_EQ(Qudb_SetSecPolicy(database.db, &policy), 0);
      auto const guest = database.NewContext("guest");
      EXPECT_EQ(database.Get("/a/secret/", guest.get()), "error -37");
      EXPECT_EQ(Qudb_CheckAccess(guest.get(), "/a/secret/", QUDB_OP_SET), QUDB_E_ACCESS_DENIED);
      // With 1 the engine goes on to ask path by path, and /a/secret/ fails with -37; -47 comes
      // back unchanged; 0 grants everything, the secret path included.
      for (auto [answer, expected] : {std::pair{1, -37}, {-47, -47}, {0, 0}}) {
         // Still empty in each round, because the refused commits wrote nothing, not even /a/x/.
         // The round that is granted must therefore come last.
         EXPECT_EQ(database.Tuples(), "");
         policy.refusal = answer;
         Qudb_BeginTransaction(guest.get());
         Qudb_Set(guest.get(), "/a/x/", "1");
         Qudb_Set(guest.get(), "/a/secret/", "1");
         EXPECT_EQ(Qudb_EndTransaction(guest.get(), true), expected);
      }
      // The same read failed with -37 above; under the guard it shows what the last round wrote.
      NoAuthGuard const noAuth(guest.get());
      EXPECT_EQ(database.Get("/a/secret/", guest.get()), "1");
   }
   // Compared after the database has gone, since it holds a reference to the policy until then.
   EXPECT_EQ(policy.references, 0);
   EXPECT_EQ(policy.locks, 0);
}

// A connection without a peer: it notes what the engine asks of it.
struct QudbStandIn : testing::Test, TestDatabase {
   static inline std::vector<std::string> asked;
   static inline int answer;

   static constexpr ConnectionOps kOps = {
      [](QudbDb*, QudbCnx*, char const* path) { asked.push_back(std::string("schema ") + path); },
      [](QudbDb* db, QudbCnx*, uint64_t mount, UpdateList updates, PoolWord ctx, bool async) {
         // An entry reads like "async 7 SET /car/#1/x/ -> 2 (2) (0)": the mode, the mount's id,
         // then the printed updates.
         asked.push_back(
            (async ? "async " : "") + std::to_string(mount) + " " +
            Captured([&](FILE* out) { Qudb_PrintUpdates(out, updates.First(), &db->pool); }));
         // As a peer's answer does, from another thread.
         int result = answer;
         // The temporary thread is joined at the end of its statement, so `result` is final before
         // it is returned. If the engine still held the lock, that thread would wait for it and
         // the test would hang.
         if (result == 0)
            std::jthread([&] { result = QudbDbCommitUpdatesLocally(db, updates.First(), ctx); });
         return result;
      },
      [](QudbDb*, QudbCnx* connection) {
         asked.push_back(std::string("remove ") + connection->path);
      }};

   QudbStandIn() : _before(SetConnectionOps(&kOps)) {
      asked.clear();
      answer = 0;
      Join(connection.path, "/db/connection/#1/");
      connection.ctxData = Qudb_GetCtxDataHandle(served.ctx);
      connection.isOpen.Set(1);
      // The fixture's own reference: the pair that HandOver adds and releases never brings the
      // count to 0.
      connection.refCount.Set(1);
      EXPECT_EQ(QudbDbAddCnx(db, connection.path, &connection), 0);
      Qudb_SetCtxParam(served.ctx, QUDB_CTXPARAM_IGNORE_OWN, 1);
   }
   ~QudbStandIn() override { SetConnectionOps(_before); }

   // Commits as if the update had come over the connection. With the role kPublisher on this side,
   // the engine sees a subscriber's commit.
   int Receive(int action, char const* path, uint64_t seq, char const* value) {
      UpdateList updates(PoolOf(db));
      EXPECT_TRUE(updates.Append(action, path, seq, value));
      return QudbDbCommitUpdates(db, updates.First(), served.ctx, &connection, false, nullptr);
   }

   QudbCnx connection;
   TestListener served{*this};

private:
   ConnectionOps const* const _before;
};

TEST_F(QudbStandIn, MountedPathsGoToTheirConnectionWithTheLockFree) {
   ASSERT_EQ(AddMount(db, "/car/", &connection), 0);
   // A fixed id, so that the expected requests below can name it.
   FindMount(db, "/car/")->mountId = 7;
   // A path above the mount, the same one and one inside it: overlap is refused in each direction.
   for (char const* path : {"/", "/car/", "/car/#1/"})
      EXPECT_EQ(AddMount(db, path, &connection), QUDB_E_ALREADY_SUBSCRIBED);
   EXPECT_THAT(Captured([&](FILE* out) { Qudb_PrintDbSubscriptions(out, db); }),
               HasSubstr(" (/db/connection/#1/)\n"));

   // Outside a transaction each pair is a commit of its own; in one transaction these two would
   // fail, as shown below.
   Set({{"/car/#1/x/", "1"}, {"/a/x/", "1"}});
   answer = QUDB_E_BAD_SUBSCRIPTION;
   // The refused write leaves the tuple at number 1, so the later unset of this path still carries
   // 2.
   EXPECT_EQ(Qudb_SetAsync(ctx, "/car/#1/x/", "2"), QUDB_E_STALE);
   answer = 0;
   Qudb_BeginTransaction(ctx);
   Set({{"/car/#0/x/", "3"}});
   Qudb_Unset(ctx, "/car/#1/");
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), 0);

   Qudb_BeginTransaction(ctx);
   Set({{"/car/#1/x/", "4"}, {"/a/x/", "4"}});
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), QUDB_E_DISTRIBUTED_COMMIT);
   {
      DbLock const lock(db);
      // Refused before the connection is asked, hence no request for it in the list below.
      EXPECT_EQ(Qudb_Set(ctx, "/car/#1/x/", "5"), QUDB_E_NOT_LOCAL);
   }
   // What the publisher sends is neither stale nor sent back.
   EXPECT_EQ(Receive(QUDB_OP_SET, "/car/#0/x/", 9, "6"), 0);
   EXPECT_EQ(Qudb_Shutdown(db), 0);
   // After the shutdown the mount no longer applies: the value is stored here and no request is
   // added.
   Set({{"/car/#2/x/", "7"}});

   // The unsets come first, from the inside outwards, although the transaction began with the set
   // of /car/#0/x/.
   EXPECT_THAT(
      asked, ElementsAre("7 SET /car/#1/x/ -> 1 (1) (0)\n", "async 7 SET /car/#1/x/ -> 2 (2) (0)\n",
                         "7 UNSET /car/#1/x/ -> (null) (2) (0)\nUNSET /car/#1/ -> (null) (1) (0)\n"
                         "SET /car/#0/x/ -> 3 (1) (0)\n",
                         "remove /db/connection/#1/"));
   EXPECT_EQ(Tuples(), "/a/x/ = 1 (1)\n/car/#0/x/ = 6 (9)\n/car/#2/x/ = 7 (1)\n");
}

TEST_F(QudbStandIn, ATransactionOnAMountedElementThatWasMadeAnewIsStale) {
   ASSERT_EQ(AddMount(db, "/car/", &connection), 0);
   EXPECT_EQ(Receive(QUDB_OP_SET, "/car/#1/x/", 1, "1"), 0);
   Qudb_BeginTransaction(ctx);
   // This read is what makes the commit depend on the tuple that is replaced below.
   EXPECT_EQ(Get("/car/#1/x/"), "1");
   EXPECT_EQ(Receive(QUDB_OP_UNSET, "/car/#1/", 1, nullptr), 0);
   EXPECT_EQ(Receive(QUDB_OP_SET, "/car/#1/x/", 1, "5"), 0);
   // The old and the new tuple both stand at number 1, so the number of this write fits either;
   // only the stamp of the read differs.
   Set({{"/car/#1/x/", "2"}});
   EXPECT_EQ(Qudb_EndTransaction(ctx, true), QUDB_E_STALE);
   // The commit is refused here, before the connection hears of it.
   EXPECT_THAT(asked, ElementsAre());
}

TEST_F(QudbStandIn, SubscribersCommitIsChecked) {
   connection.role = QudbCnx::kPublisher;
   // There is no tuple yet, so only number 1 would fit.
   EXPECT_EQ(Receive(QUDB_OP_SET, "/a/x/", 2, "1"), QUDB_E_STALE);
   EXPECT_EQ(Receive(QUDB_OP_SET, "/a/x/", 1, "x"), QUDB_E_TYPE_MISMATCH);
   EXPECT_EQ(Receive(QUDB_OP_SET, "/a/secret/", 1, "1"), QUDB_E_ACCESS_DENIED);
   // The number fits, so the missing schema node is what decides.
   EXPECT_EQ(Receive(QUDB_OP_SET, "/b/", 1, "1"), QUDB_E_NO_SCHEMA);
   // One past QUDB_OP_UNSET, the last valid action.
   EXPECT_EQ(Receive(3, "/a/x/", 1, "1"), QUDB_E_BAD_ARG);
   connection.isOpen.Set(0);
   EXPECT_EQ(Receive(QUDB_OP_SET, "/a/x/", 1, "1"), QUDB_E_PIPE_BROKEN);
   EXPECT_EQ(Tuples(), "");
   QudbDeclaration(db).Tuple("b");
   // The declaration caused this one request; the commits above caused none.
   EXPECT_THAT(asked, ElementsAre("schema /b/"));
}

TEST_F(QudbStandIn, NotesWhereASubscriberLacksChanges) {
   connection.role = QudbCnx::kPublisher;
   // Of the local elements only those with this tag are noted for the peer: ##1_1 appears below,
   // ##2_1 doesn't.
   SetLocalArrayTag(served.ctx, "1_");
   Set({{"/car/#1/x/", "1"}, {"/car/#2/x/", "1"}});
   ASSERT_EQ(WatchForPeer(served.ctx, "/"), 0);
   Set({{"/a/x/", "1"}, {"/a/y/", "1"}, {"/car/##1_1/x/", "1"}, {"/car/##2_1/x/", "1"}});
   Qudb_Unset(ctx, "/car/#1/");
   // The subscriber's own change takes /a/x/ off the list, though it was set here before.
   EXPECT_EQ(Receive(QUDB_OP_SET, "/a/x/", 2, "2"), 0) << "it has that change itself";
   QudbUpdateInfo refused = {.action = QUDB_OP_SET, .path = "/a/text/", .value = "1", .seq = 1};
   // Watchers for a peer are left out, so /a/text/ isn't noted.
   EXPECT_EQ(QudbDbQueueCallbacks(db, &refused, 0), 0);
   QudbUpdateInfo dropsNumbers = {.action = QUDB_OP_UNSET, .path = "/car/#2/"};
   EXPECT_EQ(QudbDbCommitUpdatesLocally(db, &dropsNumbers, 0), 0);

   EXPECT_THAT(served.Deliver(), ElementsAre());
   std::string noted;
   QudbCbEntry const& registration = *RegistrationsOf(db, *served.ctx->data).begin();
   auto const changes = registration.Changes(PoolOf(db));
   // A path noted as a set gets an equals sign, any other just the space.
   for (Change const* change : changes.All())
      noted += changes.PathOf(change) + std::string(change->action == QUDB_OP_SET ? "= " : " ");
   EXPECT_EQ(noted, "/a/y/ /car/##1_1/x/= /car/#1/ /car/#1/x/ /car/#2/x/ ");
}

TEST_F(QudbStandIn, WaitEndsWithTheConnection) {
   ASSERT_EQ(AddMount(db, "/car/", &connection), 0);
   // Counts down by itself, so the test needs no real time to pass.
   QudbWaitFn const wait = [](uint32_t* remaining) { return int(--*remaining); };
   EXPECT_EQ(Qudb_WaitForChange(ctx, "/car/count/", "1", true, 3), QUDB_E_NO_CALLBACK);
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(wait));
   // While lastError is 0 the wait lasts until it answers 1; with -32 it ends in -14.
   for (auto [lastError, expected] : {std::pair{"0", 1}, {"-32", -14}}) {
      Set({{"/db/connection/#1/lastError/", lastError}});
      EXPECT_EQ(Qudb_WaitForChange(ctx, "/car/count/", "1", true, 3), expected);
   }
}

TEST_F(QudbStandIn, CommandHasTheUserOfItsConnection) {
   char name[] = "ann";
   QudbCmdAuthInfo info = {name};
   Set({{"/db/info/cmd/##1_5/user/", "bob"}});
   // The part before the underscore names the connection: there is a #1, but no #2.
   EXPECT_EQ(Qudb_SetCmdAuthInfo(ctx, "/db/info/cmd/##2_5/", &info), QUDB_E_NO_SCHEMA);
   EXPECT_EQ(Qudb_SetCmdAuthInfo(ctx, "/db/info/cmd/##1_5/", &info), 0);
   // A path below the command serves as well. The authInfo comes from the connection, the user
   // from the tuple that was set above.
   ASSERT_EQ(Qudb_GetCmdAuthInfo(ctx, nullptr, "/db/info/cmd/##1_5/op/", &info), 0);
   EXPECT_STREQ(Tavrik::Lib::HeapText(info.authInfo).get(), "ann");
   EXPECT_STREQ(Tavrik::Lib::HeapText(info.user).get(), "bob");
   ASSERT_EQ(Qudb_GetUser(served.ctx, nullptr, &info.user), 0);
   EXPECT_STREQ(Tavrik::Lib::HeapText(info.user).get(), "ann");
   EXPECT_EQ(Qudb_GetCmdAuthInfo(ctx, nullptr, "/db/info/cmd/##2_5/", &info), QUDB_S_NO_SCHEMA);
   // The fixture owns the connection, so it also has to give back the name stored there.
   PoolOf(db).FreeAt(connection.user);

   // Without force only ##1_5 goes, and takes its user tuple along; ##7 has no underscore and
   // stays with its null value.
   for (char const* path : {"/db/info/cmd/##1_5/", "/db/info/cmd/##7/"}) {
      EXPECT_EQ(Qudb_Set(ctx, path, nullptr), 0);
      EXPECT_EQ(Qudb_LocalArrayUnset(ctx, path, false), 0);
   }
   EXPECT_EQ(Tuples(), "/db/info/cmd/##7/ = (null) (1)\n");
}

}
