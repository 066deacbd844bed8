/*
 * Sends hand-written request bytes to a running server over client connections and compares the
 * answer text, or the error, with what is expected. Each test starts its server with a handler of
 * its own or with Echo, which reads the body in a blocking loop or, for the path /async, through
 * AsyncEcho. Apart from the contents of answers, the tests watch whether a connection goes on or
 * ends, because that shows if the server has found the end of a request where it should.
 */
#include <thread>
#include <vector>

#include <tavrik/http/responseCode.h>

#include "http/httpSvc/testServer.h"

namespace Tavrik::Http {

// Without a line end, find gives npos and substr returns the whole text, so an empty response has
// an empty status.
static std::string StatusOf(std::string const& response) {
   return response.substr(0, response.find("\r\n"));
}

static std::string BodyOf(std::string const& response) {
   // "no answer" keeps a response without a complete head apart from one whose body is empty. The
   // 4 skips the line end and the empty line behind the head.
   size_t const end = response.find("\r\n\r\n");
   return end == std::string::npos ? "no answer" : response.substr(end + 4);
}

// No length is set here. For a text that fits in a block, Complete sends the head and text
// together, and the head gets the number of bytes counted so far as its Content-Length.
static void Answer(Response* response, std::string const& text) {
   if (!text.empty()) response->Write(text.data(), int(text.size()));
   response->Complete();
}

// What a handler sees of a head, whatever its client's manners are.
TEST(HttpRequest, ReadsTheHead) {
   TestServer server;
   server.Start([](Request* request, Response* response) {
      // The dashes stay where the request has no such field or login, so "missing" looks different
      // from "empty".
      std::string field = "-", user = "-", password = "-";
      request->GetHeader("x-field", field);
      request->GetAuthorization(user, password);
      Answer(response, request->GetPath() + '|' + std::to_string(request->GetHttpVersion()) + '|' +
                          field + '|' + user + '|' + password);
   });
   // Escapes are decoded in the path and in the query alike. 272 stands for HTTP/1.1, and 256 for
   // HTTP/1.0 and for lines without a version. "GETTER /" counts as GET with the path "TER". A
   // folded field loses its line break but keeps the two blanks, hence "a  b". The login is split
   // at its first colon, so the password can be "p:q", and "basic" in small letters gives no
   // login.
   for (auto const& [head, seen] : std::vector<std::pair<std::string, std::string>>{
           {"GET /a%20b?c=%31 HTTP/1.1\r\nX-Field: 1\r\nConnection: close\r\n\r\n",
            "/a b?c=1|272|1|-|-"},
           {"GET /old\r\n\r\n", "/old|256|-|-|-"},
           {"GETTER /\n  \r\n", "TER|256|-|-|-"},
           {"POST / HTTP/1.0\nX-Field: bare\nContent-Length: 2\n\nxx", "/|256|bare|-|-"},
           {"PUT / HTTP/1.0\r\nX-Field: a\r\n  b\r\nAuthorization: Basic dTpwOnE=\r\n\r\n",
            "/|256|a  b|u|p:q"},
           {"GET / HTTP/1.0\r\nAuthorization: basic dTpw\r\n\r\n", "/|256|-|-|-"}}) {
      EXPECT_EQ(BodyOf(server.Ask(head)), seen) << head;
   }
}

// What makes no sense gets its answer, although the client has sent more than we read.
TEST(HttpRequest, RefusesHeads) {
   TestServer server;
   server.Start([](Request*, Response* response) { Answer(response, "served"); });
   std::string const start = "GET / HTTP/1.0\r\nX: ", end = "\r\n\r\n";
   // The size is that of the entire request: start has 19 bytes and end has 4, so padding(10240)
   // gives 10217 times 'x'. Exactly 10240 bytes are served, one more is refused.
   auto const padding = [&](size_t size) {
      return std::string(size - start.size() - end.size(), 'x');
   };
   // The text in next ends the head and puts a complete second request behind it, where the body
   // would be.
   std::string const post = "POST / HTTP/1.1\r\n", next = "\r\n\r\nGET / HTTP/1.0\r\n\r\n";
   // The string with the zero byte needs its length of 17, or it would end at that byte.
   // 18446744073709551621 is 2^64 + 5, which would pass as 5 if the sum wrapped around. A "*"
   // leaves the body's wording open.
   for (auto const& [request, status, body] :
        std::vector<std::tuple<std::string, std::string, std::string>>{
           {start + padding(10240) + end, "200 OK", "served"},
           {start + padding(10241) + end, "400 Bad Request", "Header not parsed"},
           {start + padding(20000) + end, "400 Bad Request", "Header not parsed"},
           {std::string("GET /\0 HTTP/1.1\r\n", 17), "400 Bad Request", "invalid value 0 "},
           {"\r\nGET / HTTP/1.1\r\n\r\n", "501 Not Implemented", ""},
           {"get / HTTP/1.1\r\n\r\n", "501 Not Implemented", ""},
           {"CONNECT a:1 HTTP/1.1\r\n\r\n", "501 Not Implemented", ""},
           {post + "Content-Length: 12x" + next, "400 Bad Request", "*"},
           {post + "Content-Length: -1" + next, "400 Bad Request", "*"},
           {post + "Content-Length: 18446744073709551621" + next, "400 Bad Request", "*"},
           {post + "Content-Length: 0\r\nContent-Length: 30" + next, "400 Bad Request", "*"},
           {post + "Transfer-Encoding: gzip, chunked" + next, "400 Bad Request", "*"}}) {
      std::string const response = server.Ask(request);
      EXPECT_EQ(StatusOf(response), "HTTP/1.1 " + status) << request.substr(0, 80);
      // BodyOf returns everything behind the first head, so the status line of a second answer
      // would show up in it.
      EXPECT_EQ(BodyOf(response).find("HTTP/"), std::string::npos) << "served the body";
      if (body != "*") {
         EXPECT_EQ(BodyOf(response), body);
      }
   }
   // The Date line changes from run to run and is cut out: the status line takes 30 bytes with its
   // line end, and the date line behind it 37.
   EXPECT_EQ(server.Ask("OPTIONS / HTTP/1.1\r\n\r\n").erase(30, 37),
             "HTTP/1.1 501 Not Implemented\r\nConnection: close\r\nContent-Type: text/plain\r\n"
             "Content-Length: 0\r\n\r\n");
}

namespace {

// Answers with the body that it has read, piece by piece, or with what went wrong.
class AsyncEcho : public ObjectImpl {
public:
   AsyncEcho(Request* request, Response* response) : _request(request), _response(response) {}
   // Echo gives up its own Ref as soon as this returns, so a pending read must keep the object
   // alive through the functor. The buffer is a member because it is filled after the return.
   void Read() {
      _request->AsyncRead(_buffer, sizeof(_buffer), MakeFunctor(this, &AsyncEcho::Done));
   }

private:
   // Called once for each read: with an error, with 0 at the end of the body, or with the number
   // of bytes now in the buffer. Nothing is written before the end, so SendError still finds the
   // head unsent.
   void Done(Request*, Exception* error, unsigned int count) {
      if (error) return _response->SendError(ResponseCode::BadRequest, error->what());
      if (count == 0) return Answer(_response.Get(), _text);
      _text.append(_buffer, count);
      Read();
   }

   Ref<Request> const _request;
   Ref<Response> const _response;
   std::string _text;
   char _buffer[7];
};

void Echo(Request* request, Response* response) {
   if (request->GetPath() == "/async") return MakeRef<AsyncEcho>(request, response)->Read();
   std::string text;
   char buffer[7];
   // Read marks the end with a negative count, unlike AsyncRead with its 0. Its exceptions leave
   // the handler, and the server has to turn them into an answer. With 7 bytes at a time, "hello
   // world!" takes at least two reads.
   for (int count; (count = request->Read(buffer, sizeof(buffer))) >= 0;)
      text.append(buffer, count);
   Answer(response, text);
}

}

// Both ways to read find the same data and the same end, however the bytes arrive; and the
// connection goes on only when everybody else finds that end too.
TEST(HttpRequest, ReadsTheBody) {
   TestServer server;
   server.Start(Echo);
   std::string const sized = "Content-Length: 10\r\n\r\n",
                     chunked = "Transfer-Encoding: Chunked\r\n\r\n";
   // KEEPS: a second request on the same connection is served. CLOSES: nothing comes behind the
   // answer but the end of the connection.
   enum { KEEPS, CLOSES };
   // Chunk sizes are hexadecimal: "b" announces the 11 bytes of "hello world", and "001" one more.
   // 10000000000000005 is 2^64 + 5 and must not be taken for the 5 bytes of "hello". Bare line
   // feeds, a length next to chunks and a lone carriage return in a trailer still give the right
   // echo, but cost the connection.
   for (auto const& [body, echo, end] : std::vector<std::tuple<std::string, std::string, int>>{
           {"Content-Length: 0\r\n\r\n", "", KEEPS},
           {sized + "0123456789", "0123456789", KEEPS},
           {"Transfer-Encoding: identity\r\n" + sized + "0123456789", "0123456789", CLOSES},
           {chunked + "0\r\n\r\n", "", KEEPS},
           {chunked + "b;x=y\r\nhello world\r\n001\r\n!\r\n0\r\nTrailer: 1\r\n\r\n", "hello world!",
            KEEPS},
           {chunked + "5\nhello\n0\n\n", "hello", CLOSES},
           {chunked + "5\r\nhello\r\n0\r\nTrailer: 1\r2\r\n\r\n", "hello", CLOSES},
           {"Content-Length: 3\r\n" + chunked + "5\r\nhello\r\n0\r\n\r\n", "hello", CLOSES},
           {chunked + "1g\r\n", "Malformed chunk size", CLOSES},
           {chunked + "10000000000000005\r\nhello\r\n0\r\n\r\n", "Chunk too large", CLOSES},
           {chunked + "5;" + std::string(600, 'x'), "Chunk line or trailer too long", CLOSES}}) {
      for (std::string const path : {"/sync", "/async"}) {
         for (bool const slow : {false, true}) {
            SCOPED_TRACE(path + (slow ? " slow " : " ") + body);
            TestClient client = server.Connect();
            std::string const request = "POST " + path + " HTTP/1.1\r\n" + body;
            int one = 1;
            // Otherwise the system may gather the single bytes of the slow runs into larger
            // packets, and the server would not see the body in small parts.
            setsockopt(client.GetSocket(), IPPROTO_TCP, 1 /* TCP_NODELAY */, &one, sizeof(one));
            if (slow)
               for (char c : request) client.Send({&c, 1});
            else
               client.Send(request);
            EXPECT_EQ(BodyOf(client.ReadResponse()), echo);
            if (end == CLOSES)
               EXPECT_EQ(client.ReadToEnd(), "");
            else
               EXPECT_EQ(StatusOf(client.Ask("GET / HTTP/1.1\r\n\r\n")), "HTTP/1.1 200 OK");
         }
      }
   }
}

// A handler that checks the size must not be told a length that the chunks don't keep to.
TEST(HttpRequest, ChunksHaveNoLength) {
   TestServer server;
   server.Start([](Request* request, Response* response) {
      // The request announces 5 and is chunked as well; the chunks win, and the handler sees -1,
      // the value for an unknown length.
      Answer(response, std::to_string(request->GetContentLength()));
   });
   EXPECT_EQ(BodyOf(server.Ask("POST / HTTP/1.1\r\nContent-Length: 5\r\n"
                               "Transfer-Encoding: chunked\r\n\r\n0\r\n\r\n")),
             "-1");
}

// A handler must never take half an upload for the whole.
TEST(HttpRequest, ReportsATruncatedBody) {
   TestServer server;
   server.Start(Echo);
   for (std::string const path : {"/sync", "/async"}) {
      for (std::string const body :
           {"Content-Length: 10\r\n\r\nhello", "Content-Length: 10\r\n\r\n",
            "Transfer-Encoding: chunked\r\n\r\n5\r\nhel",
            "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n"}) {
         TestClient client = server.Connect();
         client.Send("POST " + path + " HTTP/1.1\r\n" + body);
         // Ends only the sending direction: the server sees the end of the stream, and the client
         // can still read the answer.
         shutdown(client.GetSocket(), SHUT_WR);
         std::string const response = client.ReadToEnd();
         EXPECT_EQ(response.find("200 OK"), std::string::npos) << path << body;
         // Here Done answers with the error's own text, so the wording can be checked. For /sync
         // it is enough that no 200 goes out.
         if (path == "/async") {
            EXPECT_EQ(BodyOf(response), "The HTTP client closed the stream prematurely.") << body;
         }
      }
   }
}

// Else the handler would hold up the application's end, with the thread in Run at worst.
TEST(HttpRequest, TheEndOfTheThreadPoolEndsARead) {
   TestServer server;
   System::Gate reading;
   std::string outcome;
   // The first read gets the one byte that the client sends. The second waits for a byte that was
   // announced but never comes, so only the end of the server can finish it.
   server.Start([&](Request* request, Response*) {
      char byte;
      request->Read(&byte, 1);
      reading.Open();
      try {
         request->Read(&byte, 1);
      } catch (Exception const& error) {
         outcome = error.what();
      }
   });
   TestClient client = server.Connect();
   client.Send("POST / HTTP/1.1\r\nContent-Length: 2\r\n\r\nx");
   reading.Pass();
   // The outcome is read without a lock right after this, so End must not return before the
   // handler has.
   server.End();
   EXPECT_EQ(outcome, "Operation was canceled");
}

// The body's author must not choose the next request on a connection that others share.
TEST(HttpRequest, AnUnreadBodyIsNotTheNextRequest) {
   TestServer server;
   server.Start([](Request* request, Response* response) {
      // Unlike SendError, the challenge leaves keep-alive alone, so the next request can come on
      // this connection.
      if (request->GetPath() == "/login") return response->SendBasicAuthChallenge("here");
      Answer(response, request->GetPath());
   });
   std::string const smuggled = "GET /smuggled HTTP/1.1\r\n\r\n";
   std::string const post = " HTTP/1.1\r\nContent-Length: ";
   for (std::string const path : {"/login", "/x"}) {
      // It has arrived whole: skipped.
      std::string const length = std::to_string(smuggled.size());
      // The announced length is the 26 bytes of the smuggled text, so the request for /next begins
      // right behind it.
      std::string response = server.Ask("POST " + path + post + length + "\r\n\r\n" + smuggled +
                                        "GET /next HTTP/1.1\r\nConnection: close\r\n\r\n");
      EXPECT_EQ(response.find("/smuggled"), std::string::npos);
      EXPECT_TRUE(response.ends_with("\r\n\r\n/next")) << response;
      // Part of it is still under way: the connection ends, and the head says so.
      TestClient client = server.Connect();
      // Of 1000 announced bytes only 26 come. ReadToEnd returns because the server closes the
      // connection without waiting for the others.
      client.Send("POST " + path + post + "1000\r\n\r\n" + smuggled);
      response = client.ReadToEnd();
      EXPECT_NE(response.find("Connection: close"), std::string::npos);
      EXPECT_EQ(response.find("/smuggled"), std::string::npos);
   }
}

// Some clients send an empty line behind a body. It arrives when it likes.
TEST(HttpRequest, AnEmptyLineMayFollowABody) {
   TestServer server;
   server.Start(Echo);
   TestClient client = server.Connect();
   std::string const body(20000, 'x');
   for (std::string const path : {"/sync", "/async"}) {
      client.Send("POST " + path + " HTTP/1.1\r\nContent-Length: 20000\r\n\r\n" + body + "\r\n");
      EXPECT_EQ(BodyOf(client.ReadResponse()), body) << path;
   }
   // The empty line is torn apart: its "\r" comes with the first request and its "\n" in front of
   // the second. At the start of a connection an empty line gets 501 instead, see RefusesHeads.
   for (char const* request : {"GET / HTTP/1.1\r\n\r\n\r", "\nGET / HTTP/1.1\r\n\r\n"})
      EXPECT_NE(client.Ask(request).find("Connection: Keep-Alive"), std::string::npos) << request;
}

// What others on the way take for a part of this request must not be served as the next one.
TEST(HttpRequest, OddLinesInTheHeadEndTheConnection) {
   TestServer server;
   server.Start([](Request* request, Response* response) { Answer(response, request->GetPath()); });
   // Each text ends the head of the first request in an odd way. The colon in the path behind it
   // lets that request line pass for a header field as well, if somebody sees the head go on.
   for (std::string const end :
        {"\r\n \r\n", "\n\n", "\r\n\n", "\n\r\n", "\r\n\tContent-Length: 99\r\n\r\n",
         "\rContent-Length: 30\r\n\r\n", "\r\nTransfer-Encoding: identity\r\n\r\n",
         "\r\nContent-Length:\r\n\r\n", "\r\nContent-Length: +\r\n\r\n",
         "\r\nContent-Length: -0\r\n\r\n", "\r\nContent-Length 30\r\n\r\n",
         "\r\nContent-Length : 30\r\n\r\n", "\r\n\vContent-Length: 30\r\n\r\n",
         "\r\nContent-Length: 30\f\r\n\r\n", "\r\nContent-Length: \r30\r\n\r\n",
         "\r\nTransfer-Encoding : chunked\r\n\r\n0\r\n\r\n",
         "\r\nTransfer-Encoding: \vchunked\r\n\r\n0\r\n\r\n"}) {
      std::string const response =
         server.Ask("GET /x HTTP/1.1\r\nX: y" + end + "GET /smuggled?a:b HTTP/1.1\r\n\r\n");
      // The path is the last thing received, so there was no second answer.
      EXPECT_TRUE(response.ends_with("\r\n\r\n/x")) << response;
      EXPECT_NE(response.find("Connection: close"), std::string::npos);
   }
}

// Clients that don't wait for answers get them all, in order.
TEST(HttpRequest, ServesWhatWasSentAhead) {
   TestServer server;
   server.Start(Echo);
   std::string requests, answers;
   for (int i = 0; i < 1000; i++) {
      std::string const body = std::to_string(i) + ' ';
      // Bodies are "0 ", "1 " and so on; the blank keeps 1 and 2 apart from 12, so a lost or
      // swapped answer shows.
      requests += "POST /async HTTP/1.1\r\nContent-Length: " + std::to_string(body.size()) +
                  "\r\n\r\n" + body + (i % 3 ? "" : "\r\n");  // some clients add an empty line
      answers += body;
   }
   TestClient client = server.Connect();
   // Sending needs its own thread: if the server stops reading while its answers pile up, a client
   // that sends everything first would wait forever.
   std::thread sender([&] { client.Send(requests); });
   std::string received;
   for (int i = 0; i < 1000; i++) received += BodyOf(client.ReadResponse());
   sender.join();
   EXPECT_EQ(received, answers);
}

}
