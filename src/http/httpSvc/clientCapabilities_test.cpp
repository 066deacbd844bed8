/*
 * Tests, through a running server, how version, Connection field and user agent decide the framing
 * of a response, and how the agent appears in the log.
 */
#include <gmock/gmock.h>

#include "http/httpSvc/testServer.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// The response doesn't fit into one block, so that its framing depends on what the client can take.
TEST(ClientCapabilities, DecideHowTheResponseIsFramed) {
   TestServer server;
   server.Start([](Request*, Response* response) {
      std::string const body(300'000, 'x');
      response->Write(body.data(), body.size());
      response->Complete();
   });
   struct Case {
      char const *request, *framing, *connection;
   };
   // An empty framing stands for neither chunks nor a length. The end of the connection then marks
   // the end of the body, so "close" is expected even when the client asked for Keep-Alive, as in
   // the HTTP/1.0 case without an agent. With the default settings, an agent without a version
   // gets a length, 3.5 gets no chunks, and 4 does.
   for (auto const& [request, framing, connection] : std::vector<Case>{
           {"HTTP/1.1\r\n", "Transfer-Encoding: chunked", "Keep-Alive"},
           {"HTTP/1.1\r\nConnection: close\r\n", "Transfer-Encoding: chunked", "close"},
           {"HTTP/1.1\r\nConnection: Close\r\n", "Transfer-Encoding: chunked", "Keep-Alive"},
           {"HTTP/1.0\r\nConnection: Keep-Alive\r\n", "", "close"},
           {"HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n", "Content-Length: 300000", "Keep-Alive"},
           {"HTTP/1.1\r\nUser-Agent: Zarvel-client/3.5\r\n", "", "close"},
           {"HTTP/1.1\r\nUser-Agent: Zarvel-client/4\r\n", "Transfer-Encoding: chunked",
            "Keep-Alive"},
           {"HTTP/1.0\r\nUser-Agent: Zarvel-client\r\nConnection: Keep-Alive\r\n",
            "Content-Length: 300000", "Keep-Alive"},
           {"HTTP/1.0\r\nUser-Agent: Zarvel-client\r\nConnection: keep-alive\r\n",
            "Content-Length: 300000", "close"},
        }) {
      SCOPED_TRACE(request);
      TestClient client = server.Connect();
      client.Send("GET / " + std::string(request) + "\r\n");
      std::string const head = client.ReadHead();
      EXPECT_THAT(head, HasSubstr("\r\nConnection: " + std::string(connection) + "\r\n"));
      EXPECT_THAT(head, HasSubstr(framing));
      // An empty text is found in any head, so the check above proves nothing here.
      if (!*framing) {
         EXPECT_THAT(head, Not(ContainsRegex("Transfer-Encoding|Content-Length")));
      }
   }
}

// The agent holds the escape sequence that clears a terminal. The log must show it as plain
// characters, with a written-out \x1b.
TEST(ClientCapabilities, AnAgentsNameSendsNothingToTheLogsReader) {
   TestHost host({}, {});
   // The agent is logged at this level, so a higher one would leave nothing to find.
   Service::GetDefaultLogger()->SetLevel(Service::Logger::verbose);
   TestService server;
   server.Start([](Request*, Response* response) { response->Complete(); });
   server.Ask("GET / HTTP/1.0\r\nUser-Agent: a\x1b[2J\r\n\r\n");
   server.service->Stop();
   EXPECT_THAT(host.pool.End(), HasSubstr("User agent is 'a\\x1b[2J'"));
}

}
