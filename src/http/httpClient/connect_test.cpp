#include <gmock/gmock.h>

#include "http/httpClient/testAgent.h"
#include "ssl/testTlsHost.h"

namespace Tavrik::Http {

using Lib::TestCertificate;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

class HttpsClient : public testing::Test {
protected:
   // Answers over TLS, and records the requests.
   void Serve(PeerConnection& peer) {
      Ssl::BarePeer tls(peer.GetSocket(), _serverContext.get());
      if (!tls.Accept()) return;
      for (std::string request; !(request = tls.Read()).empty(); tls.Write(kOkAnswer))
         _requests.Add(request);
   }

   Ref<Ssl::SSLContext> ClientContext(bool trustsServer) {
      return Ssl::TestContext(
         Ssl::TestKeyStore(nullptr, std::vector<TestCertificate>(trustsServer ? 1 : 0, _root)));
   }

   Ref<ConnectionSpec> Tunnel(int port) {
      Ref<ConnectionSpec> spec;
      CreateTunneledSSLConnectionSpec("127.0.0.1", port, "/t", ClientContext(true).Get(), true, "",
                                      spec);
      return spec;
   }

   Ssl::TlsHost _host;
   TestCertificate const _root = TestCertificate::Authority("Root");
   TestCertificate const _server = _root.Issue({.alternativeNames = "IP:127.0.0.1"});
   Lib::Owned<SSL_CTX> const _serverContext = _server.NewContext();
   PeerRecord _requests;
};

}

// A server that hasn't passed must never see a request.
TEST_F(HttpsClient, VerifiesTheServer) {
   auto const serve = [this](PeerConnection& peer) { Serve(peer); };
   std::string const path = testing::TempDir() + "https" + std::to_string(getpid());
   ScriptedServer tcpServer(serve), pipeServer(path, serve);
   Ref<ConnectionSpec> otherName, pipe;
   CreateTCPConnectionSpec("localhost", tcpServer.port, otherName);
   CreateNamedPipeConnectionSpec(path, pipe);
   struct {
      char const* name;
      Ref<ConnectionSpec> inner;
      bool trusts, verifies, passes;
   } const cases[] = {
      {"trusted", LocalSpec(tcpServer.port), true, true, true},
      {"untrusted", LocalSpec(tcpServer.port), false, true, false},
      {"unverified", LocalSpec(tcpServer.port), false, false, true},
      {"another name", otherName, true, true, false},
      {"trusted pipe", pipe, true, true, true},
      {"untrusted pipe", pipe, false, true, false},
   };
   for (auto const& [name, inner, trusts, verifies, passes] : cases) {
      SCOPED_TRACE(name);
      Ref<ConnectionSpec> spec;
      CreateSSLConnectionSpec(inner.Get(), ClientContext(trusts).Get(), verifies, "", spec);
      TestAgent agent(spec);
      size_t const before = _requests.Get().size();
      for (int i = 0; i < 2; i++)
         EXPECT_THAT(agent.Ask(), StartsWith(passes ? "ok" : "!SSL Exception: "));
      EXPECT_EQ(_requests.Get().size() - before, passes ? 2u : 0u);
      if (!passes || !verifies) continue;
      Ref<System::BindingInfo> local, peer;
      agent->GetBindingInfo(typeid(System::SSLBindingInfo), local, peer);
      ASSERT_TRUE(peer);
      EXPECT_EQ(NarrowToType<System::SSLBindingInfo>(peer.Get())->GetSSLThumbprint(),
                _server.Thumbprint());
   }
}

// Unlike bytes of HTTP, records that only concern TLS are no reason to end an idle connection.
TEST_F(HttpsClient, KeepsAnIdleConnectionThatChangesItsKeys) {
   System::Gate idle[2];
   ScriptedServer server([&](PeerConnection& peer) {
      Ssl::BarePeer tls(peer.GetSocket(), _serverContext.get());
      if (!tls.Accept()) return;
      for (System::Gate& gate : idle) {
         tls.Read();
         tls.Write(kOkAnswer);
         gate.Pass();
         TEST_OPENSSL(SSL_key_update)(tls.Get(), SSL_KEY_UPDATE_NOT_REQUESTED);
         TEST_OPENSSL(SSL_do_handshake)(tls.Get());
      }
      shutdown(peer.GetSocket(), SHUT_WR);
      peer.ReadToEnd();
   });
   Ref<ConnectionSpec> spec;
   CreateSSLConnectionSpec(LocalSpec(server.port).Get(), ClientContext(true).Get(), true, "", spec);
   TestAgent const agent(spec);
   for (System::Gate& gate : idle) {
      EXPECT_EQ(agent.Ask(), "ok");
      gate.Open();
   }
   EXPECT_TRUE(server.AwaitEnded(1)) << "it is still watched";
   EXPECT_EQ(server.CountAccepted(), 1);
}

TEST_F(HttpsClient, TheEndOfTheThreadPoolEndsAHandshake) {
   ScriptedServer silent([&](PeerConnection& peer) {
      peer.Peek();
      _host.pool->RequestShutdown();
      peer.ReadToEnd();
   });
   Ref<ConnectionSpec> spec;
   CreateSSLConnectionSpec(LocalSpec(silent.port).Get(), ClientContext(true).Get(), true, "", spec);
   EXPECT_EQ(TestAgent(spec).Ask(), "!Operation was canceled");
}

TEST_F(HttpsClient, GoesThroughATunnel) {
   ScriptedServer proxy([this](PeerConnection& peer) {
      _requests.Add(peer.ReadHead());
      peer.SendByteByByte("HTTP/1.0 200 Connection established\r\n\r\n");
      Serve(peer);
   });
   TestAgent agent(Tunnel(proxy.port));
   EXPECT_EQ(agent.Ask(), "ok");
   EXPECT_EQ(agent.Ask(), "ok");
   EXPECT_THAT(_requests.Get(),
               ElementsAre("CONNECT /t HTTP/1.1\r\nUser-Agent: Zarvel-client/4.0.0\r\n"
                           "Content-Type: text/xml; charset=utf-8\r\nHost: 127.0.0.1\r\n\r\n",
                           StartsWith("GET / "), StartsWith("GET / ")));
}

TEST_F(HttpsClient, ARefusedTunnelIsClosedWithoutAHandshake) {
   for (auto const& [answer, outcome] : std::vector<std::pair<std::string, std::string>>{
           {"HTTP/1.1 407 Who?\r\n\r\n", "!HTTP error response: Proxy Authorization Required"},
           {"HTTP/1.1 200 OK\r\n", "!end of header not found"},
           {std::string(20000, 'x'), "!header is too large"}}) {
      ScriptedServer proxy([answer = answer](PeerConnection& peer) {
         peer.ReadHead();
         peer.Send(answer);
         shutdown(peer.GetSocket(), SHUT_WR);
         EXPECT_EQ(peer.ReadToEnd(), "");
      });
      EXPECT_EQ(TestAgent(Tunnel(proxy.port)).Ask(), outcome);
      EXPECT_TRUE(proxy.AwaitEnded(1));
   }
}

}
