/*
 * Writes files into a scratch directory, asks a running server for them and compares the raw text
 * of the responses, or the log that the server's End returns, with what is expected. The fixture
 * starts the server on a handler that maps "/" and "/other" to two directories. A test adds its
 * files after that, so the handler has to find them when the request comes. Get sends a single
 * HTTP/1.0 request, while tests about several requests on one connection hold a client of their
 * own.
 */
#include <tavrik/http/documentHandler.h>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "http/httpSvc/testServer.h"
#include "lib/misc/scratchDirectory.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Serves the directory "docs"; "/other" leads to another one.
class DocumentHandlerTest : public testing::Test {
protected:
   void SetUp() override {
      for (char const* name : {"docs/empty", "docs/pages", "other"})
         std::filesystem::create_directories(files / name);
      // The last argument receives the handler. The fixture keeps it, so that tests can register
      // callbacks while the server is running.
      CreateHTTPDocRequestHandler({{"/", files / "docs"}, {"/other", files / "other"}},
                                  {{"log", "text/x-log"}}, handler);
      server.Start(handler.Get());
   }

   // The path goes out exactly as given, so a test can send escapes, queries and dots that a
   // client library would tidy up.
   std::string Get(std::string const& path) const {
      return server.Ask("GET " + path + " HTTP/1.0\r\n\r\n");
   }

   // Members are destroyed in reverse order, so the directory outlives the server that reads from
   // it.
   Lib::ScratchDirectory files;
   TestServer server;
   Ref<RequestHandler> handler;
};

TEST_F(DocumentHandlerTest, AnswersWithTheFileThatThePathNames) {
   files.Write("secret.txt", "secret");
   files.Write("docs/hello.txt", "hello");
   files.Write("docs/LOUD.TXT", "loud");
   files.Write("docs/README", "no type");
   files.Write("docs/secret.conf", "secret");
   files.Write("docs/new.log", "lines");
   files.Write("docs/nothing.txt", "");
   files.Write("docs/pages/index.html", "index");
   files.Write("docs/pages/other", "not this one");
   files.Write("other/hello.txt", "other");
   struct Case {
      char const *path, *status, *type, *body;
   };
   // Surplus ".." stop at the root: "/../../hello.txt" finds docs/hello.txt, but "/../secret.txt"
   // means docs/secret.txt, which doesn't exist. A query counts as part of a file's name. If the
   // path were cut at the zero byte of "/secret.conf%00.txt", a file of unknown type would go out
   // as text.
   for (auto const& [path, status, type, body] : std::vector<Case>{
           {"/hello.txt", "200 OK", "text/plain", "hello"},
           {"//./pages/../hello.txt", "200 OK", "text/plain", "hello"},
           {"/../../hello.txt", "200 OK", "text/plain", "hello"},
           {"/LOUD.TXT", "200 OK", "text/plain", "loud"},
           {"/new.log", "200 OK", "text/x-log", "lines"},
           {"/nothing.txt", "200 OK", "text/plain", ""},
           {"/pages/", "200 OK", "text/html", "index"},
           {"/pages", "200 OK", "text/html", "index"},
           {"/other/hello.txt", "200 OK", "text/plain", "other"},
           {"/pages/other/hello.txt", "404 Not Found", "text/plain", ""},
           {"/empty", "403 Forbidden", "text/plain", ""},
           {"/README", "404 Not Found", "text/plain", ""},
           {"/hello.txt?new", "404 Not Found", "text/plain", ""},
           {"/pages?/../hello.txt", "404 Not Found", "text/plain", ""},
           {"/../secret.txt", "404 Not Found", "text/plain", ""},
           {"/%2e%2e/secret.txt", "404 Not Found", "text/plain", ""},
           {"/secret.conf%00.txt", "404 Not Found", "text/plain", ""},
        }) {
      SCOPED_TRACE(path);
      std::string const response = Get(path);
      EXPECT_THAT(response, StartsWith("HTTP/1.1 " + std::string(status)));
      EXPECT_THAT(response, HasSubstr("\r\nContent-Type: " + std::string(type) + "\r\n"));
      // For an empty body this demands that nothing follows the head, so the contents of a secret
      // file would fail the case.
      EXPECT_THAT(response, EndsWith("\r\n\r\n" + std::string(body)));
   }
}

// Opening a pipe would hold the thread until somebody writes into it.
TEST_F(DocumentHandlerTest, PipesAreEmpty) {
   // The extension is a known one, so the request isn't refused before the pipe itself is looked
   // at.
   ASSERT_EQ(mkfifo((files / "docs/pipe.txt").c_str(), 0600), 0);
   EXPECT_THAT(Get("/pipe.txt"), HasSubstr("200 OK"));
}

// What one request leaves behind would be the next one's answer.
TEST_F(DocumentHandlerTest, AnswersOneRequestAfterTheOther) {
   files.Write("docs/hello.txt", "hello");
   TestClient client = server.Connect();
   for (char const* request :
        {"GET /hello.txt HTTP/1.1\r\n\r\n", "HEAD /hello.txt HTTP/1.1\r\n\r\n",
         "GET /hello.txt HTTP/1.1\r\nContent-Length: 4\r\n\r\nbody",
         "GET /hello.txt HTTP/1.1\r\n\r\n"}) {
      // The third request has a body that the handler has no use for. If its four bytes stayed in
      // the stream, the fourth request would begin with "body".
      std::string const response = client.Ask(request);
      EXPECT_THAT(response, HasSubstr("\r\nContent-Length: 5\r\n"));
      // A HEAD request, recognized by its first letter, gets the same length of 5 but nothing
      // after the head.
      EXPECT_THAT(response, EndsWith(*request == 'H' ? "\r\n\r\n" : "\r\n\r\nhello"));
   }
   EXPECT_THAT(client.Ask("PUT /hello.txt HTTP/1.1\r\n\r\n"), HasSubstr("400 Bad Request"));
   EXPECT_THAT(server.End(), Not(HasSubstr("error")));
}

// The length has been announced: the client must neither wait for more nor take the rest for the
// next response.
TEST_F(DocumentHandlerTest, FilesMayChangeWhileTheyAreSent) {
   constexpr size_t kSize = 50'000'000;  // more than all buffers on the way
   std::string const path = files.Write("docs/large.txt", "");
   // In the first round the file grows by 1000 bytes during the answer, in the second it shrinks
   // from 50,000,000 to 1000.
   for (size_t newSize : {kSize + 1000, size_t(1000)}) {
      std::filesystem::resize_file(path, kSize);
      TestClient client = server.Connect();
      client.Send("GET /large.txt HTTP/1.1\r\n\r\n");
      EXPECT_THAT(client.ReadHead(), HasSubstr("Content-Length: 50000000\r\n"));
      std::filesystem::resize_file(path, newSize);
      if (newSize > kSize) {
         EXPECT_EQ(client.ReadBody(kSize).size(), kSize);
         // Bytes beyond the announced length would stand in front of this status line.
         EXPECT_THAT(client.Ask("HEAD /large.txt HTTP/1.1\r\n\r\n"), StartsWith("HTTP/1.1 200"));
      } else {
         // The announced length can't be reached any more, so the server has to end the
         // connection. Otherwise this read would go on waiting.
         EXPECT_LT(client.ReadToEnd().size(), kSize);
      }
   }
}

// Whoever asks for much and reads nothing must not keep others out, and gets it all in the end.
TEST_F(DocumentHandlerTest, SlowClientsHoldNoWorkers) {
   std::string large;
   // Running numbers differ from place to place, so a lost or repeated piece shows up in the
   // comparison.
   for (int i = 0; large.size() < 20'000'000; i++) large += std::to_string(i) + '\n';
   files.Write("docs/large.txt", large);
   files.Write("docs/small.txt", "small");
   std::vector<TestClient> slow;
   for (int i = 0; i < 100; i++) {
      slow.push_back(server.Connect());
      slow.back().Send("GET /large.txt HTTP/1.1\r\n\r\n");
      EXPECT_THAT(slow.back().ReadHead(), StartsWith("HTTP/1.1 200"));
   }
   EXPECT_THAT(Get("/small.txt"), EndsWith("small"));
   // A plain comparison keeps a failure from printing both texts of 20 MB.
   EXPECT_TRUE(slow[50].ReadBody(large.size()) == large);
   EXPECT_THAT(slow[50].Ask("GET /small.txt HTTP/1.1\r\n\r\n"), EndsWith("small"));
}

TEST_F(DocumentHandlerTest, CallbacksTakePrecedence) {
   files.Write("docs/time.txt", "file");
   auto const answer = [](std::string const& text) {
      // The inner function holds a copy, because the string behind the reference is gone when the
      // registration returns.
      return [text](Request*, Response* response) {
         response->Write(text.data(), text.size());
         response->Complete();
      };
   };
   EXPECT_THROW(handler->RegisterURIHandler("/time.txt", {}), InvalidArgumentException);
   handler->RegisterURIHandler("/time.txt", answer("first"));
   // A path that is taken keeps its first callback, and the second registration is ignored without
   // an exception.
   handler->RegisterURIHandler("/time.txt", answer("second"));
   // Unlike files, callbacks are found without regard to case or query.
   EXPECT_THAT(Get("/Time.txt?zone=utc"), EndsWith("first"));
   handler->UnregisterURIHandler("/time.txt");
   // The file answers again, so the second callback wasn't waiting behind the first.
   EXPECT_THAT(Get("/time.txt"), EndsWith("file"));
}

// With a body the answer begins in a completion of the thread pool, to which a failure is a panic.
TEST_F(DocumentHandlerTest, ClientsCannotCausePanics) {
   handler->RegisterURIHandler("/fail", [](Request*, Response*) { throw Exception("failed"); });
   EXPECT_EQ(server.Ask("GET /fail HTTP/1.1\r\nContent-Length: 4\r\n\r\nbody"), "");
   std::string const log = server.End();
   EXPECT_THAT(log, HasSubstr("HTTP Transaction failed, closing connection"));
   EXPECT_THAT(log, Not(HasSubstr("panic")));
}

TEST_F(DocumentHandlerTest, ClientsCannotForgeLogLines) {
   // The extension is all that follows the last dot, here with a line break in it. The log must
   // show that break as \x0a, or the rest would look like an entry of its own.
   files.Write("docs/a.b\nerror 'App'] forged", "");
   Get("/a.b%0aerror%20'App']%20forged");
   EXPECT_THAT(server.End(), HasSubstr("Unknown file extension: b\\x0aerror 'App'] forged\n"));
}

}
