#include "proxy/peerBlacklist.h"
#include "proxy/sslContextPool.h"
#include "proxy/testProxy.h"

namespace Tavrik::Http {
namespace {

using namespace std::chrono_literals;
using std::string;

TEST(ProxySvc, FindsTheLongestNamespaceAtASlash) {
   TestProxy proxy;
   ProxySvc& service = *proxy.service;
   for (char const* name : {"/app/admin", "/app", "", "/app/a/b/c", "/app-2", "host:8443"})
      proxy.Add(name, 1);
   Ref<EndpointSpec> found;
   auto const lookUp = [&](string const& url, bool exact = false) {
      service.LookupEndpoint(url, exact, found);
      return found ? found->urlNamespace : "none";
   };
   for (auto const& [url, name] : std::map<string, string>{{"/app/admin/x", "/app/admin"},
                                                           {"/app/adm", "/app"},
                                                           {"/app/a/b", "/app"},
                                                           {"/app", "/app"},
                                                           {"/app?x", ""},
                                                           {"/appx", ""},
                                                           {"host:8443", "host:8443"},
                                                           {"other:8443", "none"}})
      EXPECT_EQ(lookUp(url), name) << url;
   EXPECT_EQ(lookUp("/app/", true), "/app");
   EXPECT_EQ(lookUp("/app/x", true), "none");

   EXPECT_THROW(proxy.Add("/app/", 2), AlreadyExistsException);
   service.Stop();
   service.RemoveEndpoint("/app/");
   EXPECT_THROW(service.RemoveEndpoint("/app"), NotFoundException);
   RefList<EndpointSpec> list = {nullptr};
   service.GetEndpointList(list);
   EXPECT_EQ(list.size(), 6u);
   EXPECT_EQ(list.back()->urlNamespace, "host:8443");
   EXPECT_THROW(service.Start(), InvalidStateException);
}

TEST(ProxySvc, StopRefusesNewClientsAndLetsTransfersFinish) {
   System::Gate gate;
   string const body(100000, 'x'), response = Sized(body);
   ScriptedServer const backEnd([&](PeerConnection& peer) {
      peer.ReadRequest();
      peer.Send(response.substr(0, 1000));
      gate.Pass();
      peer.Send(response.substr(1000));
   });
   TestProxy proxy;
   proxy.Add("/", backEnd.port);
   std::vector<TestClient> clients;
   for (int i = 0; i < 200; i++) {
      clients.emplace_back(proxy.Connect()).Send(Get("/"));
      clients.back().ReadHead();
   }
   proxy.service->Stop();
   Ref<System::TCPClientSocket> late;
   System::GetSystemFactory()->CreateTCPClientSocket(late);
   EXPECT_THROW(late->Connect("127.0.0.1", proxy.port), SystemException);
   gate.Open();
   for (TestClient& client : clients) EXPECT_TRUE(client.ReadToEnd() == body);
}

// Nothing but outstanding operations holds a connection.
TEST(ProxySvc, APoolThatEndsTakesAllConnectionsAlong) {
   ScriptedServer backEnd(Mirror);
   TestProxy proxy;
   proxy.Add("/app", backEnd.port);
   proxy.Add<LocalTunnelSpec>("/tunnel", backEnd.port);
   TestClient idle = proxy.Connect(), tunnel = proxy.Connect();
   idle.Ask(Get("/app"));
   tunnel.Ask("CONNECT /tunnel HTTP/1.1\r\n\r\n");
   proxy.End();
   EXPECT_EQ(idle.ReadToEnd() + tunnel.ReadToEnd(), "");
   EXPECT_TRUE(backEnd.AwaitEnded(2));
}

class ProxyContexts : public testing::TestWithParam<char const*> {};
INSTANTIATE_TEST_SUITE_P(Pooled, ProxyContexts, testing::Values("true", "false"));

TEST_P(ProxyContexts, SilentClientsHoldNobodyUp) {
   ScriptedServer const backEnd(Mirror);
   TestProxy proxy(true, {{"tavrik/ssl/useSSLCtxPool", GetParam()}});
   proxy.Add("/", backEnd.port);
   EXPECT_THROW(proxy.service->SetLocalRedirectPolicy(false), NotSupportedException);
   std::vector<TestClient> silent(200);
   for (TestClient& client : silent) client.Connect(proxy.port);
   EXPECT_EQ(proxy.Connect().Ask(Get("/")), Sized(Get("/")));
}

TEST(ProxySvc, HangsUpOnAPeerWhoseHandshakeHasTimedOut) {
   TestProxy proxy(true, {{"tavrik/ssl/handshakeTimeoutMs", "50"},
                          {"tavrik/http/blacklistPeriodMs", "600000"},
                          {"tavrik/http/readTimeoutMs", "-1"}});
   // The first ones may come before the time-out has been booked.
   for (int i = 0; i < 20; i++) {
      TestClient client;
      client.Connect(proxy.port);
      EXPECT_EQ(client.ReadToEnd(), "");
   }
   string const log = proxy.End(), hangUp = "Hanging up for the first time on blacklisted stream: ";
   EXPECT_TRUE(Has(log, "Setting read-timeout to -1 disabled"));
   EXPECT_TRUE(
      Has(log, "SSL Handshake timedout for stream 127.0.0.1, blacklisting it for 600000 ms"));
   EXPECT_TRUE(Has(log, hangUp));
   EXPECT_EQ(log.find(hangUp), log.rfind(hangUp));
}

TEST(PeerBlacklist, ForgetsWhatHasExpired) {
   Service::CapturedLog log;
   auto const list = MakeRef<PeerBlacklist>(log.logger.Get(), 1);
   for (int i = 0; i < 1000; i++) list->Blacklist("gone" + std::to_string(i));
   std::this_thread::sleep_for(1ms);
   for (char const* peer : {"first", "second"}) list->Blacklist(peer);
   std::this_thread::sleep_for(1ms);
   EXPECT_FALSE(list->CloseIfBlacklisted(nullptr, "first"));
   EXPECT_TRUE(Has(log.Lines(), "Removing stream with peer second from blacklist after 0 hangups"));
   EXPECT_FALSE(Has(log.Lines(), "gone"));
}

TEST(SSLContextPool, LendsInRotationAndKeepsTen) {
   TestHost const host({}, {});
   Ref<Ssl::SSLContext> const own = Ssl::TestServerContext();
   auto const pool = MakeRef<SSLContextPool>(own->GetKeyStore(), Ssl::SSLv23);
   EXPECT_EQ(CtxLease(pool.Get(), own.Get()).Get(), own.Get());
   RefVector<Ssl::SSLContext> lent(11);
   for (auto& context : lent) pool->GetContext(context);
   EXPECT_EQ(RefSet<Ssl::SSLContext>(lent.begin(), lent.end()).size(), 11u);
   for (auto const& context : lent) pool->ReturnContext(context.Get());
   for (int i = 0; i < 12; i++) EXPECT_EQ(CtxLease(pool.Get(), nullptr).Get(), lent[i % 10].Get());
}

}
}
