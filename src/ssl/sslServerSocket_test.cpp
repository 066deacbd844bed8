/*
 * Runs an SSL server socket against loopback clients, through both of its ways to accept. Clients
 * that stay silent, speak HTTP or shake hands properly make it wait, pause, time out and close,
 * and the tests judge by what the caller and the clients get to see. In each test the TlsHost,
 * which holds the pool, is made before the Listener.
 */
#include <gmock/gmock.h>

#include "posix/socket/testLoopback.h"
#include "ssl/testTlsHost.h"

namespace Tavrik::Ssl {
namespace {

using System::Descriptor;
using System::EndpointResult;

struct Listener {
   Listener() {
      TestServerContext()->CreateSSLServerSocket(System::ListenOnFreePort(port).Get(), socket);
   }

   Descriptor Connect() const {
      Descriptor client = System::NewTcpSocket();
      EXPECT_TRUE(System::ConnectToLoopback(client.Get(), port));
      return client;
   }
   Descriptor ConnectAndShake() const {
      Descriptor client = Connect();
      BarePeer peer(client.Get());
      peer.LimitVersion(TLS1_2_VERSION);  // where the server has the last word
      EXPECT_TRUE(peer.Connect());
      return client;
   }
   std::string AcceptNext() const {
      EndpointResult result;
      socket->AsyncAccept(result.Accept());
      return result.Get();
   }

   int port = 0;
   Ref<System::ServerSocket> socket;
};

void AwaitEnd(Descriptor const& client) {
   for (char byte; read(client.Get(), &byte, 1) > 0;) continue;
}

TEST(SslServerSocket, SilentClientsHoldUpNobodyAndEndWithIt) {
   TlsHost host;
   Listener listener;
   EndpointResult first;
   listener.socket->AsyncAccept(first.Accept());
   EXPECT_THROW(listener.socket->AsyncAccept([](auto...) {}), InProgressException);
   std::vector<Descriptor> clients;
   // More than kMaxKept, but that counts finished handshakes. These clients stay in _handshaking,
   // so accepting goes on and the next one is served.
   for (int i = 0; i < 200; i++) clients.push_back(listener.Connect());
   Descriptor const served = listener.ConnectAndShake();
   EXPECT_EQ(first.Get(), "ok");

   clients.push_back(listener.ConnectAndShake());  // nobody asks for it
   listener.socket->Close();
   for (Descriptor const& client : clients) AwaitEnd(client);
   // A stream that has been handed over isn't the listener's any more, so Close has left it open.
   first.stream->Write("x", 1);
   EXPECT_THROW(listener.AcceptNext(), InvalidStateException);
}

TEST(SslServerSocket, PausesWhileNobodyCollects) {
   TlsHost host;
   int64_t const start = System::GetMonotonicTime();
   Listener listener;
   auto const speakHttp = [&] {
      Descriptor client = listener.Connect();
      EXPECT_EQ(write(client.Get(), "GET / HTTP/1.1\r\n\r\n", 18), 18);
      return client;
   };
   Descriptor const first = speakHttp();
   EXPECT_THAT(listener.AcceptNext(), testing::StartsWith("SSL Exception: "));
   int served = 0;
   for (; served < 200; served++) {
      Descriptor const client = speakHttp();
      // The first 128 must be answered and may take long. Later ones may meet a paused listener,
      // which shows as EAGAIN after 0.1 s.
      timeval const patience = {.tv_sec = served < 128 ? 60 : 0, .tv_usec = 100'000};
      setsockopt(client.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
      if (char byte; read(client.Get(), &byte, 1) < 0 && errno == EAGAIN) break;
   }
   EXPECT_GE(served, 128);
   // Taken one after another, client 129 still meets the accept that started with 127 outcomes
   // kept, and client 130 waits, so served is 129. Outcomes not yet kept when the next client
   // connects let a few more in.
   EXPECT_LT(served, 140);
   // One more than served: the client that got no answer is accepted once there is room.
   for (int i = 0; i <= served; i++) EXPECT_NE(listener.AcceptNext(), "ok");

   std::jthread const client([&] { listener.ConnectAndShake(); });
   Ref<System::Stream> stream;
   listener.socket->Accept(stream);
   EXPECT_TRUE(dynamic_cast<SSLStream*>(stream.Get()));

   EndpointResult last;
   listener.socket->AsyncAccept(last.Accept());
   listener.socket->Close();
   EXPECT_EQ(last.Get(), "Operation was canceled");

   // One client could else roll over all log files.
   int const told = Service::CountIn(host.pool.End(), "SSL_accept failed");
   EXPECT_GE(told, 1);
   // The clock counts microseconds, so after 2.5 s the most is 1 + 2 lines.
   EXPECT_LE(told, 1 + (System::GetMonotonicTime() - start) / 1'000'000);
}

TEST(SslServerSocket, TimeoutNamesBothEnds) {
   TlsHost host(System::Settings{{"tavrik/ssl/handshakeTimeoutMs", "50"}});
   Listener listener;
   auto const message =
      testing::MatchesRegex("SSL Exception: The SSL handshake timed out local: 127.0.0.1:" +
                            std::to_string(listener.port) + " peer: 127.0.0.1:[0-9]+\\.");
   Descriptor const first = listener.Connect(), second = listener.Connect();
   Ref<System::Stream> stream;
   // No asynchronous accept is outstanding yet, so this one shakes hands in our own thread, and
   // the next goes through the pool.
   EXPECT_THAT(System::Try([&] { listener.socket->Accept(stream); }), message);
   EXPECT_THAT(listener.AcceptNext(), message);
   AwaitEnd(first);
   AwaitEnd(second);
}

TEST(SslServerSocket, FunctorThatThrowsIsNotCalledAgain) {
   TlsHost host;
   Listener listener;
   std::atomic<int> calls = 0;
   listener.socket->AsyncAccept([&](auto...) {
      calls++;
      throw InvalidStateException();
   });
   AwaitEnd(listener.ConnectAndShake());
   EXPECT_EQ(calls, 1);
}

TEST(SslServerSocket, PoolThatEndsLetsGoOfTheCaller) {
   TlsHost host;
   auto const caller = std::make_shared<int>();
   Listener listener;
   listener.socket->AsyncAccept([caller, socket = listener.socket](auto...) {});
   Descriptor const silent = listener.Connect();
   host.pool.End();
   // The socket is still alive, but its _seat is weak: with the wrapped accept gone, the functor
   // and its copy of caller are gone too.
   EXPECT_EQ(caller.use_count(), 1);
}

}
}
