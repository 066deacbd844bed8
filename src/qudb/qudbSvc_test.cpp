/*
 * Checks the service that shares database subtrees between peers, by joining publishers and
 * subscribers over loopback TCP. Agent bundles a database with its service: one agent listens,
 * another connects to its port and mounts a subtree, and the tests write on one side and look at
 * the other. Where the moment of an answer matters, MountByHand plays the owner and replies when
 * the test wants it. Each test with a service declares its pool first, so the services are
 * destroyed before it.
 */
#include <tavrik/qudb/qudbSvc.h>

#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>

#include <tavrik/finally.h>
#include <tavrik/qudb/context.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "app/service/testApp.h"
#include "lib/qudb/testDatabase.h"
#include "lib/qudbcnx/testPeers.h"
#include "main/lib/installedApp.h"
#include "posix/pool/testPool.h"
#include "posix/socket/testLoopback.h"
#include "posix/socket/testStream.h"
#include "posix/thread/testWait.h"

namespace Tavrik::Qudb {
namespace {

using namespace std::literals;
using testing::HasSubstr;

// A string is framed as its length in hexadecimal, a space and its characters, and a zero byte
// ends the message. So this is VERSION (7 characters), a newline, 1, 2 and two newlines. The sv
// suffix keeps the zero byte in size().
constexpr auto kGreeting = "7 VERSION1 \n1 11 21 \n1 \n\0"sv;

// Gives 0 for an operation that returns. Exceptions other than QudbError go through to the test.
int CodeOf(std::function<void()> const& operation) try {
   operation();
   return 0;
} catch (QudbError const& error) {
   return error.GetCode();
}

Ref<System::Stream> Dial(int port) {
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactory()->CreateTCPClientSocket(socket);
   socket->Connect("127.0.0.1", port);
   return socket;
}

// A refused connection may show as the end of the stream or as an exception, depending on how far
// the closing has come, so both count as not served.
bool IsServed(System::Stream& stream) try {
   char answer[100];
   stream.Write(kGreeting.data(), kGreeting.size());
   return stream.Read(answer, sizeof answer) > 0;
} catch (Exception const&) {
   return false;
}

// A service with its database.
struct Agent : TestDatabase {
   explicit Agent(std::string const& limit = "100") {
      // One app serves all agents of a process and is not deleted. Each agent replaces its config
      // before creating its own service, so with two agents the later limit stays.
      static auto* const app = new Service::TestApp;
      Service::InstallApp(app);
      app->config = System::TestConfig({{"tavrik/qudb/maxConnectionCount", limit}}).config;
      CreateQudbSvc(log.logger.Get(), db, service);
      service->Init();
      EXPECT_EQ(QudbDeclaration(db).Tuple("one").Tuple("two").Finish(), 0);
   }
   // Work that is under way may hold the database a little longer.
   ~Agent() {
      service->Exit();
      service = nullptr;
      EXPECT_TRUE(Eventually([&] {
         Qudb_Shutdown(db);
         // Taking a reference and giving it back tells the count without changing it; the wait
         // ends when two remain.
         Qudb_AddRefDb(db);
         return Qudb_ReleaseDb(db) == 2;
      }));
   }

   int Listen() {
      int port;
      service->Listen(System::ListenOnFreePort(port).Get());
      return port;
   }
   std::string Connect(int port) { return service->Connect(Dial(port).Get(), 0); }
   bool Knows(std::string const& connection) {
      Ref<System::BindingInfo> local, peer;
      service->GetConnectionBindingInfo(connection, typeid(System::TCPBindingInfo), local, peer);
      return !!peer;
   }
   std::string Connections() const { return Siblings("/db/connection/#"); }

   Ref<QudbSvc> service;
};

TEST(QudbError, SaysWhatHasFailedWhere) {
   TestDatabase const database;
   try {
      // The failure is recorded only if the read gives a value, because an exception leaves the
      // statement before that.
      ADD_FAILURE() << int(QudbContext(database.db)["/nowhere/"]);
   } catch (QuRootError const& error) {
      EXPECT_EQ(error.GetFullDescription(),
                "Error[QudbGetError] (-2) "s + Qudb_GetErrorText(-2) + ". Path = /nowhere/");
   }
}

TEST(QudbSvc, MountsComeAndGoOverOneConnection) {
   System::ScopedPool pool;
   Agent publisher, subscriber;
   publisher.Set({{"/a/x/", "1"}, {"/car/count/", "2"}});
   std::string const connection = subscriber.Connect(publisher.Listen());
   QudbSvc& service = *subscriber.service;
   {
      // Two mounts at once over the same connection. The jthread joins at the closing brace, so
      // both are done before the values are read.
      std::jthread const other([&] { service.Mount(connection, "/car/", "/two/"); });
      service.Mount(connection, "/a/", "/one/");
   }
   EXPECT_EQ(subscriber.Get("/one/x/") + subscriber.Get("/two/count/"), "12");
   EXPECT_EQ(CodeOf([&] { service.Mount(connection, "/drive/", "/one/"); }), QUDB_E_FAIL);

   // Remounting "/one/" must not disturb "/two/" on the same connection. The publisher has the
   // last value, 19, without any Eventually, because a write to a mount returns after the owner
   // has it; a change by the owner arrives later and is waited for.
   for (int round = 0; round < 20; ++round) {
      service.Unmount(connection, "/one/", true);
      ASSERT_EQ(Qudb_SetInt(subscriber.ctx, "/two/count/", round), 0);
      service.Mount(connection, "/a/", "/one/");
   }
   EXPECT_EQ(publisher.Get("/car/count/"), "19");
   publisher.Set({{"/a/x/", "3"}});
   EXPECT_TRUE(Eventually([&] { return subscriber.Get("/one/x/") == "3"; }));

   service.Unmount(connection, "", true);
   EXPECT_EQ(subscriber.Get("/two/count/"), "default 0");
   // Without its mounts the connection still stands; it takes RemoveConnection to end it, and the
   // code -14 may come a moment later.
   EXPECT_EQ(CodeOf([&] { service.CheckConnection(connection); }), 0);
   EXPECT_TRUE(subscriber.Knows(connection));
   service.RemoveConnection(connection);
   EXPECT_FALSE(subscriber.Knows(connection));
   EXPECT_TRUE(
      Eventually([&] { return CodeOf([&] { service.CheckConnection(connection); }) == -14; }));
}

// Each of them is busy with writing, and more than the sockets hold is under way in both
// directions.
TEST(QudbSvc, PeersThatBothWriteMuchGetThrough) {
   System::ScopedPool pool;
   Agent publisher, subscriber;
   ASSERT_EQ(QudbDeclaration(publisher.db, "/a/").Tuple("news", QUDB_TYPE_STR).Finish(), 0);
   subscriber.service->Mount(subscriber.Connect(publisher.Listen()), "/a/", "/one/");
   // Values of 8 MiB cross each other, four from the publisher and two from the subscriber. What
   // counts is that all the writes return. The thread is declared last, so it is joined before the
   // text and the agents go.
   std::string const large(8 << 20, 'x');
   std::jthread const changes([&] {
      for (int round = 0; round < 4; ++round, std::this_thread::sleep_for(10ms))
         publisher.Set({{"/a/news/", large.c_str()}});
   });
   for (int round = 0; round < 2; ++round) subscriber.Set({{"/one/text/", large.c_str()}});
}

// A host program's own stream. Its Close may be a bare close(), which would end somebody else's
// descriptor the second time.
struct ClosedOnce : System::ForeignStream {
   using ForeignStream::ForeignStream;
   // Runs when the last reference goes, so a stream that was never closed fails here as well as
   // one closed twice.
   ~ClosedOnce() override { EXPECT_EQ(closes, 1); }
   void Close() override {
      ++closes;
      ForeignStream::Close();
   }
   std::atomic<int> closes = 0;
};

// A service's connection whose owner is driven by hand, and a mount of it at "/one/".
struct MountByHand : RawPeer {
   explicit MountByHand(QudbSvc& service) {
      // The answers have to lie in the socket beforehand, because Connect waits for them on this
      // same thread.
      Send("VERSION|;|1|2|;|;|STATUS|0|;|;");
      auto const socket =
         MakeRef<System::GenericStreamPosix>(System::SOCKET_UNIX, otherEnd.Release());
      connection = service.Connect(MakeRef<ClosedOnce>(socket.Get()).Get(), 0);
      EXPECT_EQ(Receive(), "VERSION|;|1|2|;|;");
      // Qudb_Mount blocks until the owner answers, so it gets its own thread and context. Once
      // SUBSCRIBE has come, the mount is waiting and the test decides what happens next.
      result = std::async(std::launch::async, [path = connection, db = service.GetQudbDb()] {
         QudbContext const context(db);
         Qudb_SetCtxParam(context.Get(), QUDB_CTXPARAM_WAIT_FN, uintptr_t(WaitBriefly));
         return Qudb_Mount(context.Get(), path.c_str(), "/r/", "/one/", 30000);
      });
      EXPECT_EQ(Receive(), "SUBSCRIBE|;|/r/|;|;");
   }

   std::string connection;
   std::future<int> result;
};

// The owner has made the change already.
TEST(QudbSvc, AWriteGetsItsAnswerWhileTheConnectionIsRemoved) {
   System::ScopedPool pool;
   Agent agent;
   MountByHand mount(*agent.service);
   mount.Send("SCHEMA|/r/|;|0|0|x/|7|2|0||||0|;|;|TUPLES|/r/|;|;|PUBLISH|;|;");
   EXPECT_EQ(mount.result.get(), 0);
   auto written =
      std::async(std::launch::async, [&] { return Qudb_Set(agent.ctx, "/one/x/", "5"); });
   EXPECT_EQ(mount.Receive(), "TUPLES|/r/|;|1|0|x/|1|5|;|;");
   // The order matters: the write is with the owner, then the removal has already taken the mount
   // away, and only then does the answer come. The write must still succeed, and the stream may
   // close only after that.
   std::jthread const removal([&] { agent.service->RemoveConnection(mount.connection); });
   char path[QUDB_MAX_PATH];
   EXPECT_TRUE(
      Eventually([&] { return Qudb_GetPubConnection(agent.db, "/one/", path) == QUDB_S_FALSE; }));
   mount.Send("STATUS|0|;|;");
   EXPECT_EQ(written.get(), 0);
   EXPECT_EQ(mount.Receive(), "closed");
}

// The mount has a worker for as long as it waits, also when its caller has long given up.
TEST(QudbSvc, NobodyWaitsForASilentOwnerBehindTheConnectionsEnd) {
   System::ScopedPool pool;
   for (bool const serviceGoes : {false, true}) {
      Service::CapturedLog log;
      Ref<QudbSvc> service;
      CreateQudbSvc(log.logger.Get(), nullptr, service);
      EXPECT_EQ(QudbDeclaration(service->GetQudbDb()).Tuple("one").Finish(), 0);
      MountByHand mount(*service);
      // The owner has the SUBSCRIBE and stays silent. Either way of ending the connection must
      // wake the mount with a read error.
      serviceGoes ? service.Reset() : service->RemoveConnection(mount.connection);
      EXPECT_EQ(mount.Receive(), "closed");
      EXPECT_EQ(mount.result.get(), QUDB_E_PIPE_READ_FAILED);
   }
}

TEST(QudbSvc, AHostProgramsStreamIsClosedOnce) {
   System::ScopedPool pool;
   Agent publisher;
   int const port = publisher.Listen();
   for (bool const serviceGoes : {false, true}) {
      Ref<QudbSvc> service;
      CreateQudbSvc(publisher.log.logger.Get(), nullptr, service);
      auto const stream = MakeRef<ClosedOnce>(Dial(port).Get());
      std::string const connection = service->Connect(stream.Get(), 0);
      // The check itself is in ClosedOnce's destructor, reached when the service and this loop
      // have both let go of the stream.
      serviceGoes ? service.Reset() : service->RemoveConnection(connection);
   }
}

TEST(QudbSvc, WritesNeedNoWorker) {
   System::SocketPair line;
   int port;
   // The fork comes before the pool, since a child gets only the thread that forked. A separate
   // process also keeps the publisher's work off the six workers below and can be killed at a
   // stroke.
   pid_t const child = fork();
   if (child == 0) {
      // Ends the child's endless loop even if the parent dies before it can reap.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      System::ScopedPool pool;
      Agent publisher;
      port = publisher.Listen();
      EXPECT_EQ(write(line.ends[1], &port, sizeof port), 4);
      for (int count = 0;; usleep(200)) Qudb_SetInt(publisher.ctx, "/car/count/", ++count);
   }
   // Also runs when an ASSERT leaves the test early. The pid stays the child's until waitpid, so a
   // second SIGKILL can hit no other process.
   Finally reap([&] {
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
   });
   ASSERT_EQ(read(line.ends[0], &port, sizeof port), 4);

   System::ScopedPool pool({{"MaxThreads", "6"}, {"NumKeepAlive", "6"}});
   Agent subscriber;
   std::string const connection = subscriber.Connect(port);
   subscriber.service->Mount(connection, "/car/", "/one/");
   std::atomic<int> written = 0;
   auto const writeTo = [&](Exception*, int car) {
      QudbContext const context(subscriber.db);
      for (int value = 0; value < 20; ++value)
         EXPECT_EQ(
            Qudb_SetInt(context.Get(), ("/one/#" + std::to_string(car) + "/x/").c_str(), value), 0);
      ++written;
   };
   // Twelve writers for six workers: every worker can be held by a write that waits for its
   // answer. If the answer needed a worker too, none would get on. The thirteenth writes from
   // outside the pool.
   for (int car = 1; car <= 12; ++car) pool->ScheduleIOCompletion(nullptr, car, writeTo);
   std::thread(writeTo, nullptr, 13).join();
   ASSERT_TRUE(Eventually([&] { return written == 13; }));

   // From now on the service keeps a connection that has ended.
   subscriber.service->Exit();
   kill(child, SIGKILL);
   EXPECT_TRUE(Eventually([&] {
      return CodeOf([&] { subscriber.service->CheckConnection(connection); }) == QUDB_E_PIPE_BROKEN;
   }));
   EXPECT_FALSE(subscriber.Knows(connection));
}

// Each answer calls back, and that has to wait for the writers.
TEST(QudbSvc, ManyWritersLeaveWorkersToThePublisher) {
   System::ScopedPool pool({{"MaxThreads", "6"}, {"NumKeepAlive", "6"}});
   Agent publisher, subscriber;
   subscriber.service->Mount(subscriber.Connect(publisher.Listen()), "/car/", "/one/");
   // Twenty threads with 100 writes each, while both services share six workers. Declared last,
   // the vector joins them before the agents go.
   std::vector<std::jthread> writers;
   for (int car = 1; car <= 20; ++car) {
      writers.emplace_back([&, path = "/one/#" + std::to_string(car) + "/x/"] {
         QudbContext const context(subscriber.db);
         for (int value = 0; value < 100; ++value)
            ASSERT_EQ(Qudb_SetInt(context.Get(), path.c_str(), value), 0);
      });
   }
}

TEST(QudbSvc, ASlotIsFreeAgainHoweverItsConnectionEnds) {
   System::ScopedPool pool;
   Agent publisher("2");
   int const port = publisher.Listen();
   Ref<System::Stream> first = Dial(port), second = Dial(port);
   // These two take both slots, so the fifty after them must be turned away.
   EXPECT_TRUE(IsServed(*first) && IsServed(*second));
   int64_t const start = System::GetMonotonicTime();
   for (int i = 0; i < 50; i++) EXPECT_FALSE(IsServed(*Dial(port)));

   first->Close();
   EXPECT_TRUE(Eventually([&] { return IsServed(*(first = Dial(port))); }));
   Qudb_RemoveConnection(publisher.db, nullptr);
   for (auto* each : {&first, &second})
      EXPECT_TRUE(Eventually([&] { return IsServed(*(*each = Dial(port))); }));

   // Counted while both connections stand, with both their ends in this process. The hundred peers
   // that follow stop after VER, three of the seven characters announced. If they left descriptors
   // behind, the count could not fall by five or more.
   int const descriptors = System::CountDescriptors();
   first = second = nullptr;
   for (int round = 0; round < 100; ++round) Dial(port)->Write("7 VER", 5);
   EXPECT_TRUE(Eventually([&] {
      return publisher.Connections().empty() && System::CountDescriptors() < descriptors - 4;
   }));

   publisher.service->Exit();
   EXPECT_TRUE(Eventually([&] { return System::Try([&] { Dial(port); }) != "ok"; }));
   pool.End();
   int const told =
      Service::CountIn(publisher.log.Lines(), "Max connections reached (2), closing connection");
   EXPECT_GE(told, 1);
   // Allows one line and one more per full second: after 2.5 seconds at most 3, however many were
   // refused.
   EXPECT_LE(told, 1 + (System::GetMonotonicTime() - start) / 1'000'000);
}

TEST(QudbSvc, HoweverManyPeersFailTheLogStaysShort) {
   System::ScopedPool pool;
   Agent agent;
   int const port = agent.Listen();
   int64_t const start = System::GetMonotonicTime();
   for (int i = 0; i < 100; ++i) {
      for (std::string const& message : {"no message\0"s, Framed("SUBSCRIBE|;|/none/|;|;|.")}) {
         Ref<System::Stream> const peer = Dial(port);
         peer->Write(message.data(), int(message.size()));
         // Reading to the end waits until the service has dropped this peer.
         for (char answer[100]; peer->Read(answer, sizeof answer) > 0;) continue;
      }
   }
   // The log is taken before the clock, so the seconds cover every line counted. A hundred rounds
   // may leave 10 to 20 lines of a kind and one more per second, so at most 23 after three
   // seconds.
   std::string const log = agent.log.Lines();
   int64_t const seconds = (System::GetMonotonicTime() - start) / 1'000'000;
   for (char const* line : {"Couldn't parse", "RecvSubscribe failed", "RecvSection failed"}) {
      int const told = Service::CountIn(log, line);
      EXPECT_GE(told, 10) << line;
      EXPECT_LE(told, 20 + seconds) << line;
   }
}

TEST(QudbSvc, APeerThatIsSilentOrRefusesHoldsUpNobodyElse) {
   System::ScopedPool pool;
   Agent agent;
   System::Conversation slow;
   auto refused = std::async(std::launch::async, [&] {
      pool->EnlistThisThread();
      Finally delist([&] { pool->DelistThisThread(); });
      return CodeOf([&] { agent.service->Connect(slow.stream.Get(), 0); });
   });
   char greeting[100];
   // The greeting shows that Connect is under way and waiting, which is what makes the next check
   // meaningful.
   EXPECT_GT(read(slow.peer.Get(), greeting, sizeof greeting), 0);
   EXPECT_TRUE(IsServed(*Dial(agent.Listen())));

   // STATUS in six characters, then -28 in three. Connect reports it as a bad version and must
   // leave no connection behind.
   auto const refusal = "6 STATUS3 -281 \n1 \n\0"sv;
   System::WriteAll(slow.peer.Get(), refusal.data(), refusal.size());
   EXPECT_EQ(refused.get(), QUDB_E_PIPE_BAD_VERSION);
   EXPECT_EQ(slow.ReadPeer(), "");
   EXPECT_TRUE(Eventually([&] { return agent.Connections().empty(); }));
}

TEST(QudbSvc, AMountDoesNotOutwaitThePool) {
   System::ScopedPool pool;
   Agent publisher, subscriber;
   std::string const connection = subscriber.Connect(publisher.Listen());
   // With the pool gone no worker can take up the mount, so it has to fail soon instead of waiting
   // for one.
   pool->RequestShutdown();
   pool->WaitShutdown(-1);
   auto const start = std::chrono::steady_clock::now();
   EXPECT_LT(CodeOf([&] { subscriber.service->Mount(connection, "/a/", "/one/"); }), 0);
   EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
}

TEST(QudbCallbackCtx, RefusalsChangeNothing) {
   System::ScopedPool pool;
   Agent agent;
   Ref<CallbackCtx> callbacks;
   agent.service->CreateCallbackCtx(callbacks);
   std::atomic<int> calls = 0;
   auto const unwanted = [](QudbUpdateInfo*) { ADD_FAILURE(); };
   callbacks->RegisterCallback("/a/x/", 0, [&](QudbUpdateInfo*) { ++calls; });
   EXPECT_THROW(callbacks->RegisterCallback("/a/x/", 0, unwanted), AlreadyExistsException);
   // The second try must meet the same refusal as the first, not an entry that the first left
   // behind.
   for (int round = 0; round < 2; ++round)
      EXPECT_THROW(callbacks->RegisterCallback("/nowhere/", 0, unwanted), QudbError);
   callbacks->UnregisterCallback("/a/y/");
   agent.Set({{"/a/x/", "1"}});
   EXPECT_TRUE(Eventually([&] { return calls == 1; }));

   // The number between ## and _ tells the connection, here 3. With 0 or no number there is none,
   // and a path without such an element is an error.
   EXPECT_EQ(callbacks->GetConnectionPath("/car/##3_a/x/"), "/db/connection/#3/");
   for (char const* own : {"/car/##0_a/", "/car/##a/"})
      EXPECT_EQ(callbacks->GetConnectionPath(own), "");
   EXPECT_THROW(callbacks->GetConnectionPath("/a/"), QudbError);
}

TEST(QudbCallbackCtx, FunctorsMayDoAnythingWhileOthersCommit) {
   // Declared before the pool, so that they outlive the functors still running until it ends.
   std::atomic<int> last[4] = {}, briefs = 0;
   System::ScopedPool pool;
   Agent agent;
   Ref<CallbackCtx> callbacks;
   agent.service->CreateCallbackCtx(callbacks);
   constexpr int kLast = 300;
   auto const pathOf = [](int car) { return "/car/#" + std::to_string(car + 1) + "/x/"; };

   std::vector<std::jthread> threads;
   for (int car = 0; car < 4; ++car) {
      // Does inside a callback what could upset the context calling it: replaces a registration,
      // creates another context and throws an int. Since last is set just before the throw,
      // reaching 300 shows that the steps before it went through.
      auto const unruly = [&, own = callbacks.Get(), car](QudbUpdateInfo* update) {
         own->UnregisterCallback("/car/");
         own->RegisterCallback("/car/", QUDB_CB_SUBTREE, [own](QudbUpdateInfo*) {
            own->UnregisterCallback("/car/");
            throw QudbError(QUDB_E_FAIL);
         });
         // This one's functor has the only reference to it.
         auto brief = std::make_shared<Ref<CallbackCtx>>();
         agent.service->CreateCallbackCtx(*brief);
         ++briefs;
         // The temporary reference keeps the context alive during the call: another thread's
         // commit may run the functor, which clears *brief, before RegisterCallback has returned.
         Ref<CallbackCtx>(*brief)->RegisterCallback("/car/", QUDB_CB_SUBTREE,
                                                    [&briefs, brief](QudbUpdateInfo*) {
                                                       // Breaks the cycle of context and functor from
                                                       // within the context's own callback. A later call
                                                       // finds null and doesn't count again.
                                                       if (std::exchange(*brief, nullptr)) --briefs;
                                                    });
         last[car] = std::stoi(update->value);
         throw car;
      };
      callbacks->RegisterCallback(pathOf(car), QUDB_CB_WANT_UPDATES, unruly);
      threads.emplace_back([&, car] {
         QudbContext const context(agent.db);
         for (int value = 1; value <= kLast; ++value, std::this_thread::yield())
            EXPECT_EQ(Qudb_SetInt(context.Get(), pathOf(car).c_str(), value), 0);
      });
   }
   threads.clear();
   for (auto& each : last) EXPECT_TRUE(Eventually([&] { return each == kLast; }));
   // One more commit, for the brief contexts registered after the writers' last one.
   agent.Set({{"/car/count/", "1"}});
   EXPECT_TRUE(Eventually([&] { return briefs == 0; }));
   pool.End();
   EXPECT_THAT(agent.log.Lines(), HasSubstr("CallbackCtxImpl: Unexpected C++ exception"));
}

}
}
