/*
 * Runs a real server whose handler falls back to the mixin's refusal of PUT, then checks both what
 * the client receives and what the server logs. The requests differ in how their bodies are framed
 * and whether they arrive.
 */
#include <tavrik/http/requestHandler.h>

#include <gmock/gmock.h>

#include "http/httpSvc/testServer.h"

using namespace Tavrik;
using namespace Tavrik::Http;
using namespace testing;

namespace {

class HandlerWithoutPut : public TestHandler {
public:
   HandlerWithoutPut() : TestHandler({}) {}
   void HandlePut(Request* request, Response* response) override {
      // The qualified call gets past whatever TestHandler does for PUT and reaches the default
      // under test.
      RequestHandlerMixin::HandlePut(request, response);
   }
};

}

// The refusal reaches clients that send all of a body first those that wait for a permission, and
// those whose body never comes or makes no sense.
TEST(RequestHandlerMixin, RefusesWhatTheHandlerLacks) {
   TestServer server;
   server.Start(MakeRef<HandlerWithoutPut>().Get());
   // The chunk size 30D40 below is 200000 in hexadecimal, so it must change together with this
   // length.
   std::string const body(200'000, 'x');
   for (std::string const& rest : std::vector<std::string>{
           "\r\n",
           "Content-Length: 200000\r\n\r\n" + body,
           "Transfer-Encoding: chunked\r\n\r\n30D40\r\n" + body + "\r\n0\r\n\r\n",
           "Expect: 100-continue\r\nContent-Length: 5000\r\n\r\n",
           "Content-Length: 5\r\n\r\n",
           "Transfer-Encoding: chunked\r\n\r\nno size\r\n",
        }) {
      // The path holds an escaped line feed, which the log must show as \x0a instead of breaking
      // its line.
      EXPECT_THAT(server.Ask("PUT /a%0ab HTTP/1.1\r\n" + rest),
                  StartsWith("HTTP/1.1 400 Bad Request\r\n"))
         << rest.substr(0, 40);
   }
   // The log is what End returns, so it can be checked only after all requests are done.
   std::string const log = server.End();
   EXPECT_THAT(log, HasSubstr("HTTP Transaction failed"));
   EXPECT_THAT(log, HasSubstr("UnimplementedRequestHandler: HTTP method PUT not supported "
                              "for URI /a\\x0ab\n"));
}
