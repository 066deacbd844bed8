/*
 * Lets a proxy run short of memory while clients wait for answers, and checks that each of them
 * hears something in time. Every client first completes one request undisturbed, so that the
 * shortage meets established connections; then all send a second one.
 */
#include <poll.h>

#include "main/lib/testShortage.h"
#include "proxy/testProxy.h"

namespace Tavrik::Http {
namespace {

using ShortageOfMemory = OverTcpAndTls;

// What is outstanding with the back end keeps the connection open.
TEST_P(ShortageOfMemory, LeavesNoClientWaiting) {
   isSpared = true;
   ScriptedServer const backEnd([](PeerConnection& peer) {
      isSpared = true;
      while (!peer.ReadRequest().empty()) peer.Send("HTTP/1.1 204 No Content\r\n\r\n");
   });
   TestProxy proxy(GetParam());
   proxy.Add("/", backEnd.port);
   for (int share : {50, 100}) {
      SCOPED_TRACE(share);
      std::vector<TestClient> clients;
      for (int i = 0; i < 20; i++) {
         clients.push_back(proxy.Connect());
         clients.back().Send(Get("/"));
         clients.back().ReadHead();
      }
      failing = share;
      for (TestClient& client : clients) client.Send(Get("/"));
      // The shortage has to last while the proxy works on the requests.
      System::GetThisThread()->Sleep(100'000);
      failing = 0;
      for (TestClient& client : clients) {
         pollfd answer = {client.GetSocket(), POLLIN, 0};
         // A closed connection makes the socket readable too, so an answer and a hang-up both
         // pass.
         EXPECT_EQ(poll(&answer, 1, 3000), 1);
      }
   }
}

INSTANTIATE_TEST_SUITE_P(, ShortageOfMemory, testing::Bool(), OverTcpAndTls::Name);

}
}
