/*
 * Runs the authd client and server over real sockets. The client tests connect to a TestDaemon
 * that plays a script of expected and sent lines; the server tests play the daemon themselves,
 * passing one end of a socket pair to the server's socket and using the other as the client. The
 * last part forks processes that compete for one configuration. The server tests share the names
 * echo and kConfig, so the fixture closes its server and calls ExitServer before the next test
 * begins.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <tavrik/authd/client.h>
#include <tavrik/authd/server.h>
#include <tavrik/http/httpSvc.h>
#include <tavrik/http/proxySvc.h>
#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/connectUtil.h>
#include <tavrik/lib/id.h>
#include <tavrik/qudb/qudbSvc.h>
#include <tavrik/soap/soapSvc.h>

#include "lib/connect/records.h"
#include "lib/connect/sockets.h"
#include "lib/connect/testDaemon.h"
#include "lib/connect/testHost.h"
#include "lib/misc/userDatabase.h"
#include "main/lib/testShortage.h"
#include "ssl/testTlsHost.h"

namespace Tavrik::Authd {
namespace {

using namespace Connect::Scripts;
using namespace std::chrono_literals;
using namespace std::string_literals;
using Connect::Step;
using Connect::TestDaemon;
using Lib::TestCertificate;
using System::Descriptor;
using System::EndpointResult;
using System::Stream;
using System::Try;
using testing::HasSubstr;

constexpr char kConfig[] = "zarvel-serverd";

std::string ReadSome(Ref<Stream> const& stream) {
   char buffer[100];
   return {buffer, size_t(stream->Read(buffer, sizeof buffer))};
}

// True when the peer ends the connection within 60 seconds, whether by an orderly end or an error.
// A byte that arrives makes it false, and so does silence until the deadline.
bool IsClosedByPeer(Descriptor const& socket) {
   char byte;
   return Connect::Await(socket.Get(), POLLIN, System::DeadlineAfter(60'000'000)) &&
          read(socket.Get(), &byte, 1) <= 0;
}

class AuthdClient : public testing::Test, public Connect::TestHost {
protected:
   AuthdClient() { CreateClient(nullptr, client); }
   void ConnectTo(TestDaemon const& daemon) {
      client->ConnectRemotely(Client::SERVER_TYPE_SERVER_QUDB, "127.0.0.1", daemon.Port(), "bob",
                              "abcd", stream);
   }

   Step const logIn = All({LogIn("bob", "abcd"), Expect("GLOBAL server-qudb")});
   Ref<Client> client;
   Ref<Stream> stream;
};
using NativeAuthdClient = AuthdClient;

TEST_F(AuthdClient, GivesTheServicesStreamOrTheDaemonsError) {
   // HELLO comes in the same piece as the daemon's reply, so the client must leave what follows
   // the reply's line for the service's stream.
   ConnectTo(TestDaemon({Banner(), logIn, Send("200 Connect ok\r\nHELLO")}));
   try {
      ConnectTo(TestDaemon({Banner(), logIn, Say("550 No")}));
      FAIL();
   } catch (AuthdException const& error) {
      EXPECT_EQ(error.GetErrorCode(), CnxErrorRefused);
      EXPECT_STREQ(error.what(), "550 No");
   }
   // The failed second attempt has left stream alone, since ClientImpl assigns it only after
   // success.
   EXPECT_EQ(ReadSome(stream), "HELLO");
}

TEST_F(AuthdClient, SendsNothingToADaemonWithoutTheSslThatItNeeds) {
   client->SetUseSSL(true);
   EXPECT_EQ(Try([&] {
                // ExpectEnd right after the banner means that the client has to hang up without
                // having sent the user or password.
                ConnectTo(TestDaemon({Banner(), ExpectEnd()}));
             }),
             "SSL Exception: SSL not enabled at requested host");
}

TEST_F(AuthdClient, LogsInOnlyAtTheDaemonThatItExpects) {
   Ssl::TlsHost const tls;
   // Both certificates are for the same host, so only the thumbprint tells them apart.
   auto const genuine = TestCertificate::Localhost(), other = TestCertificate::Localhost();
   CreateClient(Ssl::TestContext(Ssl::TestKeyStore(nullptr)).Get(), client);
   client->SetPeerSSLThumbprint(genuine.Thumbprint());
   try {
      ConnectTo(TestDaemon({Banner(" SSL"), StartTls(other), ExpectEnd()}));
      FAIL();
   } catch (Ssl::SSLVerifyException const& error) {
      EXPECT_EQ(error.GetThumbprint(), other.Thumbprint());
      EXPECT_TRUE(error.IsSelfSigned());
   }

   Step const daemon =
      All({Banner(" SSL"), StartTls(genuine), logIn, Say("200 Connect ok"), EndTls()});
   // The login's TLS session ends and the service's stream starts another one, which has to show
   // the expected certificate too.
   EXPECT_THROW(ConnectTo(TestDaemon({daemon, StartTls(other), ExpectEnd()})), Ssl::SSLException);
   TestDaemon const good({daemon, StartTls(genuine), Expect("ping"), Send("pong")});
   ConnectTo(good);
   stream->Write("ping\r\n", 6);
   EXPECT_EQ(ReadSome(stream), "pong");
}

TEST_F(NativeAuthdClient, LocalStreamIsPlainWhateverTheDaemonSpeaks) {
   TestDaemon const daemon({Banner(" SSL"), StartTls(TestCertificate::Localhost()),
                            Expect("PROXY yuz"), Say("200 ok"), EndTls(), Send("HELLO")});
   daemon.PlayLocalDaemon();
   client->SetUseSSL(true);
   // ConnectLocally neither passes _useSSL on nor wraps the stream, so HELLO is read in plain
   // after the daemon's session has ended.
   client->ConnectLocally(Client::SERVER_TYPE_DEFAULT, stream);
   EXPECT_EQ(ReadSome(stream), "HELLO");
}

class AuthdServer : public testing::Test, public Connect::TestHost, public Ssl::TlsHost {
protected:
   AuthdServer() {
      InitServer(kConfig, "echo");
      Bind(nullptr);
   }
   ~AuthdServer() override {
      if (server) server->Close();
      ExitServer();
   }

   void Bind(Ref<Ssl::SSLContext> const& context) {
      if (server) server->Close();
      CreateServer(context.Get(), server);
      server->BindAndListen("echo");
   }
   // Connects like a daemon but sends nothing, which leaves the server waiting for a hand-over.
   static Descriptor BeginHandOver() {
      return Descriptor(CnxUnix_FindSocket(kConfig, "echo-fd", 60));
   }
   // Returns the client's end.
   static Descriptor HandOver(bool ssl = false) {
      Descriptor ours, theirs;
      Connect::MakeSocketPair(ours, theirs);
      EXPECT_EQ(CnxUnix_PassFD(BeginHandOver().Get(), theirs.Get(), "10.0.0.7", ssl, !ssl, "s1"),
                0);
      return ours;
   }
   static std::string Describe(Ref<Stream> const& stream) {
      Ref<System::BindingInfo> local, peer;
      stream->GetBindingInfo(typeid(AuthdBindingInfo), local, peer);
      auto const info = NarrowToType<AuthdBindingInfo>(local.Get());
      EXPECT_EQ(info->GetAuthUserName(), Lib::UserName(getuid()));
      return info->GetIpAddress() + (info->UseSSL() ? " ssl" : "") +
             (info->UsedProxyCommand() ? " proxy" : "");
   }
   static void Greet(System::ServerSocket* socket, Exception*, Stream* stream) {
      // Asks for the next connection before it writes, so one client's stream cannot keep the
      // others waiting. A failed accept has no stream and is passed over.
      socket->AsyncAccept(Greet);
      if (stream) stream->Write("!", 1);
   }
   static bool IsGreeted() {
      SSLSocketRecord* record;
      if (CnxUtil_ConnectDirect("echo", &record) != CnxErrorNone) return false;
      Connect::OwnedRecord const owner(record);
      // The duplicate gives Descriptor a number of its own to close, apart from the record's.
      // Greet's one byte makes IsClosedByPeer false, so this returns true.
      return !IsClosedByPeer(Descriptor(dup(SSL_GetFd(record))));
   }
   std::future<std::string> AcceptOnAThread(Ref<Stream>& stream) {
      return std::async(std::launch::async, [&] { return Try([&] { server->Accept(stream); }); });
   }

   Ref<Server> server;
};
using SoakAuthdServer = AuthdServer;

TEST_F(AuthdServer, BothKindsOfAcceptGiveStreamsThatKnowTheirClient) {
   Bind(Ssl::TestServerContext());
   for (bool const isAsync : {true, false}) {
      for (bool const ssl : {false, true}) {
         EndpointResult result;
         std::future<std::string> blocked;
         if (isAsync) server->AsyncAccept(result.Accept());
         if (!isAsync) blocked = AcceptOnAThread(result.stream);
         Descriptor const client = HandOver(ssl);
         Ssl::BarePeer peer(client.Get());
         // The accept of a TLS connection ends only after the handshake, so the client has to do
         // its part before the result is awaited.
         ASSERT_TRUE(ssl ? peer.Connect() && peer.Write("hi") : write(client.Get(), "hi", 2) == 2);
         ASSERT_EQ(isAsync ? result.Get() : blocked.get(), "ok");
         EXPECT_EQ(Describe(result.stream), ssl ? "10.0.0.7 ssl" : "10.0.0.7 proxy");
         EXPECT_EQ(ReadSome(result.stream), "hi");
      }
   }
}

// Their connections are Unix sockets.
TEST_F(AuthdServer, CarriesEveryServiceToLocalClients) {
   using Stop = std::function<void()>;
   struct Case {
      char const* name;
      std::string question;
      std::function<Stop()> start;
   };
   std::string const get = "GET / HTTP/1.1\r\n\r\n";
   auto const startHttp = [&]() -> Stop {
      Ref<Http::HttpSvc> service;
      CreateHttpSvc(server.Get(), nullptr, service);
      service->SetRequestHandler(nullptr);
      service->Start();
      return [=] { service->Stop(); };
   };
   auto const startSoap = [&]() -> Stop {
      Ref<Http::HttpSvc> http;
      CreateHttpSvc(server.Get(), nullptr, http);
      Ref<Soap::SoapSvc> service;
      CreateSoapSvcOnHttp(nullptr, http.Get(), service);
      service->Start();
      return [=] { service->Stop(); };
   };
   auto const startProxy = [&]() -> Stop {
      Ref<Http::ProxySvc> service;
      Http::CreateReverseHttpProxy(nullptr, server.Get(), nullptr, 443, service);
      service->Start();
      return [=] { service->Stop(); };
   };
   auto const startDatabase = [&]() -> Stop {
      Ref<Qudb::QudbSvc> service;
      Qudb::CreateQudbSvc(Service::GetDefaultLogger(), nullptr, service);
      service->Init();
      service->Listen(server.Get());
      return [=] { service->Exit(); };
   };
   // The s suffix keeps the NUL at the end of the database question, which a plain C string would
   // lose.
   for (auto const& [name, question, start] :
        std::vector<Case>{{"HTTP", get, startHttp},
                          {"SOAP", get, startSoap},
                          {"proxy", get, startProxy},
                          {"database", "7 VERSION1 \n1 11 21 \n1 \n\0"s, startDatabase}}) {
      for (bool const ssl : {false, true}) {
         Bind(ssl ? Ssl::TestServerContext() : nullptr);
         Stop const stop = start();
         Descriptor const client = HandOver(ssl);
         Ssl::BarePeer peer(client.Get());
         char answer;
         bool const isAnswered =
            ssl ? peer.Connect() && peer.Write(question) && !peer.Read(1).empty()
                : write(client.Get(), question.data(), question.size()) > 0 &&
                     read(client.Get(), &answer, 1) == 1;
         EXPECT_TRUE(isAnswered) << name << (ssl ? " with TLS" : "");
         stop();
      }
   }
}

TEST_F(AuthdServer, ConnectionThatNeedsTlsIsNeverServedWithout) {
   EndpointResult result;
   server->AsyncAccept(result.Accept());
   // No context was bound, so WrapInTls throws before a byte is served, and the descriptor is
   // closed with the dropped stream.
   EXPECT_TRUE(IsClosedByPeer(HandOver(true)));
   EXPECT_EQ(result.Get(), "SSL Exception: No SSL context");
}

TEST_F(AuthdServer, SilentPeersHoldUpNeitherOthersNorClose) {
   Bind(Ssl::TestServerContext());
   server->AsyncAccept(Greet);
   std::vector<Descriptor> silent;
   // These clients are handed over but never begin their handshake, and the sender added after
   // them never passes anything.
   for (int i = 0; i < 50; ++i) silent.push_back(HandOver(true));
   silent.push_back(BeginHandOver());
   EXPECT_TRUE(IsGreeted());
   auto const fired = std::make_shared<System::Gate>();
   Ref<System::ScheduledItem> timer;
   // The timer fires only if the pool has a thread left, so the 51 silent peers must not be
   // occupying them all.
   pool->ScheduleTimer([fired] { fired->Open(); }, 1000, timer);
   fired->Pass();
   server->Close();
   for (Descriptor const& socket : silent) EXPECT_TRUE(IsClosedByPeer(socket));
}

TEST_F(AuthdServer, TakesNoMoreThan256AtATime) {
   server->AsyncAccept(Greet);
   std::vector<Descriptor> silent;
   // These fill kMaxUnderWay, so the next hand-over stays in the socket's queue. Closing one of
   // them fails its receiver, which makes room: 255 are under way and the next can be taken.
   for (int i = 0; i < 256; ++i) silent.push_back(BeginHandOver());
   auto next = std::async(std::launch::async, IsGreeted);
   EXPECT_EQ(next.wait_for(50ms), std::future_status::timeout);
   silent.pop_back();
   EXPECT_TRUE(next.get());
}

TEST_F(AuthdServer, WhatEndsBetweenTwoAcceptsWaitsForTheNext) {
   EndpointResult first, second;
   server->AsyncAccept(first.Accept());
   // One accept is waiting for three hand-overs. The first to end goes to it, the other two are
   // left to the listener, and the blocking and the asynchronous accept that follow take one each.
   Descriptor senders[] = {BeginHandOver(), BeginHandOver(), BeginHandOver()};
   System::SocketPair handed;
   for (Descriptor& sender : senders) {
      CnxUnix_PassFD(sender.Get(), handed.ends[0], nullptr, false, false, nullptr);
      sender.Reset();
   }
   EXPECT_EQ(first.Get(), "ok");
   Ref<Stream> third;
   server->Accept(third);
   server->AsyncAccept(second.Accept());
   EXPECT_EQ(second.Get(), "ok");
}

TEST_F(AuthdServer, CloseEndsBlockedAcceptsWhereverTheyAre) {
   Bind(Ssl::TestServerContext());
   Ref<Stream> none;
   std::future<std::string> accepts[] = {AcceptOnAThread(none), AcceptOnAThread(none)};
   // Whichever accepts take these block in the handshake and in the receive, and the remaining one
   // waits for the socket.
   Descriptor const silentClient = HandOver(true), silentSender = BeginHandOver();
   auto idle = AcceptOnAThread(none);
   EXPECT_EQ(idle.wait_for(20ms), std::future_status::timeout);
   server->Close();
   for (auto& accept : accepts) EXPECT_EQ(accept.get(), "Operation was canceled");
   // If its thread has not come to call Accept before Close, it finds no socket and gets the
   // second text.
   EXPECT_THAT(idle.get(), testing::AnyOf("Operation was canceled", "Not initialized"));
}

TEST_F(AuthdServer, CloseDropsTheFunctorAndAllowsANewBind) {
   auto const token = std::make_shared<int>();
   // Besides this test only the functor holds token, so a use count of 1 after Close proves that
   // the functor is gone.
   server->AsyncAccept([token](System::ServerSocket*, Exception*, Stream*) { ADD_FAILURE(); });
   Descriptor const late = BeginHandOver();
   EXPECT_THROW(server->BindAndListen("other"), AlreadyInitializedException);
   EXPECT_THROW(server->AsyncAccept(Greet), InProgressException);
   server->Close();
   EXPECT_EQ(token.use_count(), 1);
   // Listener::Close leaves _asyncAccept set, and CheckStart looks at that first. After a
   // delivered accept, as at the end of this test, the flag is clear and the missing socket is
   // what counts.
   EXPECT_THROW(server->AsyncAccept(Greet), InProgressException);

   server->BindAndListen("echo");
   EndpointResult result;
   server->AsyncAccept(result.Accept());
   HandOver();
   EXPECT_EQ(result.Get(), "ok");
   server->Close();
   EXPECT_THROW(server->AsyncAccept(Greet), NotInitializedException);
}

TEST_F(AuthdServer, CloseRemovesItsSocketFileWhoeverTheThreadActsAs) {
   if (geteuid() != 0) GTEST_SKIP() << "only root can act as somebody else";
   std::thread([&] {
      Id_SetRESUid(-1, 1, -1);
      server->Close();
   }).join();
   EXPECT_EQ(Try([&] { server->BindAndListen("echo"); }), "ok");
}

TEST_F(AuthdServer, ServesMoreSendersThanItsQueueHolds) {
   server->AsyncAccept(Greet);
   std::atomic<int> greeted = 0;
   std::vector<std::jthread> senders;
   for (int i = 0; i < 16; ++i) {
      senders.emplace_back([&] {
         for (int j = 0; j < 100; ++j) greeted += IsGreeted();
      });
   }
   senders.clear();
   EXPECT_EQ(greeted, 1600);
}

TEST_F(AuthdServer, AcceptWithoutDescriptorsFailsOnlyAfterAPause) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   Descriptor const sender(CnxUnix_ConnectToSocket(kConfig, "echo-fd"));
   rlimit before;
   getrlimit(RLIMIT_NOFILE, &before);
   // The duplicate takes the lowest free number and closes again at once. If that is 9, the limit
   // of 9 allows 0 to 8, which are all in use, and the accept has none to take.
   rlimit const few = {rlim_t(Descriptor(dup(sender.Get())).Get()), before.rlim_max};
   setrlimit(RLIMIT_NOFILE, &few);
   int64_t const start = System::GetMonotonicTime();
   EndpointResult result;
   server->AsyncAccept(result.Accept());
   EXPECT_EQ(result.Get(), "");
   // TakeSenders sets a timer of kShortPause before the failure is reported, which keeps a server
   // that accepts again at once from spinning.
   EXPECT_GE(System::GetMonotonicTime() - start, 100'000);
   setrlimit(RLIMIT_NOFILE, &before);
   server->AsyncAccept(Greet);
   EXPECT_TRUE(IsGreeted());
}

// The accept fails for lack of descriptors, and then there is no memory to tell that.
TEST_F(AuthdServer, GoesOnAcceptingAfterAShortageOfAll) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   isSpared = true;
   Descriptor sender(CnxUnix_ConnectToSocket(kConfig, "echo-fd"));
   rlimit before;
   getrlimit(RLIMIT_NOFILE, &before);
   rlimit const few = {rlim_t(Descriptor(dup(sender.Get())).Get()), before.rlim_max};
   setrlimit(RLIMIT_NOFILE, &few);
   server->AsyncAccept(Greet);
   // The accept fails soon after the start and its pause lasts at least 100'000. It therefore ends
   // between 50'000 and 200'000, while failing is set, and DeliverFailure must try again instead
   // of giving up.
   System::GetThisThread()->Sleep(50'000);
   failing = 100;
   System::GetThisThread()->Sleep(150'000);
   failing = 0;
   setrlimit(RLIMIT_NOFILE, &before);
   sender.Reset();
   EXPECT_TRUE(IsGreeted());
}

TEST_F(SoakAuthdServer, SenderHasTwentySeconds) {
   EndpointResult result;
   server->AsyncAccept(result.Accept());
   int64_t const start = System::GetMonotonicTime();
   Descriptor const sender = BeginHandOver();
   System::SocketPair handed;
   CnxUnix_PassFD(sender.Get(), handed.ends[0], nullptr, false, false, nullptr);
   EXPECT_EQ(result.Get(), "");
   // The sender stays open, so only the deadline ends the hand-over, between 20 and 21 seconds
   // after the start.
   EXPECT_NEAR(System::GetMonotonicTime() - start, 20.5e6, 0.5e6);
}

// A process that calls InitServer when it is told to, and keeps what it gets until it is let go.
class Instance {
public:
   explicit Instance(Connect::TestHost const& host) {
      Descriptor theirs;
      Connect::MakeSocketPair(_line.socket, theirs);
      // The child never leaves the constructor: it waits for Start's byte, tries to serve,
      // reports, waits for the destructor's byte and ends by _exit, which skips the destructors
      // and the test run copied from the parent.
      _process = fork();
      if (_process != 0) return;
      Connect::DaemonEnd const line{std::move(theirs)};
      line.Read(1);
      try {
         InitServer(kConfig, "echo");
         line.Write("serves");
      } catch (AuthdException const& error) {
         line.Write(std::to_string(error.GetErrorCode()) + ' ' + host.Logged());
      }
      line.Read(1);
      _exit(0);
   }
   // Needs a Start before it, since the child reads two bytes and waitpid waits until it has had
   // the second.
   ~Instance() {
      _line.Write("!");
      waitpid(_process, nullptr, 0);
   }

   void Start() const { _line.Write("!"); }
   std::string Outcome() const { return _line.Read(10000); }

private:
   Connect::DaemonEnd _line;
   pid_t _process;
};

TEST(NativeAuthdSvc, SecondInstanceIsRefusedAndTheFirstGoesOn) {
   Connect::TestHost const host;
   // Forked before InitServer, or the child would inherit the installed service and be refused by
   // its own sAuthdSvc and not by the library.
   Instance const second(host);
   InitServer(kConfig, "echo");
   Ref<Server> server;
   CreateServer(nullptr, server);
   server->BindAndListen("echo");
   second.Start();
   EXPECT_THAT(second.Outcome(),
               testing::AllOf(testing::StartsWith("-1 "),
                              HasSubstr("Another process is already running for this config "
                                        "file : pid=" +
                                        std::to_string(getpid()))));
   EXPECT_THROW(InitServer(kConfig, "echo"), AlreadyInitializedException);

   Ref<Stream> stream;
   // The refused process's connection to the socket reaches the listener as a failed hand-over,
   // which has to be taken before the real client's.
   EXPECT_THROW(server->Accept(stream), AuthdException);  // the probe
   std::jthread const client([] {
      SSLSocketRecord* record;
      if (CnxUtil_ConnectDirect("echo", &record) == CnxErrorNone) SSL_Shutdown(record);
   });
   server->Accept(stream);
   ExitServer();
   ExitServer();
}

// From the second round on they meet the link of a process that has ended.
TEST(NativeAuthdSvc, OfTwoThatStartAtOnceOneServes) {
   Connect::TestHost const host;
   for (int round = 0; round < 20; ++round) {
      Instance const one(host), other(host);
      // Both are told to start before either answer is read, so that they really compete.
      one.Start();
      other.Start();
      std::string const outcomes[] = {one.Outcome(), other.Outcome()};
      ASSERT_EQ(std::count(outcomes, outcomes + 2, "serves"), 1) << outcomes[0] << outcomes[1];
   }
}

}
}
