#include <sys/time.h>

#include <atomic>
#include <ctime>
#include <future>
#include <vector>

#include <gmock/gmock.h>
#include <tavrik/http/cookie.h>
#include <tavrik/http/responseCode.h>

#include "http/httpSvc/responseHeader.h"
#include "http/httpSvc/testServer.h"
#include "posix/socket/testStream.h"

// When not 0, the host's clock shows this time.
static std::atomic<time_t> sTimeOfDay = 0;

extern "C" int gettimeofday(timeval* __restrict now, void* __restrict) noexcept {
   timespec real;
   clock_gettime(CLOCK_REALTIME, &real);
   *now = {sTimeOfDay ? sTimeOfDay.load() : real.tv_sec, real.tv_nsec / 1000};
   return 0;
}

namespace Tavrik::Http {

static void Write(Response* response, size_t size) {
   std::string const data(size, 'x');
   response->Write(data.data(), int(size));
}

// Long runs of body bytes become "<n>"; the date is dropped.
static std::string Shorten(std::string const& response) {
   std::string shortened;
   for (size_t i = 0; i < response.size();) {
      size_t const run = std::min(response.find_first_not_of('x', i), response.size()) - i;
      if (run > 0) shortened += '<' + std::to_string(run) + '>';
      i += run;
      if (i < response.size()) shortened += response[i++];
   }
   size_t date;
   while ((date = shortened.find("Date: ")) != std::string::npos)
      shortened.erase(date, shortened.find("\r\n", date) + 2 - date);
   return shortened;
}

TEST(HttpResponse, DateFollowsAClockThatIsSetBack) {
   ResponseHeader head;
   head.ToString();
   sTimeOfDay = 784111777;
   EXPECT_THAT(head.ToString(), testing::HasSubstr("\r\nDate: Sun, 6 Nov 1994 08:49:37 GMT\r\n"));
}

// The bytes on the wire, for each way to write a body and each kind of client.
TEST(HttpResponse, FramesTheBody) {
   TestHandler::Function serve;
   TestServer server;
   server.Start([&](Request* request, Response* response) { serve(request, response); });

   std::string const ok = "HTTP/1.1 200 OK\r\n", keep = "Connection: Keep-Alive\r\n",
                     close = "Connection: close\r\n", length = "Content-Length: ";
   std::string const http11 = " HTTP/1.1\r\n\r\n", http10 = " HTTP/1.0\r\n\r\n",
                     zarvel = " HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n";
   auto const many = [](Request*, Response* response) {
      for (int i = 0; i < 300; i++) Write(response, 1000);
      response->Complete();
   };
   auto const announced = [](Request*, Response* response) {
      response->SetContentLength(200000);
      Write(response, 200000);
      response->Complete();
   };
   struct Case {
      std::string name, request;
      TestHandler::Function serve;
      std::string response;
   };
   for (Case const& test : std::vector<Case>{
           {"nothing", "GET /" + http11, [](Request*, Response* response) { response->Complete(); },
            ok + keep + length + "0\r\n\r\n"},
           {"small", "GET /" + http11,
            [](Request*, Response* response) {
               Write(response, 3);
               Write(response, 4);
               response->Complete();
            },
            ok + keep + length + "7\r\n\r\n<7>"},
           {"long, in chunks", "GET /" + http11, many,
            ok + keep +
               "Transfer-Encoding: chunked\r\n\r\n18DF0\r\n<101872>\r\n18DF0\r\n<101872>\r\n"
               "17800\r\n<96256>\r\n0\r\n\r\n"},
           {"long, for an old client", "GET /" + http10, many, ok + close + "\r\n<300000>"},
           {"long, for one that needs a length", "GET /" + zarvel, many,
            ok + keep + length + "300000\r\n\r\n<300000>"},
           {"announced", "GET /" + http11, announced,
            ok + keep + length + "200000\r\n\r\n<200000>"},
           {"announced, head only", "HEAD /" + http11, announced,
            ok + keep + length + "200000\r\n\r\n"},
           {"written, head only", "HEAD /" + http11, many, ok + keep + length + "300000\r\n\r\n"},
           {"flushed", "GET /" + http11,
            [](Request*, Response* response) {
               Write(response, 10);
               response->FlushToStream();
               response->Complete();
            },
            ok + keep + "Transfer-Encoding: chunked\r\n\r\nA\r\n<10>\r\n0\r\n\r\n"},
           {"flushed, head only", "HEAD /" + http11,
            [](Request*, Response* response) {
               Write(response, 10);
               response->FlushToStream();
               Write(response, 10);
               response->Complete();
            },
            ok + keep + "Transfer-Encoding: chunked\r\n\r\n"},
           {"a reason of the host's own", "GET /" + http11,
            [](Request*, Response* response) {
               std::string reason = "Fine";
               response->SetStatusCode({299, reason});
               reason = "Gone";
               response->Complete();
            },
            "HTTP/1.1 299 Fine\r\n" + keep + length + "0\r\n\r\n"},
           {"less than announced", "GET /" + http11,
            [](Request*, Response* response) {
               response->SetContentLength(200000);
               Write(response, 150000);
               response->Complete();
            },
            ok + keep + length + "200000\r\n\r\n<150000>"},
           {"error", "GET /" + http11,
            [](Request*, Response* response) {
               response->SetContentLength(200000);
               Write(response, 5);
               response->SendError(ResponseCode::NotFound, "gone");
               response->Complete();
            },
            "HTTP/1.1 404 Not Found\r\n" + close + "Content-Type: te<1>t/plain\r\n" + length +
               "4\r\n\r\ngone"},
           {"redirect with a long head", "GET /" + http11,
            [](Request*, Response* response) { response->SendRedirect(std::string(600, 'x')); },
            "HTTP/1.1 303 See Other\r\n" + close + "Location: <600>\r\n" + length + "0\r\n\r\n"},
           {"challenge after a reset with a length", "GET /" + http11,
            [](Request*, Response* response) {
               response->SetContentLength(9);
               response->SendBasicAuthChallenge("r");
            },
            "HTTP/1.1 401 Unauthorized\r\n" + keep + "WWW-Authenticate: Basic realm=\"r\"\r\n" +
               length + "0\r\n\r\n"},
           {"cookies, and permission to send", "GET /" + http11,
            [](Request*, Response* response) {
               for (std::string const name : {"a", "b"}) {
                  Ref<Cookie> cookie;
                  CreateCookie(name, "1", cookie);
                  response->AddCookie(cookie.Get());
               }
               response->SendContinue();
               response->Complete();
            },
            "HTTP/1.1 100 Continue\r\n\r\n" + ok +
               "Set-Cookie: a=\"1\"; Path=/; \r\nSet-Cookie: b=\"1\"; Path=/; \r\n" + keep +
               length + "0\r\n\r\n"}}) {
      SCOPED_TRACE(test.name);
      serve = test.serve;
      TestClient client = server.Connect();
      client.Send(test.request);
      shutdown(client.GetSocket(), SHUT_WR);  // then the server closes even what it would keep
      EXPECT_EQ(Shorten(client.ReadToEnd()), test.response);
   }
}

// A client must not take the next answer for the rest of this one.
TEST(HttpResponse, AWrongLengthEndsTheConnection) {
   TestServer server;
   server.Start([](Request*, Response* response) {
      response->SetContentLength(200000);
      Write(response, 150000);
      response->Complete();
   });
   EXPECT_TRUE(server.Ask("GET / HTTP/1.1\r\n\r\n").ends_with("x"));
}

// Nothing of what it writes for HEAD is sent, so no write fails.
TEST(HttpResponse, AStreamingHandlerLearnsThatItsClientHasLeft) {
   std::promise<std::string> outcome;
   TestServer server;
   server.Start([&](Request*, Response* response) {
      outcome.set_value(System::Try([&] {
         for (int i = 0; i < 3000; i++) {
            Write(response, 10);
            response->FlushToStream();
            System::GetThisThread()->Sleep(10'000);
         }
      }));
   });
   EXPECT_THAT(server.Connect().Ask("HEAD / HTTP/1.1\r\n\r\n"), testing::HasSubstr("200 OK"));
   EXPECT_EQ(outcome.get_future().get(), "IO error: The client has left.");
}

// What comes too late or makes no sense is refused, and changes nothing on the wire.
TEST(HttpResponse, RefusesWhatTheClientCannotGet) {
   std::promise<std::vector<std::string>> done;
   TestServer server(System::Settings{{"tavrik/http/maxBufferedResponseBytes", "1000"}});
   server.Start([&](Request*, Response* response) {
      std::vector<std::string> results;
      auto const attempt = [&](std::function<void()> const& operation) {
         results.push_back(System::Try(operation));
      };
      attempt([&] { response->SetHeader("A", "b\r\nC: d"); });
      attempt([&] { response->SendRedirect("/\nC: d"); });
      response->Reset();
      Write(response, 1000);
      attempt([&] { Write(response, 1); });
      response->FlushToStream();
      attempt([&] { response->SetHeader("A", "b"); });
      attempt([&] { response->Reset(); });
      attempt([&] { response->SendContinue(); });
      response->Complete();
      response->Complete();
      attempt([&] { Write(response, 1); });
      done.set_value(results);
   });
   std::string const invalid = "Invalid argument", io = "IO error: ";
   std::string const completed =
      io + "response has been send already and completed; cannot write more";

   std::string response = server.Ask("GET / HTTP/1.1\r\n\r\n");
   EXPECT_TRUE(response.ends_with("\r\n\r\n3E9\r\n" + std::string(1001, 'x') + "\r\n0\r\n\r\n"));
   EXPECT_EQ(response.find("C: d"), std::string::npos);
   EXPECT_THAT(done.get_future().get(),
               testing::ElementsAre(
                  invalid, invalid, "ok", io + "Header already sent to client.",
                  io + "Data already transmitted; cannot reset.",
                  io + "Cannot send continue -- not in state where output is valid.", completed));

   done = {};
   response = server.Ask("GET / HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n");
   EXPECT_THAT(done.get_future().get(),
               testing::ElementsAre(invalid, invalid,
                                    io + "Write would exceeded maximum buffered response size",
                                    "ok", "ok", "ok", completed));
}

}
