/*
 * Exercises the mounting end of a connection: what it copies, writes through, refuses and clears
 * away. The tests on Mounting join whole databases and mostly compare the contents at both ends.
 * Those on Subscribing play the publisher themselves and exchange the pipe's text by hand, so that
 * they decide what arrives and in which order. Others fill a pool, or share a mapped file with a
 * forked process. Poll objects work in the background, so effects that come through them are
 * awaited with Eventually or Sees, while the result of a finished call is checked at once.
 */
#include <sys/wait.h>

#include <random>

#include <tavrik/lib/qudb/memMap.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/qudb/containers/testPool.h"
#include "lib/qudb/database/connection.h"
#include "lib/qudbcnx/connection/connection.h"
#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

class Mounting : public testing::Test {
protected:
   // Declared first, so that it outlives the subscriber that is connected to it.
   TestPeer publisher;
   TestPeer subscriber;
   std::string const connection = subscriber.ConnectTo(publisher);
};
using WordSizeMounting = Mounting;

TEST_F(WordSizeMounting, CopiesWritesThroughAndEnds) {
   publisher.Set({{"/car/#1/x", "1"}, {"/car/#1/wheel/#2", "2"}, {"/a/x", "3"}});
   // Together more than the 1024 rows that Fill takes in one portion, so the first contents need
   // several.
   for (int i = 0; i < 2046; ++i)
      publisher.Set({{("/car/#3/wheel/#" + std::to_string(i)).c_str(), "1"}});
   ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   ASSERT_EQ(subscriber.Mount(connection, "/a", "/n"), 0);
   EXPECT_EQ(subscriber.Get("/m/#1/wheel/#2"), "2");

   subscriber.Set({{"/m/#2/y", "4"}, {"/n/text", std::string(1 << 20, 'x').c_str()}});
   EXPECT_EQ(Qudb_Unset(subscriber.ctx, "/m/#1"), 0);
   // A refusal is an answer: Exchange returns it as such, and the connection stays open for what
   // follows.
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/n/secret", "1"), QUDB_E_ACCESS_DENIED);
   publisher.Set({{"/car/count", "5"}});
   EXPECT_TRUE(subscriber.Sees("/m/count", "5"));
   EXPECT_EQ(Contents(subscriber, "/m/"), Contents(publisher, "/car/"));
   // Compared without EXPECT_EQ, which would print the megabyte of text on a mismatch.
   EXPECT_TRUE(Contents(subscriber, "/n/") == Contents(publisher, "/a/"));

   EXPECT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", false), 0);
   subscriber.Set({{"/m/count", "6"}, {"/m/#9/x", "1"}});
   EXPECT_EQ(publisher.Get("/car/count"), "5");
   std::string const state = connection + "type/sub/mountState/";
   EXPECT_EQ(subscriber.Get(state + "val/path/#1/remote"), "/a/");
   EXPECT_EQ(subscriber.Siblings((state + "val/path/#1").c_str()), "");
   EXPECT_EQ(subscriber.Tuples((state + "req/").c_str()), "");

   // ClaimMountPoint first unsets all that lies at the mount point, so neither the local 6 nor #9
   // survives beside the publisher's contents.
   ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   EXPECT_EQ(Contents(subscriber, "/m/"), Contents(publisher, "/car/"));
   EXPECT_EQ(Qudb_RemoveConnection(subscriber.db, connection.c_str()), 0);
   EXPECT_TRUE(Eventually([&] { return subscriber.Tuples("/db/connection/").empty(); }));
   EXPECT_EQ(subscriber.Get("/n/x"), "default 0");
   EXPECT_EQ(subscriber.Siblings("/m/#"), "m/count/ ");
   EXPECT_TRUE(Eventually([&] { return publisher.Tuples("/db/connection/").empty(); }));
}

TEST_F(Mounting, RefusesWhatIsTaken) {
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/car/#5/"), 0);
   // Neither a mount point nor a remote path serves twice on one connection, and a mount point may
   // lie neither below another, as /car/#5/wheel/ does, nor above it, as /car/ does.
   EXPECT_EQ(subscriber.Mount(connection, "/a/", "/car/#5"), QUDB_E_FAIL);
   EXPECT_EQ(subscriber.Mount(connection, "/car/#1/", "/m/"), QUDB_E_FAIL);
   EXPECT_EQ(subscriber.Mount(connection, "/a/", "/car/#5/wheel/"), QUDB_E_ALREADY_SUBSCRIBED);
   EXPECT_EQ(subscriber.Mount(connection, "/a/", "/car/"), QUDB_E_ALREADY_SUBSCRIBED);
   // The schema is missing here, so this fails before the publisher is asked, and the connection
   // lives on.
   EXPECT_EQ(subscriber.Mount(connection, "/a/", "/none/"), QUDB_E_NO_SCHEMA);
   EXPECT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
   EXPECT_EQ(Qudb_FlushConnection(subscriber.db, connection.c_str()), 1);

   // New nodes reach a mount of an element too.
   QudbDeclaration(publisher.db, "/car/#/").Tuple("late", QUDB_TYPE_STR).Finish();
   publisher.Set({{"/car/#1/late", "v"}});
   EXPECT_TRUE(subscriber.Sees("/car/#5/late", "v"));

   // Here the publisher lacks the schema. Unlike the local failures above, this ends the whole
   // connection, so later writes and mounts give QUDB_E_PIPE_BROKEN.
   EXPECT_EQ(subscriber.Mount(connection, "/none/", "/m/"), QUDB_E_NO_SCHEMA);
   EXPECT_TRUE(Eventually([&] { return subscriber.Get(connection + "lastError")[0] == '-'; }));
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/car/#5/x", "1"), QUDB_E_PIPE_BROKEN);
   EXPECT_EQ(subscriber.Mount(connection, "/a/", "/m/"), QUDB_E_PIPE_BROKEN);
   EXPECT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), nullptr, true), 0);
   EXPECT_EQ(subscriber.Tuples("/car/"), "");
}

TEST_F(Mounting, KeepsOverlappingMountsAlike) {
   ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/n/"), 0);
   // The publisher doesn't echo these, so Mirror carries them over. /m/#1/x is /car/#1/x there,
   // which lies in /car/#1/, so /n/x becomes 2; /m/#2/x lies outside that mount and is skipped.
   subscriber.Set({{"/n/x", "1"}, {"/m/#1/x", "2"}, {"/m/#2/x", "3"}});
   EXPECT_EQ(subscriber.Get("/n/x"), "2");
   EXPECT_EQ(Contents(subscriber, "/m/"), Contents(publisher, "/car/"));
}

TEST_F(Mounting, AQueuedWriteNeverReachesWhatIsMountedLater) {
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/m/"), 0);
   std::jthread mounting;
   {
      // Its answer to the first write comes when the next mount has begun.
      DbLock const busy(publisher.db);
      // The first is sent and stays unanswered while the publisher is locked; the second waits in
      // the queue, as only one is in flight at a time.
      for (char const* path : {"/m/x", "/m/y"})
         ASSERT_EQ(Qudb_SetAsync(subscriber.ctx, path, "1"), 0);
      ASSERT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
      mounting =
         std::jthread([&] { EXPECT_EQ(subscriber.Mount(connection, "/car/#2/", "/m/"), 0); });
      char path[QUDB_MAX_PATH];
      EXPECT_TRUE(Eventually([&] { return !Qudb_GetPubConnection(subscriber.db, "/m/", path); }));
   }
   mounting.join();
   // A commit that waits is refused with QUDB_E_ASYNC_PENDING as long as the queue holds one,
   // hence the retries.
   EXPECT_TRUE(Eventually([&] { return Qudb_Set(subscriber.ctx, "/m/x", "2") == 0; }));
   // No y anywhere: MountOf compares the remote path as well, and /car/#2/ isn't the /car/#1/ that
   // the queued write was meant for.
   EXPECT_EQ(publisher.Tuples("/car/"), "/car/#1/x/ = 1 (1)\n/car/#2/x/ = 2 (1)\n");
}

TEST_F(Mounting, AWriteNeverReachesWhatIsMountedBeforeItsConnectionIsFree) {
   static ConnectionOps const* ops;
   static std::function<void()> remount;
   // Steps in between the transaction and the connection's commit. It puts the real operations
   // back first, so that the remount happens once and its own traffic is served as usual. The
   // variables it uses are static, as a function pointer can't capture.
   constexpr ConnectionOps kSlow = {.Commit = [](auto... call) {
      SetConnectionOps(ops);
      remount();
      return ops->Commit(std::move(call)...);
   }};
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/m/"), 0);
   remount = [&] {
      EXPECT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
      EXPECT_EQ(subscriber.Mount(connection, "/car/#2/", "/m/"), 0);
   };
   ops = SetConnectionOps(&kSlow);
   // The call carries the id of the first mount. The second has the same path but a new id, so the
   // write finds no subscription. It needs a context of its own, as the remount uses the peer's.
   EXPECT_EQ(Qudb_Set(subscriber.NewContext().get(), "/m/x", "1"), QUDB_E_STALE);
   EXPECT_EQ(publisher.Tuples("/car/"), "");
}

TEST_F(Mounting, ATransactionNeverReachesWhatIsMountedSinceItHasRead) {
   publisher.Set({{"/car/#1/x", "1"}, {"/car/#2/x", "2"}});
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/m/"), 0);
   auto const ctx = subscriber.NewContext();
   Qudb_BeginTransaction(ctx.get());
   EXPECT_EQ(Qudb_TestEqual(ctx.get(), "/m/x", "1"), 0);
   EXPECT_EQ(Qudb_Set(ctx.get(), "/m/y", "1"), 0);
   ASSERT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
   std::jthread mounting, committing;
   std::atomic<int> result = 1;
   {
      // The next mount has begun, and has no contents yet.
      DbLock const busy(publisher.db);
      mounting =
         std::jthread([&] { EXPECT_EQ(subscriber.Mount(connection, "/car/#2/", "/m/"), 0); });
      char path[QUDB_MAX_PATH];
      EXPECT_TRUE(Eventually([&] { return !Qudb_GetPubConnection(subscriber.db, "/m/", path); }));
      committing = std::jthread([&] { result = Qudb_EndTransaction(ctx.get(), true); });
      // The commit must fail while the publisher is still locked, thus without an answer from it.
      EXPECT_TRUE(Eventually([&] { return result == QUDB_E_STALE; }));
   }
   committing.join();
   mounting.join();
   EXPECT_EQ(publisher.Tuples("/car/"), "/car/#1/x/ = 1 (1)\n/car/#2/x/ = 2 (1)\n");
}

TEST_F(Mounting, KeepsThePublishersNumbersWhenOnlyOneEndIsAnElement) {
   publisher.Set({{"/car/#1/wheel/#2", "1"}});
   QudbDeclaration(subscriber.db).Tuple("wheel", QUDB_TYPE_INT, "0").Finish();
   ASSERT_EQ(subscriber.Mount(connection, "/a/", "/car/#5/"), 0);
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/wheel/#2/", "/wheel/"), 0);
   // The second round writes to what the first has unset, which goes stale if the numbers kept
   // here differ from the publisher's, whichever end is the element.
   for (int round = 0; round < 2; ++round) {
      subscriber.Set({{"/car/#5/x", "1"}, {"/wheel", "2"}});
      EXPECT_EQ(Qudb_Unset(subscriber.ctx, "/car/#5"), 0);
      EXPECT_EQ(Qudb_Unset(subscriber.ctx, "/wheel"), 0);
   }
   EXPECT_EQ(Contents(subscriber, "/car/#5/"), Contents(publisher, "/a/"));
}

TEST_F(Mounting, FollowsThePublishersNodesOnlyIntoItsMounts) {
   QudbDeclaration schema(publisher.db, "/car/");
   schema.Flags(7).Xref("fixed", "/a/").Xref("any", "/drive/#/").Derive("copy", "/a/");
   ASSERT_EQ(schema.Xref("own", "/car/#/").Finish(), 0);
   publisher.Set({{"/car/any", "/drive/#1/"}, {"/car/own", "/car/#1/"}, {"/a/x", "1"}});
   // The subscriber's own value: a reference to the publisher's /a/ must not end here.
   subscriber.Set({{"/a/x", "4711"}});
   ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   for (char const* path : {"/m/fixed/x", "/m/any/x", "/m/copy/x"})
      EXPECT_EQ(subscriber.Get(path), "error -16") << path;
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/m/fixed/x", "5"), QUDB_E_BAD_PATH);
   EXPECT_EQ(subscriber.Get("/m/any"), "/drive/#1/");
   EXPECT_EQ(subscriber.Get("/m/own/x"), "default 0");

   // Gives the references to /a/ a place to lead to, without mounting /car/ again.
   ASSERT_EQ(subscriber.Mount(connection, "/a/", "/a/"), 0);
   EXPECT_EQ(subscriber.Get("/m/fixed/x"), "1");
   EXPECT_EQ(subscriber.Get("/m/copy/x"), "default 1");
}

// Elements come and go faster than the publisher tells, so that their changes are merged.
TEST_F(Mounting, EndsWithThePublishersSequenceNumbers) {
   ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/n/"), 0);
   char const* const paths[] = {"/car/#2", "/car/#2/x", "/car/#2/wheel",   "/car/#2/wheel/#3",
                                "/car/#1", "/car/#1/x", "/car/#1/wheel/#3"};
   std::minstd_rand random;
   for (int round = 0; round < 200; ++round) {
      {
         // Keeps the six changes together: nothing can be told in between, so a path may change
         // repeatedly before the subscriber hears of it.
         DbLock const lock(publisher.db);
         for (int i = 0; i < 6; ++i) {
            std::string const path = paths[random() % std::size(paths)];
            // Only x and the wheels' #3 get a value; the elements #1 and #2 and the plain nodes
            // are set with null.
            bool const hasValue = path.ends_with('x') || path.ends_with('3');
            ASSERT_EQ(random() % 2
                         ? Qudb_Unset(publisher.ctx, path.c_str())
                         : Qudb_Set(publisher.ctx, path.c_str(), hasValue ? "1" : nullptr),
                      0);
         }
      }
      // The answer to a write comes behind all that was sent.
      Qudb_FlushConnection(publisher.db, nullptr);
      ASSERT_EQ(Qudb_SetInt(subscriber.ctx, "/m/count", round), 0);
      ASSERT_EQ(Contents(subscriber, "/m/"), Contents(publisher, "/car/")) << round;
      ASSERT_EQ(Contents(subscriber, "/n/"), Contents(publisher, "/car/#1/")) << round;
   }
}

TEST_F(Mounting, OnlyComparesSchemasWhenToldSo) {
   std::string const checking = subscriber.ConnectTo(publisher, QUDB_CNX_VALIDATE_SCHEMA);
   // TakeSchemaNode only compares here and adds nothing. It lets a node pass that this database
   // lacks, so y is dropped while x is copied.
   QudbDeclaration(subscriber.db, "/m/").Tuple("x", QUDB_TYPE_INT, "0").Finish();
   QudbDeclaration(subscriber.db, "/n/").Tuple("count", QUDB_TYPE_STR).Finish();
   publisher.Set({{"/a/x", "1"}, {"/a/y", "2"}});
   ASSERT_EQ(subscriber.Mount(checking, "/a/", "/m/"), 0);
   EXPECT_EQ(subscriber.Tuples("/m/"), "/m/x/ = 1 (1)\n");
   EXPECT_EQ(subscriber.Mount(checking, "/car/", "/n/"), QUDB_E_SCHEMA_MISMATCH);
}

TEST_F(Mounting, CountsEveryIncrementAlsoThroughAMiddleDatabase) {
   TestPeer far;
   ASSERT_EQ(subscriber.Mount(connection, "/a/", "/m/"), 0);
   ASSERT_EQ(far.Mount(far.ConnectTo(subscriber), "/m/", "/n/"), 0);
   // Adds one in a transaction and counts only the commits that went through. One that has read an
   // outdated value comes back as QUDB_E_STALE and is tried again, so four threads with 100 each
   // must end at 400.
   auto const count = [](TestPeer const* peer, char const* path) {
      auto const ctx = peer->NewContext();
      for (int done = 0; done < 100;) {
         int value;
         Qudb_BeginTransaction(ctx.get());
         Qudb_GetInt(ctx.get(), path, &value);
         Qudb_SetInt(ctx.get(), path, value + 1);
         int const result = Qudb_EndTransaction(ctx.get(), true);
         ASSERT_THAT(result, testing::AnyOf(0, QUDB_E_STALE));
         done += result == 0;
      }
   };
   {
      std::jthread const a(count, &publisher, "/a/x"), b(count, &subscriber, "/m/x"),
         c(count, &subscriber, "/m/x"), d(count, &far, "/n/x");
   }
   EXPECT_EQ(publisher.Get("/a/x"), "400");
   EXPECT_TRUE(subscriber.Sees("/m/x", "400"));
   EXPECT_TRUE(far.Sees("/n/x", "400"));
}

// The owner keeps the numbers of what is unset, while the far end sees an element go.
TEST_F(Mounting, APlainPathMountedAtAnElementStaysWritableFromAfar) {
   TestPeer far;
   std::string const farConnection = far.ConnectTo(subscriber);
   ASSERT_EQ(subscriber.Mount(connection, "/a/", "/car/#5/"), 0);
   ASSERT_EQ(far.Mount(farConnection, "/car/", "/n/"), 0);
   // Compares x and y alone: #5 itself is an element in the middle and far away, but a plain path
   // at the owner.
   auto const catchesUp = [&] {
      return Eventually([&] {
         std::string const values = Contents(publisher, "/a/x/") + Contents(publisher, "/a/y/");
         return Contents(far, "/n/#5/x/") + Contents(far, "/n/#5/y/") == values;
      });
   };
   // The far end removes twice, so that its second pass writes to what it has removed itself; then
   // the middle and the owner take their turns.
   for (auto const& [remover, root] :
        {std::pair(&far, "/n/#5"), {&far, "/n/#5"}, {&subscriber, "/car/#5"}, {&publisher, "/a"}}) {
      SCOPED_TRACE(root);
      far.Set({{"/n/#5", nullptr}, {"/n/#5/x", "1"}});
      ASSERT_EQ(Qudb_Unset(remover->ctx, root), 0);
      ASSERT_TRUE(catchesUp());
   }

   ASSERT_EQ(Qudb_Unmount(far.ctx, farConnection.c_str(), "/n/", true), 0);
   ASSERT_EQ(far.Mount(farConnection, "/car/", "/n/"), 0);
   far.Set({{"/n/#5/x", "2"}});

   // What the remover doesn't know of stays at the owner.
   Qudb_BeginTransaction(subscriber.ctx);
   Qudb_Unset(subscriber.ctx, "/car/#5");
   far.Set({{"/n/#5/y", "3"}});
   ASSERT_EQ(Qudb_EndTransaction(subscriber.ctx, true), 0);
   EXPECT_EQ(publisher.Get("/a/y"), "3");
   EXPECT_TRUE(catchesUp());
}

// The far copy would keep its values for good.
TEST(MountingInAFullPool, AMiddleThatCantTellOfItsUnsetsLeavesItsSubscribers) {
   TestHeap heap(1 << 20);
   TestPeer owner, middle(2, &heap), far;
   std::string const near = middle.ConnectTo(owner), second = far.ConnectTo(middle);
   owner.Set({{"/a/x", "1"}, {"/a/y", "2"}});
   ASSERT_EQ(middle.Mount(near, "/a/", "/m/"), 0);
   ASSERT_EQ(far.Mount(second, "/m/", "/m/"), 0);
   TestListener listener(middle);
   listener.Watch("/m/");
   // A thread still at work for the connection would remove it later, when there is room again.
   middle.poll.Stop();

   std::vector<void*> blocks;
   // Halving down to single bytes, from 65536 to 1, closes the small gaps that larger blocks
   // leave.
   for (size_t size = 1 << 16; size > 0; size /= 2) {
      while (void* const block = Pool(&heap).Allocate(size)) blocks.push_back(block);
   }
   // Without room for a list of unsets, Withdraw removes the subtree, queues one change for all of
   // /m/, and has GiveUpPublishing close the far connection.
   Qudb_RemoveConnection(middle.db, near.c_str());
   for (void* block : blocks) Pool(&heap).Free(block);
   middle.poll.Start();
   EXPECT_THAT(listener.Deliver(), testing::ElementsAre("0: /m/-"));
   EXPECT_TRUE(Eventually([&] { return far.Get(second + "lastError")[0] == '-'; }));
}

TEST_F(Mounting, MountsAndUnmountsSideBySideWhileThePublisherCommits) {
   // Declared first, so it runs until the test ends; its destructor then asks it to stop and joins
   // it before the peers go.
   std::jthread const changes([&](std::stop_token stop) {
      auto const ctx = publisher.NewContext();
      for (int i = 0; !stop.stop_requested(); ++i) {
         Qudb_SetInt(ctx.get(), "/car/count", i);
         std::this_thread::yield();
      }
   });
   {
      std::jthread const other([&] {
         auto const ctx = subscriber.NewContext();
         Qudb_SetCtxParam(ctx.get(), QUDB_CTXPARAM_WAIT_FN, uintptr_t(WaitBriefly));
         EXPECT_EQ(Qudb_Mount(ctx.get(), connection.c_str(), "/a/", "/n/", 30000), 0);
      });
      EXPECT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   }
   for (int round = 0; round < 200; ++round) {
      ASSERT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
      ASSERT_EQ(Qudb_SetInt(subscriber.ctx, "/n/x", round), 0);
      ASSERT_EQ(subscriber.Mount(connection, "/car/", "/m/"), 0);
   }
   EXPECT_EQ(publisher.Get("/a/x"), "199");
}

// The others would be missing where the peer's answers need a thread.
TEST_F(Mounting, OneThreadAtATimeServesOtherProcesses) {
   ASSERT_EQ(subscriber.Mount(connection, "/car/#1/", "/m/"), 0);
   subscriber.poll.Stop();
   auto& record = ConnectionRecord::Of(FindConnection(subscriber.db, connection.c_str()).get());
   Pool const pool = PoolOf(subscriber.db);
   UpdateList updates(pool);
   ASSERT_TRUE(updates.Append(QUDB_OP_SET, "/m/x/", 1, "1"));
   // Built by hand as another process would leave it: in the pool, with its list of updates
   // released to whoever serves it, and linked by offset rather than by address.
   auto const call =
      new (pool.Allocate(sizeof(Call))) Call{.operation = Operation::kCommit,
                                             .updates = updates.Release(),
                                             .mount = FindMount(subscriber.db, "/m/")->mountId};
   record.calls = pool.OffsetOf(call);

   std::atomic<int> left = 0;
   std::vector<std::jthread> servers;
   {
      DbLock const busy(publisher.db);
      for (int i = 0; i < 5; ++i) {
         servers.emplace_back([&] {
            QudbCnxServeCall(reinterpret_cast<void*>(uintptr_t{record.id}));
            ++left;
         });
      }
      // The locked publisher holds up the one thread that serves the call; the other four must
      // return without waiting for it.
      EXPECT_TRUE(Eventually([&] { return left == 4; }));

      // Nor does another wait to look at a change of the connection's element.
      EXPECT_EQ(Qudb_SetInt(subscriber.ctx, (connection + "lastError").c_str(), 1), 0);
      servers.emplace_back([&] {
         EXPECT_GT(subscriber.poll.Run(), 0);
         ++left;
      });
      EXPECT_TRUE(Eventually([&] { return left == 5; }));
   }
   servers.clear();
   EXPECT_EQ(call->result, 0);
   EXPECT_EQ(publisher.Get("/car/#1/x"), "1");
   pool.Free(call);
}

// The publisher is the test itself.
class Subscribing : public testing::Test {
protected:
   // The greeting is sent ahead, as AddConnection waits for its STATUS on this same thread. The
   // subscriber's own VERSION goes out whatever the greeting says, so it can be read after a
   // failure too.
   int Connect(std::string const& greeting = "VERSION|;|1|2|;|;|STATUS|0|;|;") {
      peer = {};
      peer.Send(greeting);
      int const result =
         AddConnection(subscriber.db, false, std::move(peer.otherEnd), &subscriber.poll, &path);
      EXPECT_EQ(peer.Receive(), "VERSION|;|1|2|;|;");
      return result;
   }

   int Mount(std::string const& sections = "TUPLES|/r/|;|;") {
      // Mount doesn't return before PUBLISH arrives, so another thread has to answer. The sections
      // to be tried stand between the schema and PUBLISH.
      std::jthread const answer([&] {
         EXPECT_EQ(peer.Receive(), "SUBSCRIBE|;|/r/|;|;");
         peer.Send("SCHEMA|/r/|;|0|0|x/|7|2|0||||0|;|;|" + sections + "|PUBLISH|;|;");
      });
      return subscriber.Mount(path, "/r/", "/m/");
   }

   TestPeer subscriber;
   RawPeer peer;
   std::string path;
};

TEST_F(Subscribing, ARefusedGreetingLeavesNothing) {
   // The result is the code in the STATUS; in the second greeting the version isn't a number.
   EXPECT_EQ(Connect("VERSION|;|1|2|;|;|STATUS|-28|;|;"), QUDB_E_PIPE_BAD_VERSION);
   EXPECT_EQ(peer.Receive(), "closed");
   EXPECT_EQ(Connect("VERSION|;|one|2|;|;"), QUDB_E_PIPE_BAD_VERSION);
   EXPECT_EQ(subscriber.Tuples("/db/connection/"), "");
}

TEST_F(Subscribing, APublisherReachesNothingOutsideTheMount) {
   // Each case spoils the first contents in another way, over a connection of its own, since a
   // failure closes it. The first three leave the mount by .., by an absolute path and by the
   // section's own path.
   for (auto const& [sections, code] : std::vector<std::pair<std::string, int>>{
           {"TUPLES|/r/|;|1|0|../a/x/|1|5|;|;", -16},
           {"TUPLES|/r/|;|1|0|/a/x/|1|5|;|;", -16},
           {"TUPLES|/r/../a/|;|1|0|x/|1|5|;|;", -16},
           {"SCHEMA|/r/|;|0|0|../a/z/|7|1|||||0|;|;", -16},
           {"SCHEMA|/r/../a/|;|;", -16},
           {"SCHEMA|/r/|;|0|0|e/|7|4|a||||2000000000|a|;|;", -29},
           {"TUPLES|/r/|;|1|300|x/|1|5|;|;", -23}}) {
      SCOPED_TRACE(sections);
      ASSERT_EQ(Connect(), 0);
      EXPECT_EQ(Mount(sections), code);
      EXPECT_EQ(peer.Receive(), "closed");
      EXPECT_EQ(subscriber.Get(path + "lastError"), std::to_string(code));
   }
   EXPECT_EQ(subscriber.Tuples("/a/"), "");
   EXPECT_FALSE(QudbDbHasSchema(subscriber.db, "/a/z/"));
}

TEST_F(Subscribing, OnlyARefusalLeavesTheConnectionOpen) {
   ASSERT_EQ(Connect(), 0);
   ASSERT_EQ(Mount(), 0);
   std::jthread const answers([&] {
      EXPECT_EQ(peer.Receive(), "TUPLES|/r/|;|1|0|x/|1|5|;|;");
      // What comes for a mount that has ended is dropped.
      peer.Send(
         "SCHEMA|/ended/|;|0|0|x/|7|2|0||||0|;|;|TUPLES|/ended/|;|1|0|x/|1|9|;|;|"
         "TUPLES|/r/|;|1|0|x/|1|4|;|;|STATUS|-20|;|;");
      // The first write was refused, but x has come with number 1 meanwhile, so this one goes out
      // with 2.
      EXPECT_EQ(peer.Receive(), "TUPLES|/r/|;|1|0|x/|2|5|;|;");
      // An unreadable STATUS leaves open whether the change was made, so the connection closes.
      peer.Send("STATUS|fine|;|;");
      EXPECT_EQ(peer.Receive(), "closed");
   });
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/m/x", "5"), QUDB_E_STALE);
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/m/x", "5"), QUDB_E_PIPE_BAD_TOKEN);
   EXPECT_EQ(subscriber.Get("/m/x"), "4");
}

TEST_F(Subscribing, QueuesCommitsWithPredictedNumbers) {
   ASSERT_EQ(Connect(), 0);
   ASSERT_EQ(Mount("TUPLES|/r/|;|1|0|x/|9|0|;|;"), 0);
   int completion = 0;
   QudbCompletionFn const note = [](uintptr_t, uintptr_t to, uint32_t, int result) {
      *reinterpret_cast<int*>(to) = result;
   };
   Qudb_SetCtxParam(subscriber.ctx, QUDB_CTXPARAM_COMPLETION_CB, uintptr_t(note));
   Qudb_RegisterCompletionCallback(subscriber.ctx, "/m/x", 0, uintptr_t(&completion));
   for (char const* value : {"1", "2", "3"})
      EXPECT_EQ(Qudb_SetAsync(subscriber.ctx, "/m/x", value), 0);
   EXPECT_EQ(Qudb_Set(subscriber.ctx, "/m/x", "4"), QUDB_E_ASYNC_PENDING);
   // x came with number 9, so the three writes get 10, 11 and 12, sent as a, b and c. Each goes
   // out only when the one before is answered.
   EXPECT_EQ(peer.Receive(), "TUPLES|/r/|;|1|0|x/|a|1|;|;");
   EXPECT_EQ(peer.Ask("STATUS|0|;|;"), "TUPLES|/r/|;|1|0|x/|b|2|;|;");
   // The third keeps its number although the second is refused; only the first is accepted so far,
   // so /m/x is 1.
   EXPECT_EQ(peer.Ask("STATUS|-37|;|;"), "TUPLES|/r/|;|1|0|x/|c|3|;|;");
   EXPECT_EQ(subscriber.Get("/m/x"), "1");
   Qudb_ProcessCallbacks(subscriber.ctx);
   EXPECT_EQ(completion, QUDB_E_ACCESS_DENIED);

   // An answer that comes after the end of the mount must not bring the value back.
   peer.Send("END|;|/r/|;|;|STATUS|0|;|;|FOO|;|;");
   // The unknown FOO closes the connection, so once that is seen the END and the STATUS before it
   // have been handled.
   EXPECT_EQ(peer.Receive(), "closed");
   EXPECT_EQ(subscriber.Get("/m/x"), "default 0");
}

// A mapping of the shared file with its own database interface and context, undone in the reverse
// order.
struct Attachment {
   explicit Attachment(std::string const& path) {
      EXPECT_EQ(Qudb_AllocSimpleMemMap(path.c_str(), 1 << 20, &map), 0);
      EXPECT_GE(Qudb_InitDbInterfaceFromMemMap(&db, map), 0);
      QudbDeclaration(&db).Tuple("m").Finish();
      Qudb_AllocCtx(&db, &ctx);
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(WaitBriefly));
   }
   ~Attachment() {
      Qudb_FreeCtx(ctx);
      Qudb_DestroyDbInterface(&db);
      Qudb_FreeMemMap(map);
   }

   QudbMemMap* map;
   QudbDb db;
   QudbCtx* ctx;
};

TEST(NativeSharedConnection, ServesOtherProcessesUntilItsOwnerDies) {
   Lib::ScratchDirectory const directory;
   std::string const file = directory.Path() + "/map";
   // Tells the owner to end without clearing up, at a moment when it holds no lock of the map.
   constexpr char kEnough[] = "/db/info/cmdEnabled";
   RawPeer pairs[2];
   // Forks before the publisher has started threads, as a child gets only the thread that forks.
   // Both processes hold the pairs: the owner uses one end of each, the publisher the other.
   pid_t const owner = fork();
   if (owner == 0) {
      alarm(60);
      Attachment own(file);
      TestPoll poll;
      for (RawPeer& pair : pairs) AddConnection(&own.db, false, std::move(pair.socket), &poll);
      while (Qudb_IsSet(own.ctx, kEnough) != 0) poll.Run(10);
      // Skips the destructors, so that the connections are left behind as by a process that died.
      _exit(0);
   }
   TestPeer publisher;
   for (RawPeer& pair : pairs) publisher.Serve(std::move(pair.otherEnd));
   Attachment shared(file);
   char first[QUDB_MAX_PATH], second[QUDB_MAX_PATH];
   ASSERT_TRUE(Eventually([&] {
      return Qudb_GetNextSibling(shared.ctx, "/db/connection/#", first) == 0 &&
             Qudb_GetNextSibling(shared.ctx, first, second) == 0;
   }));

   for (char const* connection : {first, second}) {
      EXPECT_EQ(Qudb_Mount(shared.ctx, connection, "/a/", "/m/", 30000), 0);
      EXPECT_EQ(Qudb_Set(shared.ctx, "/m/text", connection), 0);
      EXPECT_EQ(publisher.Get("/a/text"), connection);
      if (connection == first) Qudb_RemoveConnection(&shared.db, first);
      // Qudb_IsSet gives 1 for what is not set. The first connection must be gone before the
      // second can mount at /m/.
      EXPECT_TRUE(Eventually([&] { return Qudb_IsSet(shared.ctx, first) == 1; }));
   }

   // Its one thread gets away from those who never stop.
   int status = -1;
   std::atomic<int> answers = 0;
   {
      std::vector<std::jthread> writers;
      for (int i = 0; i < 30; ++i) {
         writers.emplace_back([&] {
            QudbCtx* ctx;
            Qudb_AllocCtx(&shared.db, &ctx);
            OwnedContext const owned(ctx);
            while (Qudb_Set(ctx, "/m/x", "1") != QUDB_E_PIPE_BROKEN) ++answers;
         });
      }
      EXPECT_TRUE(Eventually([&] { return answers > 1000; }));
      Qudb_SetBool(shared.ctx, kEnough, true);
      waitpid(owner, &status, 0);
   }
   // Zero shows that the owner ended by _exit, not by its alarm.
   EXPECT_EQ(status, 0);
   // Whoever comes now clears up after the owner, but for what its connection still needs.
   Attachment{file};
   EXPECT_EQ(Qudb_Shutdown(&shared.db), 0);
   EXPECT_EQ(Qudb_IsSet(shared.ctx, second), 1);
   // Only the map itself is left in the directory.
   EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.Path()), {}), 1);
}

TEST(FullMap, SaysThatItsConnectionHasFailedAndEndsMounts) {
   TestHeap heap(1 << 18);
   TestPeer publisher, subscriber(2, &heap);
   publisher.Set({{"/a/x", "1"}});
   std::string const connection = subscriber.ConnectTo(publisher);
   ASSERT_EQ(subscriber.Mount(connection, "/a/", "/m/"), 0);
   for (int i = 0, result = 0; result == 0; ++i)
      result = Qudb_Set(subscriber.ctx, ("/car/#" + std::to_string(i) + "/x").c_str(), "1");

   // Works in a full pool too: when Withdraw can't list the unsets, it removes the subtree
   // directly.
   EXPECT_EQ(Qudb_Unmount(subscriber.ctx, connection.c_str(), "/m/", true), 0);
   EXPECT_EQ(subscriber.Get("/m/x"), "default 0");
   EXPECT_EQ(Qudb_Shutdown(publisher.db), 0);
   EXPECT_TRUE(Eventually([&] { return subscriber.Get(connection + "lastError")[0] == '-'; }));
}

}
}
