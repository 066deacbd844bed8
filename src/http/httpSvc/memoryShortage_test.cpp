/*
 * Floods an HTTP server with requests while `failing` goes through 5, 50 and 100. After each round
 * it is set back to 0, and the same server must answer again.
 */
#include <gmock/gmock.h>

#include <future>

#include "http/httpSvc/testHttps.h"
#include "main/lib/testShortage.h"

namespace Tavrik::Http {
namespace {

constexpr char kRequest[] = "GET / HTTP/1.0\r\n\r\n";

using ShortageOfMemory = OverTcpAndTls;

TEST_P(ShortageOfMemory, LeavesAServerThatGoesOn) {
   isSpared = true;
   TestServer server(Transport());
   server.Start([](Request*, Response* response) {
      response->Write("hello", 5);
      response->Complete();
   });
   EXPECT_THAT(server.Ask(kRequest), testing::HasSubstr("hello"));  // the pool has started
   for (int share : {5, 50, 100}) {
      SCOPED_TRACE(share);
      failing = share;
      std::future<std::string> patient;
      // This client asks during the worst round. Its answer is collected only after `failing` is 0
      // again, so it may come late, but it must come.
      if (share == 100) {
         patient = std::async(std::launch::async, [&] {
            isSpared = true;
            return server.Ask(kRequest);
         });
      }
      for (int i = 0; i < 200; i++) {
         System::Descriptor const client = System::NewTcpSocket();
         ASSERT_TRUE(System::ConnectToLoopback(client.Get(), server.port));
         // The result doesn't matter, and no answer is read. MSG_NOSIGNAL turns the SIGPIPE of a
         // connection that the server has closed into a mere error.
         send(client.Get(), kRequest, strlen(kRequest), MSG_NOSIGNAL);
         System::GetThisThread()->Sleep(1000);
      }
      failing = 0;
      EXPECT_THAT(server.Ask(kRequest), testing::HasSubstr("hello"));
      if (patient.valid()) {
         EXPECT_THAT(patient.get(), testing::HasSubstr("hello"));
      }
   }
}

INSTANTIATE_TEST_SUITE_P(, ShortageOfMemory, testing::Bool(), OverTcpAndTls::Name);

}
}
