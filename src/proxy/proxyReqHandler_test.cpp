#include <future>
#include <random>

#include "proxy/owedResponses.h"
#include "proxy/testProxy.h"

namespace Tavrik::Http {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using std::string;

string Post(string const& fields, string const& body = "") {
   return "POST /app HTTP/1.1\r\n" + fields + "\r\n" + body;
}

string Chunked(string const& body) {
   return Post("Transfer-Encoding: chunked\r\n", body);
}

string RandomBytes(size_t size) {
   std::minstd_rand random(size);
   string block(65521, 0), bytes;
   for (char& c : block) c = char(random() >> 8);
   while (bytes.size() < size) bytes += block;
   return bytes.substr(0, size);
}

// The proxy may close meanwhile.
void Send(TestClient& client, string const& text, bool byteByByte) {
   PeerConnection const end(client.GetSocket(), 0);
   byteByByte ? end.SendByteByByte(text) : void(end.Send(text));
}

string PipeName() {
   return testing::TempDir() + "proxy" + std::to_string(getpid());
}

class ProxyOver : public OverTcpAndTls {};
INSTANTIATE_TEST_SUITE_P(, ProxyOver, testing::Bool(), OverTcpAndTls::Name);

// Were an end missed, the request behind it would not be routed; were one found early, the rest
// would be refused.
TEST(Proxy, PassesRequestsUnchangedAndFindsTheirEnds) {
   ScriptedServer const backEnd(Mirror);
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   for (string const& request :
        {Get("/app/a b", "Odd-CASE:  x \r\n"), Get("/app/x/../y?/../../z"),
         Get("/app/a%2Fb c//d;e=1\\f"), Post("Content-Length:5\r\ncontent-length: 5\r\n", "hello"),
         Post("X-Content-Length: 60\r\nContent-Length: 0\r\n"),
         Get("/app", "Content-Length: 22\r\n") + "GET /none HTTP/1.1\r\n\r\n",
         Chunked("00000000000000005\r\nhello\r\nA ;a=b\r\n\r\n0\r\n\r\n...\r\n0\r\nSum: 1\r\n\r\n"),
         Post("Transfer-Encoding: gzip, CHUNKED\r\n", "0\r\n\r\n")})
      for (bool byteByByte : {false, true}) {
         SCOPED_TRACE(request);
         TestClient client = proxy.Connect();
         Send(client, "\r\n\r\n" + request + "\r\n" + Get("/none"), byteByByte);
         EXPECT_EQ(client.ReadResponse(), Sized(request));
         EXPECT_EQ(WithoutDate(client.ReadToEnd()), Page("404 Not Found"));
      }
}

TEST(Proxy, NothingIsSmuggledPastTheRouting) {
   PeerRecord record;
   ScriptedServer backEnd([&](PeerConnection& peer) { record.Add(peer.ReadToEnd()); });
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   proxy.Add("/other", backEnd.port);
   auto const ask = [&](string const& request, bool byteByByte) {
      TestClient client = proxy.Connect();
      Send(client, request + Get("/internal"), byteByByte);
      return client.ReadToEnd();
   };
   for (bool byteByByte : {false, true}) {
      for (string const& request :
           {Post("Content-Length: 18446744073709551621\r\n"),
            Post("Content-Length: -1\r\n"),
            Post("Content-Length: +5\r\n"),
            Post("Content-Length: \r\n"),
            Post("Content-Length: 0\r\nContent-Length: 26\r\n"),
            Post("Content-Length : 26\r\n"),
            Post("A: b\r\n Content-Length: 26\r\n"),
            Post("no colon\r\n"),
            Post("Transfer-Encoding: xchunked\r\n"),
            Post("Transfer-Encoding: chunked, gzip\r\n"),
            Post("Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n"),
            Post("Transfer-Encoding: chunked\r\nContent-Length: 26\r\n"),
            "POST /app HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n"s,
            Post("A: b\r\r\n"),
            "GET /app HTTP/1.1\n\n"s,
            Post("A: \0\r\n"s),
            Get("/app/../internal"),
            Get("/app/%2e%2E/internal"),
            Get("/app//../internal"),
            Get("/app/./..%2finternal"),
            Get("/app/x /../../internal"),
            Get("/app/.. /app"),
            Get("/app/x#/../../internal"),
            Get("/app/a%2fb/../../internal"),
            Get("/app/a%2fb c//../d"),
            Get("/app/..;/internal"),
            Get("/app/x\\..\\..\\internal"),
            Get("/app/%%2f..%2f..%2finternal"),
            Get("/app/.%?x./internal"),
            Get("/app/100%"),
            Get("/app/../internal//../app"),
            Get("/app/../other"),
            Get("/app/..?/app")})
         EXPECT_EQ(WithoutDate(ask(request, byteByByte)), Page("400 Bad Request")) << request;
   }
   EXPECT_EQ(backEnd.CountAccepted(), 0);

   for (bool byteByByte : {false, true})
      for (string const& body :
           {"1000000000000001a\r\n"s, "8000000000000000\r\n"s, "000000000000000000\r\n"s,
            "3\r\nhello\r\n"s, "3\r\nabc\n"s, "1a\n"s, "1a;x\n"s, "5\r\r\n"s, "5\t\r\n"s, "\r\n"s,
            "0\r\n\n"s, "0\r\nA: b\n\r\n"s, "1;" + string(byteByByte ? 0 : 10240, 'x') + '\n'})
         EXPECT_EQ(ask(Chunked(body), byteByByte), "") << body;
   ASSERT_TRUE(backEnd.AwaitEnded(26));
   for (string const& received : record.Get()) EXPECT_FALSE(Has(received, "GET"));

   string const log = proxy.End();
   for (char const* line : {"Invalid Header: Invalid content length: -1", "Header line too long",
                            "Empty chunk header", "character '\\x0a', expected chunk header",
                            "Maximum chunk header line length exceeded", "Chunk encoding corrupt"})
      EXPECT_TRUE(Has(log, line));
}

// One client could else roll over all log files in a minute. A few failures are told all the same,
// and those of another back end too.
TEST_P(ProxyOver, HoweverManyClientsFailTheLogStaysShort) {
   TestProxy proxy(GetParam());
   auto const start = std::chrono::steady_clock::now();
   for (int i = 0; i < 100; ++i) {
      TestClient const client = proxy.Connect();
      client.Send("G");
      client.SetRude();
   }
   proxy.Add("/down", 1);
   proxy.Add<LocalTunnelSpec>("host:443", 1);
   proxy.Add<NamedPipeServiceSpec>("/pipe", PipeName());
   proxy.Add<NamedPipeTunnelSpec>("/tunnel", PipeName());
   for (int i = 0; i < 100; ++i) {
      EXPECT_TRUE(Has(proxy.Ask(Get("/none")), "404") && Has(proxy.Ask(Get("/down")), "503"));
      EXPECT_TRUE(Has(proxy.Ask("CONNECT host:443 HTTP/1.1\r\n\r\n"), "503"));
   }
   for (string const& request : {Get("/pipe"), "CONNECT /tunnel HTTP/1.1\r\n\r\n"s})
      EXPECT_TRUE(Has(proxy.Ask(request), "503"));
   auto const seconds = (std::chrono::steady_clock::now() - start) / 1s;
   string const log = proxy.End();
   for (char const* line : {"Error reading from client", "does not match any server namespace",
                            "Connection to 127", "Error connecting tunnel on TCP"}) {
      int const told = Service::CountIn(log, line);
      EXPECT_GE(told, 10) << line;
      EXPECT_LE(told, 20 + seconds) << line;
   }
   for (char const* line : {"Connection to named pipe", "Error connecting tunnel on named pipe"})
      EXPECT_TRUE(Has(log, line));
}

TEST_P(ProxyOver, AnswersByItselfWhatItCannotPassOn) {
   int const deadPort = 1;
   TestProxy proxy(GetParam());
   proxy.Add("/down", deadPort);
   proxy.Add<NamedPipeServiceSpec>("/pipe", PipeName());
   proxy.Add<LocalTunnelSpec>("host:443", deadPort);
   proxy.Add<NamedPipeTunnelSpec>("/tunnel", PipeName());
   string const withBody = " HTTP/1.1\r\nContent-Length: 200000\r\n\r\n" + string(200000, 'x');
   for (auto const& [request, status] : std::vector<std::pair<string, string>>{
           {Get("/none"), "404 Not Found"},
           {"POST /none" + withBody, "404 Not Found"},
           {"POST /down" + withBody, "503 Service Unavailable"},
           {Get("/pipe"), "503 Service Unavailable"},
           {"CONNECT host:443" + withBody, "503 Service Unavailable"},
           {"CONNECT /tunnel HTTP/1.1\r\n\r\n", "503 Service Unavailable"},
           {"CONNECT /down HTTP/1.1\r\n\r\n", "405 Method Not Allowed"},
           {Get("/tunnel"), "405 Method Not Allowed"},
           {"OPTIONS * HTTP/1.1\r\n\r\n", "501 Not Implemented"},
           {"get /down HTTP/1.1\r\n\r\n", "501 Not Implemented"},
           {"GET /down http/1.1\r\n\r\n", "400 Bad Request"},
           {"GET  HTTP/1.1\r\n\r\n", "400 Bad Request"},
           {"nonsense\r\nA: b HTTP\r\n\r\n", "400 Bad Request"}})
      EXPECT_EQ(WithoutDate(proxy.Ask(request)), Page(status)) << request.substr(0, 40);
}

TEST(Proxy, TakesHeadsOfUpTo102400BytesWhereverTheyBegin) {
   ScriptedServer const backEnd(Mirror);
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   auto const head = [](size_t size) {
      return Get("/app", "A: " + string(size - 26, 'x') + "\r\n");
   };
   ASSERT_EQ(head(102400).size(), 102400u);
   TestClient client = proxy.Connect();
   client.Send(Get("/app") + head(102400));
   EXPECT_EQ(client.ReadResponse(), Sized(Get("/app")));
   EXPECT_TRUE(client.ReadResponse() == Sized(head(102400)));
   client.Send(head(102401));
   EXPECT_EQ(WithoutDate(client.ReadToEnd()), Page("400 Bad Request"));
}

TEST(Proxy, Redirects) {
   ScriptedServer const backEnd(Mirror);
   TestProxy proxy(false, {}, 8443);
   proxy.Add("/safe", backEnd.port, true);
   proxy.Add<ServerRedirectSpec>("/there", "There", 443, ServerRedirectSpec::MOVED_PERMANENTLY,
                                 true);
   proxy.Add<ServerRedirectSpec>("/here", "", 81, ServerRedirectSpec::FOUND, false);
   EXPECT_EQ(proxy.Connect().Ask(Get("/safe")), Sized(Get("/safe")));
   proxy.service->SetLocalRedirectPolicy(true);
   for (auto const& [request, page] : std::vector<std::pair<string, string>>{
           {Get("/safe/?a", "X-Forwarded-Host: evil\r\nhost: Agent:80\r\n"),
            Page("301 Moved Permanently", "https://agent:8443/safe/?a")},
           {Get("/there/x"), Page("301 Moved Permanently", "https://There:443/there/x")},
           {Get("/here", "Host: [::1]:80\r\n"), Page("302 Found", "http://[::1]:81/here")},
           {Get("/here", "Host: a\r\n b\r\n"), Page("400 Bad Request")},
           {Get("/here"), Page("400 Bad Request")}})
      EXPECT_EQ(WithoutDate(proxy.Ask(request)), page);
}

// The queued page shows where the proxy takes the response to end.
TEST(Proxy, RelaysEveryKindOfResponseToItsEnd) {
   struct Case {
      string method, response;
      bool endsWithClose = false;
   };
   std::vector<Case> const cases = {
      {"GET", Sized("hello")},
      {"HEAD", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n"},
      {"GET", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n0\r\nA: b\r\n\r\n"},
      {"GET", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 204 No Content\r\n\r\n"},
      {"GET", "HTTP/1.1 304 Not Modified\r\nContent-Length: 5\r\n\r\n"},
      {"GET", "HTTP/1.1 429 Slow Down\r\nContent-Length: 1\r\n\r\nx"},
      {"GET", "HTTP/1.0 200 OK\r\n\r\nall of it", true},
      {"GET", "HTTP/1.1 101 Switching Protocols\r\n\r\n" + Sized("x"), true},
      {"GET", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n0\r\n\r\n", true},
      {"GET", "HTTP/1.1 200 OK\nContent-Length: 1\n\nx", true}};
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      Case const& asked = cases[peer.number / 2];
      peer.ReadRequest();
      peer.number % 2 ? peer.SendByteByByte(asked.response) : void(peer.Send(asked.response));
      if (!asked.endsWithClose) peer.ReadToEnd();
   });
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   for (size_t i = 0; i < 2 * cases.size(); i++) {
      auto const& [method, response, endsWithClose] = cases[i / 2];
      string const all = proxy.Ask(method + " /app HTTP/1.1\r\n\r\n" + Get("/none"));
      ASSERT_EQ(all.substr(0, response.size()), response);
      if (endsWithClose)
         EXPECT_EQ(all, response);
      else
         EXPECT_EQ(WithoutDate(all.substr(response.size())), Page("404 Not Found")) << response;
   }
   EXPECT_FALSE(Has(proxy.End(), "with a response pending"));
}

// The client's last bytes have queued a page or a tunnel behind that response.
TEST_P(ProxyOver, LetsTheBackEndGoWhenTheClientLeavesAnEndlessResponse) {
   struct Case {
      string response, pipelined, later;
   };
   string const switched = "HTTP/1.1 101 Switching Protocols\r\n\r\n";
   string const chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
   string const connect = "CONNECT /tunnel HTTP/1.1\r\n\r\n", much(200000, '\0');
   std::vector<Case> const cases = {{switched, "", much},
                                    {switched, connect, much},
                                    {chunked, Get("/none"), much},
                                    {chunked, connect, ""}};
   ScriptedServer backEnd([&](PeerConnection& peer) {
      peer.ReadRequest();
      peer.Send(cases[peer.number].response);
      EXPECT_EQ(peer.ReadToEnd(), "");
   });
   TestProxy proxy(GetParam());
   proxy.Add("/app", backEnd.port);
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   for (auto const& [response, pipelined, later] : cases) {
      TestClient client = proxy.Connect();
      client.Send(Get("/app") + pipelined);
      EXPECT_EQ(client.ReadHead(), response);
      if (!later.empty()) client.Send(later);
   }
   EXPECT_TRUE(backEnd.AwaitEnded(int(cases.size())));
}

TEST(OwedResponses, StrayBytesNeitherPayADebtNorLeaveOne) {
   OwedResponses owed;
   owed.Add(false);
   string const asked = Sized("a") + "\r\n";
   EXPECT_EQ(owed.Follow(asked + Sized("not asked for")), asked.size());
   EXPECT_EQ(owed.GetCount(), 0u);
   owed.Add(true);
   owed.Add(false);
   owed.Follow("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nHTTP/1.1 200 OK\r\nA: ");
   EXPECT_EQ(owed.GetCount(), 1u);
   owed.Follow(string(102400, 'x'));
   EXPECT_TRUE(owed.HasLostTrack());
}

// Else it would take that for its next answer, and from then on be one answer late.
TEST_P(ProxyOver, AClientOnlyGetsWhatItHasAskedFor) {
   string const late = "HTTP/1.1 408 Request Timeout\r\nContent-Length: 0\r\n\r\n";
   string const answers[] = {Sized("a"), Sized(RandomBytes(5 << 20))};
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      peer.ReadRequest();
      peer.Send(answers[peer.number] + (peer.number == 0 ? "" : late));
      std::this_thread::sleep_for(50ms);
      peer.Send(late);
      peer.ReadToEnd();
   });
   TestProxy proxy(GetParam());
   proxy.Add("/app", backEnd.port);
   for (string const& answer : answers) {
      TestClient client = proxy.Connect();
      client.Send(Get("/app"));
      std::this_thread::sleep_for(100ms);  // so that writes have to wait
      EXPECT_TRUE(client.ReadToEnd() == answer);
   }
   EXPECT_TRUE(Has(proxy.End(), "sent data unexpectedly - error in pipeline."));
}

TEST_P(ProxyOver, APageWaitsForAllOfALargeResponse) {
   string const body = RandomBytes(5 << 20), response = Sized(body);
   ScriptedServer const backEnd(PipeName(), [&](PeerConnection& peer) {
      peer.ReadRequest();
      peer.Send(response.substr(0, response.size() - body.size()));
      std::this_thread::sleep_for(50ms);
      peer.Send(body);
      peer.ReadToEnd();
   });
   TestProxy proxy(GetParam());
   proxy.Add<NamedPipeServiceSpec>("/big", PipeName());
   TestClient client = proxy.Connect();
   client.Send(Get("/big") + Get("/none"));
   std::this_thread::sleep_for(100ms);  // so that writes have to wait
   EXPECT_TRUE(client.ReadResponse() == response);
   EXPECT_EQ(WithoutDate(client.ReadToEnd()), Page("404 Not Found"));
}

TEST_P(ProxyOver, APipelineIsAnsweredInOrder) {
   ScriptedServer backEnd(Mirror);
   TestProxy proxy(GetParam());
   proxy.Add<RemoteServiceSpec>("/app", "localhost", backEnd.port);
   std::vector<string> requests = {Post("Content-Length: 6000000\r\n", RandomBytes(6000000))};
   for (int i = 0; i < 1000; i++) requests.push_back(Get("/app/" + std::to_string(i)));
   string all;
   for (string const& request : requests) all += request;
   TestClient client = proxy.Connect();
   client.Send(all);
   for (string const& request : requests) ASSERT_TRUE(client.ReadResponse() == Sized(request));
   EXPECT_EQ(backEnd.CountAccepted(), 1);
}

TEST(Proxy, OnlyAClientThatWaitsMayChangeTheBackEnd) {
   ScriptedServer first(Mirror), second(Mirror);
   TestProxy proxy;
   proxy.Add("/0", first.port);
   proxy.Add("/1", second.port);
   std::vector<std::future<void>> clients;
   for (int i = 0; i < 32; i++)
      clients.push_back(std::async(std::launch::async, [&] {
         TestClient client = proxy.Connect();
         for (int round = 0; round < 50; round++) {
            string const request = Get(round % 2 ? "/1" : "/0");
            ASSERT_EQ(client.Ask(request), Sized(request));
         }
      }));
   clients.clear();
   EXPECT_EQ(first.CountAccepted() + second.CountAccepted(), 64);
   EXPECT_EQ(proxy.Ask(Get("/0") + Get("/1")), "");
}

// The next request comes behind the response, or while that is still on its way. All of it arrives.
TEST_P(ProxyOver, NothingWaitsForAResponseWithoutARecognizableEnd) {
   string const begin = "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n";
   string const end = "Content-Length: 2\r\n\r\nhi";
   std::vector<string> const next = {Get("/other"), Get("/none"), Get("/there"),
                                     "CONNECT /tunnel HTTP/1.1\r\n\r\n"};
   std::promise<void> asked;
   ScriptedServer const unclear([&, late = asked.get_future().share()](PeerConnection& peer) {
      peer.ReadRequest();
      peer.Send(begin);
      if (peer.number % 2 == 1) late.wait();
      for (char const byte : end) {
         peer.Send(string(1, byte));
         std::this_thread::sleep_for(2ms);
      }
      peer.ReadToEnd();
   });
   ScriptedServer const other(Mirror);
   TestProxy proxy(GetParam());
   proxy.Add("/unclear", unclear.port);
   proxy.Add("/other", other.port);
   proxy.Add<ServerRedirectSpec>("/there", "there", 80, ServerRedirectSpec::FOUND, false);
   proxy.Add<LocalTunnelSpec>("/tunnel", other.port);
   std::list<std::pair<TestClient, string>> clients;
   for (string const& request : next)
      for (string const& before : {begin + end, begin}) {
         TestClient& client = clients.emplace_back(proxy.Connect(), before).first;
         client.Send(Get("/unclear"));
         EXPECT_EQ(client.ReadBody(before.size()), before);
         client.Send(request);
      }
   std::this_thread::sleep_for(20ms);
   asked.set_value();
   for (auto& [client, before] : clients) EXPECT_EQ(before + client.ReadToEnd(), begin + end);
   EXPECT_TRUE(Has(proxy.End(), "server change behind a response without a recognizable end."));
}

// The bytes behind a 101 are no requests, though they make the proxy queue a page. And a client
// that understands more waits for the end that its answer names, or for the close.
TEST(Proxy, TheBackEndSpeaksOnWhateverTheClientSays) {
   string const begins[] = {"HTTP/1.1 101 Switching Protocols\r\nUnclear : 1\r\n\r\n",
                            "HTTP/1.1 101 Switching Protocols\r\nContent-Length: none\r\n\r\n",
                            "HTTP/1.1 200 OK\r\nUnclear : 1\r\n\r\n",
                            "HTTP/1.1 200 OK\nContent-Type: text/html\n\n",
                            "HTTP/1.1 200 OK\nTransfer-Encoding: chunked\n\n8\n",
                            "HTTP/1.1 200 OK\r\nFolded: a\r\n b\r\nContent-Length: 8\r\n\r\n"};
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      peer.ReadRequest();
      string const& begin = begins[peer.number];
      size_t const line = begin.find('\n') + 1;
      peer.Send(begin.substr(0, line));
      std::this_thread::sleep_for(20ms);
      peer.Send(begin.substr(line));
      std::this_thread::sleep_for(1500ms);
      peer.Send("greeting");
   });
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   std::list<TestClient> clients;
   for (string const& begin : begins) {
      TestClient& client = clients.emplace_back(proxy.Connect());
      client.Send(Get("/app"));
      EXPECT_EQ(client.ReadBody(begin.size()), begin);
      client.Send("\x81\0"s);
   }
   for (TestClient& client : clients) EXPECT_EQ(client.ReadToEnd(), "greeting");
}

TEST(Proxy, ABackEndThatRestsMayCloseButNotSpeak) {
   std::promise<void> left[2];
   ScriptedServer active(Mirror), resting([&](PeerConnection&peer) {
      peer.Send(Sized(peer.ReadRequest()));
      left[peer.number].get_future().wait();
      if (peer.number == 0)
         shutdown(peer.GetSocket(), SHUT_WR);
      else
         peer.Send("surprise");
      peer.ReadToEnd();
   });
   TestProxy proxy;
   proxy.Add("/active", active.port);
   proxy.Add("/resting", resting.port);
   TestClient client = proxy.Connect();
   for (int round = 0; round < 2; round++) {
      for (string const& request : {Get("/resting"), Get("/active")})
         EXPECT_EQ(client.Ask(request), Sized(request));
      left[round].set_value();
      resting.AwaitEnded(round + 1);
   }
   EXPECT_EQ(client.ReadToEnd(), "");
   EXPECT_TRUE(Has(proxy.End(), "sent data unexpectedly - error in pipeline."));
}

TEST(Proxy, TheAnswerOfABackEndThatRefusesABodyArrives) {
   string const refusal = "HTTP/1.1 413 Too Large\r\nContent-Length: 0\r\n\r\n";
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      if (peer.ReadHead().starts_with("POST")) peer.Send(refusal);
   });
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   for (int i = 0; i < 20; i++)
      EXPECT_EQ(proxy.Ask(Post("Content-Length: 9223372036854775807\r\n", string(250000, 'x'))),
                refusal);
   EXPECT_EQ(proxy.Ask(Get("/app")), "");
   EXPECT_TRUE(Has(proxy.End(), "disconnected with a response pending."));
}

TEST(Proxy, KeepsSecretsAndForgedLinesOutOfTheLog) {
   TestProxy proxy;
   proxy.Add<ServerRedirectSpec>("/there", "there", 80, ServerRedirectSpec::FOUND, false);
   proxy.Ask(Get("/\x1b",
                 "Authorization: secret\r\nproxy-authorization:secret\r\n"
                 "Cookie : a=secret;\r\n b=secret\r\nHost: shown\r\n"));
   proxy.Ask(Get("/there/\x1b"));
   string const log = proxy.End();
   EXPECT_FALSE(Has(log, "secret"));
   EXPECT_FALSE(Has(log, "\x1b"));
   EXPECT_TRUE(
      Has(log, "'Test Req00000'] Request header:\nGET /\\x1b HTTP/1.1\r\nAuthorization: ***\r\n"));
   EXPECT_TRUE(Has(log, "Host: shown"));
}

string const kConnect = "CONNECT /tunnel HTTP/1.1\r\n\r\n";
string const kAccepted = "HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nContent-Length: 0\r\n\r\n";

TEST(ProxyTunnel, CopiesBothWaysAtOnceUntilTheBackEndCloses) {
   string const up = RandomBytes(50'000'000), down = RandomBytes(50'000'001);
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      auto const sending = std::async(std::launch::async, [&] { peer.Send(down); });
      size_t count = 0;
      for (string more; count < up.size() && !(more = peer.ReadSome()).empty();
           count += more.size())
         ASSERT_EQ(up.compare(count, more.size(), more), 0);
      EXPECT_EQ(count, up.size());
   });
   TestProxy proxy;
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   TestClient client = proxy.Connect();
   client.Send(kConnect + "dropped");
   EXPECT_EQ(WithoutDate(client.ReadHead()), kAccepted);
   auto const sending = std::async(std::launch::async, [&] { client.Send(up); });
   EXPECT_TRUE(client.ReadToEnd() == down);
}

// Each receiver speaks while much is still on its way, and again after more than a second. The
// senders do all that they can: they read on until the tunnel has closed.
TEST_P(ProxyOver, ATunnelsLastBytesArriveWhateverTheReceiverSays) {
   string const sent = RandomBytes(2'000'000);
   std::promise<string> received;
   auto const receive = [&](auto& end) {
      for (int i = 0; i < 2; i++) {
         end.Send("more");
         std::this_thread::sleep_for(1100ms);
      }
      return end.ReadToEnd();
   };
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      if (peer.number == 1) return received.set_value(receive(peer));
      peer.Send(sent);
      shutdown(peer.GetSocket(), SHUT_WR);
      peer.ReadToEnd();
   });
   TestProxy proxy(GetParam());
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   TestClient down = proxy.Connect(), up = proxy.Connect();
   down.Ask(kConnect);
   up.Ask(kConnect);
   up.Send(sent);
   shutdown(up.GetSocket(), SHUT_WR);
   EXPECT_TRUE(receive(down) == sent);
   EXPECT_TRUE(received.get_future().get() == sent);
}

// It hangs up over the rest, so that the next write to it fails.
TEST_P(ProxyOver, TheAnswerOfATunnelsEndThatRefusesMoreArrives) {
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      peer.ReadSome();
      peer.Send("refused");
   });
   TestProxy proxy(GetParam());
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   for (int i = 0; i < 20; i++) {
      TestClient client = proxy.Connect();
      client.Ask(kConnect);
      client.Send(string(1'000'000, 'x'));
      EXPECT_EQ(client.ReadToEnd(), "refused");
   }
}

TEST(SoakProxyTunnel, LetsGoOfAPeerThatNeitherReadsNorCloses) {
   ScriptedServer backEnd([](PeerConnection& peer) { peer.Send(string(1'000'000, 'x')); });
   TestProxy proxy;
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   TestClient client = proxy.Connect();
   client.Ask(kConnect);
   backEnd.AwaitEnded(1);
   std::this_thread::sleep_for(40s);
   int const descriptors = System::CountDescriptors();
   std::this_thread::sleep_for(8s);
   EXPECT_EQ(System::CountDescriptors(), descriptors - 1);
}

// While the first back end is being connected, the handler has begun to wait for the client again.
TEST_P(ProxyOver, ATunnelBehindAResponseGetsTheClientsFirstBytes) {
   ScriptedServer const service(Mirror);
   ScriptedServer tunnel(PipeName(), [](PeerConnection& peer) {
      peer.Send("greeting\r\n\r\n");
      Mirror(peer);
   });
   TestProxy proxy(GetParam());
   proxy.Add("/app", service.port);
   proxy.Add<NamedPipeTunnelSpec>("/tunnel", PipeName());
   {
      TestClient client = proxy.Connect();
      EXPECT_EQ(client.Ask(Get("/app") + kConnect), Sized(Get("/app")));
      EXPECT_EQ(WithoutDate(client.ReadHead()), kAccepted);
      EXPECT_EQ(client.ReadHead(), "greeting\r\n\r\n");
      EXPECT_EQ(client.Ask(Get("/through")), Sized(Get("/through")));
   }
   EXPECT_TRUE(tunnel.AwaitEnded(1));
}

}
}
