#include <gmock/gmock.h>

#include <future>
#include <latch>

#include <tavrik/finally.h>
#include <tavrik/system/tcpSocket.h>

#include "http/httpClient/connect.h"
#include "http/httpClient/testAgent.h"
#include "http/httpSvc/testServer.h"
#include "posix/socket/testStream.h"
#include "posix/systemFactoryImpl.h"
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

// Its streams are of a host program's own kind.
struct ForeignFactory : System::SystemFactoryImpl {
   struct Socket : System::ForeignStream, virtual System::TCPClientSocket {
      explicit Socket(TCPClientSocket* inner) : ForeignStream(inner), inner(inner) {}
      void Connect(std::string const& host, int port) override { inner->Connect(host, port); }
      void AsyncConnect(std::string const& host, int port, ConnectFunctor const& done) override {
         inner->AsyncConnect(host, port, done);
      }
      // What the library does to end its own waits must not reach it.
      int Read(char* buffer, int length) override {
         return std::async(std::launch::async, [&] { return inner->Read(buffer, length); }).get();
      }
      Ref<TCPClientSocket> const inner;
   };
   void CreateTCPClientSocket(Ref<System::TCPClientSocket>& out) override {
      SystemFactoryImpl::CreateTCPClientSocket(out);
      out = MakeRef<Socket>(out.Get());
   }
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

// Peers decide how many handlers ask another server at once. Its answers must not need a worker.
TEST_F(HttpsClient, IsAnsweredWhileAllWorkersAsk) {
   constexpr int kClients = 64, kItems = 300;
   auto const answer = [](std::string const& request) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      return "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n" + request.substr(5, 4);
   };
   ScriptedServer plain([&](PeerConnection& peer) {
      for (std::string request; !(request = peer.ReadRequest()).empty();)
         peer.Send(answer(request));
   });
   ScriptedServer secure([&](PeerConnection& peer) {
      Ssl::BarePeer tls(peer.GetSocket(), _serverContext.get());
      if (!tls.Accept()) return;
      for (std::string request; !(request = tls.Read()).empty();) tls.Write(answer(request));
   });
   for (bool const usesTls : {false, true}) {
      SCOPED_TRACE(usesTls ? "TLS" : "TCP");
      ScriptedServer& server = usesTls ? secure : plain;
      Ref<ConnectionSpec> spec = LocalSpec(server.port);
      if (usesTls)
         CreateSSLConnectionSpec(Ref(spec).Get(), ClientContext(true).Get(), true, "", spec);
      TestAgent const agent(spec);
      TestService service;
      service.Start([&](Request* request, Response* response) {
         std::string const text = agent.Ask(NewRequest(request->GetPath()));
         response->Write(text.data(), int(text.size()));
         response->Complete();
      });
      std::latch done(kItems);
      for (int i = 0; i < kItems; i++) {
         _host.pool->ScheduleWorkItem([&, name = std::to_string(2000 + i)] {
            EXPECT_EQ(agent.Ask(NewRequest('/' + name)), name);
            done.count_down();
         });
      }
      std::vector<TestClient> clients(kClients);
      auto const nameOf = [&](TestClient& client) {
         return std::to_string(1000 + (&client - clients.data()));
      };
      for (TestClient& client : clients) {
         client.Connect(service.port);
         client.Send("GET /" + nameOf(client) + " HTTP/1.1\r\n\r\n");
      }
      for (TestClient& client : clients)
         EXPECT_TRUE(client.ReadResponse().ends_with("\r\n\r\n" + nameOf(client)));
      done.wait();
      agent->Close();
      EXPECT_TRUE(server.AwaitEnded(server.CountAccepted()));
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

TEST(HttpHostField, NamesTheServer) {
   for (auto const& [host, field] : std::vector<std::pair<std::string, std::string>>{
           {"a.example", "a.example"}, {"127.0.0.1", "127.0.0.1"}, {"::1", "[::1]"}}) {
      Ref<ConnectionSpec> spec;
      CreateTCPConnectionSpec(host, 80, spec);
      EXPECT_EQ(GetHostField(*spec), field);
   }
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

TEST_F(HttpsClient, AsksOverForeignStreams) {
   ScriptedServer server(AnswerOk());
   ScriptedServer proxy([this](PeerConnection& peer) {
      peer.ReadHead();
      peer.Send("HTTP/1.0 200 Connection established\r\n\r\n");
      Serve(peer);
   });
   SetSystemFactory(MakeRef<ForeignFactory>().Get());
   Finally const restore([] { System::SetSystemFactory(nullptr); });
   for (auto const& spec : {LocalSpec(server.port), Tunnel(proxy.port)}) {
      TestAgent agent(spec);
      EXPECT_EQ(agent.Ask(), "ok");
      EXPECT_EQ(agent.Ask(), "ok");
   }
}

TEST_F(HttpsClient, TheEndOfTheThreadPoolEndsAWaitOnAForeignStream) {
   SetSystemFactory(MakeRef<ForeignFactory>().Get());
   Finally const restore([] { System::SetSystemFactory(nullptr); });
   ScriptedServer silent([&](PeerConnection& peer) {
      peer.ReadHead();
      _host.pool->RequestShutdown();
      peer.ReadToEnd();
   });
   EXPECT_EQ(TestAgent(silent.port).Ask(), "!Operation was canceled");
}

TEST_F(HttpsClient, TheEndOfTheThreadPoolEndsAWaitOnTlsOverAForeignStream) {
   SetSystemFactory(MakeRef<ForeignFactory>().Get());
   Finally const restore([] { System::SetSystemFactory(nullptr); });
   ScriptedServer silent([&](PeerConnection& peer) {
      Ssl::BarePeer tls(peer.GetSocket(), _serverContext.get());
      if (!tls.Accept()) return;
      tls.Read();
      _host.pool->RequestShutdown();
      peer.ReadToEnd();
   });
   Ref<ConnectionSpec> spec;
   CreateSSLConnectionSpec(LocalSpec(silent.port).Get(), ClientContext(true).Get(), true, "", spec);
   EXPECT_EQ(TestAgent(spec).Ask(), "!Operation was canceled");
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
