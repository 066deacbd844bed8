/*
 * Runs an HTTP service against clients in the same process, and judges it by the bytes that those
 * clients read and by the log that End() returns. Gates and counters hold requests inside their
 * handlers, so that a stop falls at a known point of an exchange. Shortages and failures are
 * forced from outside: by a lowered descriptor limit, by handlers that throw, and by a socket
 * whose accept throws. The last test works without any connection and plays the ended accept
 * itself.
 */
#include "http/httpSvc/httpSvcImpl.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <chrono>
#include <thread>

#include <tavrik/service/app.h>
#include <tavrik/system/threadPool.h>

#include "http/httpSvc/testHttps.h"
#include "posix/socket/testStream.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

using System::Try;
using testing::EndsWith;
using testing::HasSubstr;

void Greet(Request*, Response* response) {
   response->Write("hello", 5);
   response->Complete();
}

TEST(HttpSvc, StartsOnceWithASocketAndAHandler) {
   TestServer server;
   EXPECT_EQ(Try([&] { server.service->Start(); }), "No RequestHandler has been set");
   // A null handler is enough for Start(). Paths without a handler of their own then get the 404
   // that is checked below.
   server.service->SetRequestHandler(nullptr);
   server.service->AddRequestHandler("/greet", MakeRef<TestHandler>(Greet).Get());
   server.service->Start();
   // A second start is no error: it changes nothing and leaves the line in the log that the end of
   // this test looks for.
   server.service->Start();
   EXPECT_EQ(Try([&] { server.service->AddRequestHandler("/", nullptr); }), "Already initialized");
   EXPECT_THAT(server.Ask("GET /greet HTTP/1.0\r\n\r\n"), HasSubstr("hello"));
   EXPECT_THAT(server.Ask("GET /other HTTP/1.0\r\n\r\n"), HasSubstr(" 404 "));
   server.service->Stop();
   // The complaint is now about the socket and no longer about the handler: after Stop() a service
   // has no socket to start with.
   EXPECT_EQ(Try([&] { server.service->Start(); }), "ServerSocket not set");
   EXPECT_THAT(server.End(), HasSubstr("Request to start ignored, already started"));
}

TEST(HttpSvc, AnswersWhatItsHandlersHaveBegunWhenTheApplicationEnds) {
   constexpr int kCount = 20;
   Service::InitApp();
   Service::App* const app = Service::GetApp();
   TestService server;
   std::atomic<int> begun = 0;
   System::Gate allBegun;
   server.Start([&](Request* request, Response* response) {
      // Each increment yields another number, so exactly one handler, the twentieth, opens the
      // gate.
      if (++begun == kCount) allBegun.Open();
      while (!app->GetThreadPool()->IsShuttingDown()) System::GetThisThread()->Sleep(1000);
      Greet(request, response);
   });
   std::vector<TestClient> idle, waiting;
   // These connections never send a request. They stay open past the end of the application, which
   // must not wait for them.
   for (int i = 0; i < 50; ++i) idle.push_back(server.Connect());
   for (int i = 0; i < kCount; ++i) {
      waiting.push_back(server.Connect());
      waiting.back().Send("GET / HTTP/1.1\r\n\r\n");
   }
   // Without this, the stop could overtake requests that no handler has seen yet, and those are
   // not promised an answer.
   allBegun.Pass();
   app->Stop();
   EXPECT_TRUE(Service::EndsWithAllWork(app));
   for (TestClient& client : waiting) EXPECT_THAT(client.ReadToEnd(), EndsWith("\r\n\r\nhello"));
}

// The clients have sent their next requests by then, and read when the application has gone.
class HttpSvcEnd : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(WithStop, HttpSvcEnd, testing::Bool());

TEST_P(HttpSvcEnd, LosesNothingOfAnAnswerThatIsStillOnItsWay) {
   std::string const body(2'000'000, 'x'), get = "GET / HTTP/1.1\r\n\r\n";
   Service::InitApp();
   TestService server;
   System::Gate begun, stopped;
   server.Start([&](Request*, Response* response) {
      begun.Open();
      stopped.Pass();
      response->SetContentLength(body.size());
      response->Write(body.data(), int(body.size()));
   });
   TestClient client = server.Connect();
   client.Send(get);
   begun.Pass();
   // The handler still holds the first request, so this one lies unread at the server. Closing a
   // TCP socket with unread input makes the system send a reset, which can cost the client the
   // part of the answer that it has not read.
   client.Send(get);
   if (GetParam()) server.service->Stop();
   Service::GetApp()->Stop();
   stopped.Open();
   EXPECT_TRUE(Service::EndsWithAllWork(Service::GetApp()));
   EXPECT_TRUE(client.ReadToEnd().ends_with("\r\n\r\n" + body));
}

// Until there are descriptors again the client waits, and the log stays readable.
TEST(HttpSvc, OutlivesAShortageOfDescriptors) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   TestServer server;
   server.Start(Greet);
   // The client gets its socket here, while there are still descriptors.
   TestClient client;
   rlimit usual;
   getrlimit(RLIMIT_NOFILE, &usual);
   // New descriptors must have numbers below the soft limit, and 0 to 2 are normally taken; those
   // already open go on working. The hard limit stays, so that the soft one can be raised again.
   rlimit const none = {.rlim_cur = 3, .rlim_max = usual.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   auto const start = std::chrono::steady_clock::now();
   client.Connect(server.port);
   std::this_thread::sleep_for(std::chrono::milliseconds(350));
   setrlimit(RLIMIT_NOFILE, &usual);
   // Rounded up, as one line is allowed for each second that has begun: after 360 ms this is 1,
   // and the log must have exactly one line.
   auto const seconds =
      std::chrono::ceil<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
   EXPECT_THAT(client.Ask("GET / HTTP/1.1\r\n\r\n"), HasSubstr("hello"));

   int const lines = Service::CountIn(server.End(), "accept failure");
   EXPECT_GE(lines, 1);
   EXPECT_LE(lines, seconds.count());
}

class HttpSvcOver : public OverTcpAndTls {};
INSTANTIATE_TEST_SUITE_P(, HttpSvcOver, testing::Bool(), OverTcpAndTls::Name);

// One client could else roll over all log files in a minute. What a handler seldom throws is told
// all the same.
TEST_P(HttpSvcOver, HoweverManyClientsFailTheLogStaysShort) {
   TestServer server(Transport());
   server.Start([](Request* request, Response*) {
      if (request->GetPath() == "/disk") throw SystemException(ENOSPC);
      if (request->GetPath() == "/rare") throw Exception("the handler's own fault");
      throw InvalidStateException();
   });
   auto const start = std::chrono::steady_clock::now();
   auto const fail = [&] {
      TestClient const client = server.Connect();
      EXPECT_EQ(write(client.GetSocket(), "GET / HTTP", 10), 10);  // over TLS, this is no record
      if (!GetParam()) client.SetRude();
   };
   for (int i = 0; i < 200; ++i) fail();
   for (int i = 0; i < 50; ++i) server.Ask("GET / HTTP/1.0\r\n\r\n");
   for (char const* path : {"/disk", "/rare"})
      EXPECT_EQ(server.Ask("GET " + std::string(path) + " HTTP/1.0\r\n\r\n"), "");
   auto const seconds = std::chrono::steady_clock::now() - start;
   std::string const log = server.End();
   EXPECT_THAT(log, HasSubstr("the handler's own fault"));
   EXPECT_THAT(log, HasSubstr(System::GetErrorMessage(ENOSPC)));
   int const lines = Service::CountIn(log, "error '");
   EXPECT_GE(lines, 1);
   // The run has 252 failures. If it takes 2.7 seconds, the division gives 2, and 45 + 3 * 2 = 51
   // lines are allowed.
   EXPECT_LE(lines, 45 + 3 * (seconds / std::chrono::seconds(1)));
}

// Its second accept can't be started.
class BusySocket : public ObjectImpl, public virtual System::ServerSocket {
public:
   void Accept(Ref<System::Stream>&) override {}
   void AsyncAccept(AcceptFunctor const&) override {
      // The functor is dropped, so no accept ever ends by itself.
      if (++_starts == 2) throw FullException();
      if (_starts == 3) startedAgain.Open();
   }
   void Close() override {}

   System::Gate startedAgain;

private:
   std::atomic<int> _starts = 0;
};

TEST(HttpSvc, IsNotDeafWhenAnAcceptCannotBeStarted) {
   TestServer const server;
   Ref<BusySocket> const socket = MakeRef<BusySocket>();
   Ref<HttpSvcImpl> const service = MakeRef<HttpSvcImpl>(socket.Get(), nullptr);
   service->SetRequestHandler(nullptr);
   service->Start();
   // Stands for the end of the first accept. The service then tries the second one, which throws,
   // and has to come back for a third.
   service->AcceptHttpConn(socket.Get(), nullptr, nullptr);
   socket->startedAgain.Pass();
   service->Stop();
}

}
