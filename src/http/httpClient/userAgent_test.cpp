/*
 * Tests the HTTP client against scripted servers that play the peer, mostly through a test agent
 * with a pool of its own. The tests compare what the caller gets with what the server recorded and
 * how many connections it accepted, which tells whether a connection was reused. Variables that
 * functors write to on worker threads are declared before the ScopedPool, so that they outlive its
 * threads. Ending the pool before the last check lets late calls show up, and gives back the
 * logged text that some tests search.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <latch>
#include <random>

#include "http/httpClient/testAgent.h"

namespace Tavrik::Http {

using System::ScopedPool;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

static std::string const kAgentLine = "User-Agent: Zarvel-client/4.0.0\r\n";

// Leaves the request unanswered but the connection open, until the client closes it.
static void Silence(PeerConnection& peer) {
   peer.ReadToEnd();
}

// The refused sends in between must put nothing on the wire: the server's record holds just the
// three good requests, and all of them came over one connection.
TEST(HttpClient, SendsExactlyTheRequest) {
   ScopedPool threads;
   PeerRecord requests;
   ScriptedServer server(AnswerOk(&requests));
   TestAgent agent(server.port);
   EXPECT_EQ(agent.Ask(NewRequest("/a?b")), "ok");

   // Makes 50003 bytes, the number expected in Content-Length below. The different ending would
   // show a body that was cut or joined wrongly.
   std::string const body = std::string(50000, 'x') + "end";
   Ref<ClientRequest> const post = NewRequest("/", body);
   post->SetHeader("a", "1");
   post->SetHeader("Host", "mine");
   // Even a send that finds no server uses the request up, and the agent turns it down until it is
   // rewound.
   EXPECT_THAT(TestAgent(1).Ask(post), HasSubstr("Connection refused"));
   EXPECT_EQ(agent.Ask(post), "!Invalid argument") << "half of it would have been sent";
   post->Rewind();
   EXPECT_EQ(agent.Ask(post), "ok");
   // Once sent, the body is fixed, but after a Rewind the header fields can still change, as the
   // third recorded request shows.
   EXPECT_THROW(post->Write("x", 1), IOException);
   EXPECT_EQ(agent.Ask(post), "!Invalid argument");
   post->Rewind();
   post->SetHeader("a", "2");
   EXPECT_EQ(agent.Ask(post), "ok");

   Ref<ClientRequest> head;
   CreateHttpRequest(HttpMethod::Head, "/", head);
   EXPECT_EQ(agent.Ask(head), "!Not Supported");
   // This thread isn't enlisted in the pool, which a sender has to be.
   std::thread([&] { EXPECT_EQ(agent.Ask(), "!Wrong Thread"); }).join();

   // Host is the agent's and not "mine", because the agent sets the field again for each send.
   std::string const start =
      "POST / HTTP/1.1\r\n" + kAgentLine + "Content-Length: 50003\r\nHost: 127.0.0.1\r\n";
   EXPECT_THAT(requests.Get(),
               ElementsAre("GET /a?b HTTP/1.1\r\n" + kAgentLine + "Host: 127.0.0.1\r\n\r\n",
                           start + "a: 1\r\n\r\n" + body, start + "a: 2\r\n\r\n" + body));
   EXPECT_EQ(server.CountAccepted(), 1);
}

// Outside text must add neither fields nor a second request.
TEST(HttpClient, NoTextBreaksOutOfItsLine) {
   Ref<ClientRequest> const request = NewRequest();
   // The zero byte needs the constructor with a count, since a string made from a literal would
   // end before it.
   for (std::string const& text : {std::string("a\rb"), std::string("a\nb"), std::string(1, 0)}) {
      EXPECT_THROW(NewRequest(text), InvalidArgumentException);
      EXPECT_THROW(request->SetHeader(text, "value"), InvalidArgumentException);
      EXPECT_THROW(request->SetHeader("Name", text), InvalidArgumentException);
   }
   // The request was made before these two calls and still follows them, so version and agent line
   // are settled no earlier than the reading. The refused fields have left no trace in it.
   SetUserAgentHeader("User-Agent: mine\r\n");
   SetHttpVersion("HTTP/1.0");
   EXPECT_EQ(ReadAll(*request), "GET / HTTP/1.0\r\nUser-Agent: mine\r\n\r\n");
   // Both settings outlive the test, and later tests expect the default agent line and version.
   SetUserAgentHeader(nullptr);
   SetHttpVersion(nullptr);
}

// However the bytes arrive, an answer has one outcome, and the next request never meets its rest.
TEST(WordSizeHttpClient, ReadsAnswers) {
   // What becomes of the first connection. With REUSED the second request travels on it too. With
   // NOT_REUSED the server keeps its end open, so it is the client that must give the connection
   // up. With SERVER_CLOSES the script returns right after the answer, which is how truncated
   // answers are made.
   enum End { REUSED, NOT_REUSED, SERVER_CLOSES };
   struct Case {
      std::string answer, outcome;
      End end;
   };
   std::string const ok = "HTTP/1.1 200 OK\r\n", five = "Content-Length: 5\r\n\r\nhello",
                     chunked = ok + "Transfer-Encoding: chunked\r\n\r\n",
                     hello = "\r\nhello\r\n0\r\n\r\n", large(70000, 'x'),
                     badSize = "!Invalid chunk size.";
   // Makes a head of exactly `size` bytes, blank line included. "X: " and its line end add 5
   // bytes, which make up for the 5 of "hello" that five.size() counts although they belong to the
   // body. So 16384 is the longest head accepted, and 16385 is too big.
   auto const headOf = [&](size_t size) {
      return ok + "X: " + std::string(size - ok.size() - five.size(), 'x') + "\r\n" + five;
   };
   // Groups: answers that leave the connection reusable, good ones that don't, malformed or
   // truncated chunks and bodies, and bad heads. Chunk sizes are hexadecimal: 11170 is 70000. The
   // sizes 100000002 (hexadecimal) and 4294967298 (decimal) are both 2^32 + 2, so a length cut to
   // 32 bits would be 2 and would wrongly accept "he" as the whole. The endless size line is 2 +
   // 16382 = 16384 bytes long, the endless trailer 3 + 10237 = 10240.
   std::vector<Case> const cases = {
      {"HTTP/1.1 404 Gone\r\n" + five, "hello", REUSED},
      {ok + "Content-Length: 70000\r\n\r\n" + large, large, REUSED},
      {chunked + "5\r\nhello\r\n0\r\nX: y\r\n\r\n", "hello", REUSED},
      {chunked + "11170;a=b\r\n" + large + "\r\n \t5\t" + hello, large + "hello", REUSED},
      {"HTTP/1.0 200 OK\r\nConnection: keep-alive\r\n" + five, "hello", REUSED},
      {headOf(16384), "hello", REUSED},

      {"HTTP/1.0 200 OK\r\n" + five, "hello", NOT_REUSED},
      {ok + "Connection: Close\r\n" + five, "hello", NOT_REUSED},
      {ok + "Content-Length: 70000\r\n\r\n" + large + kOkAnswer, large, NOT_REUSED},
      {ok + "Content-Length: 9\r\nTransfer-Encoding: chunked\r\n\r\n5" + hello, "hello",
       NOT_REUSED},
      {ok + "Content-Length: 5\r\n\nhello", "hello", NOT_REUSED},
      {ok + "Content-Length: 0\r\n\r\n", "<0>", NOT_REUSED},
      {"HTTP/1.1 204 No Content\r\n\r\n", "<0>", NOT_REUSED},
      {"HTTP/1.1 304 Not Modified\r\nContent-Length: 99\r\n\r\n", "<0>", NOT_REUSED},
      {ok + "\r\nhello", "hello<0>", SERVER_CLOSES},

      {chunked + "-2" + hello, badSize, NOT_REUSED},
      {chunked + "0x5" + hello, badSize, NOT_REUSED},
      {chunked + "fffffffffffffffe" + hello, badSize, NOT_REUSED},
      {chunked + "5\nhello", badSize, NOT_REUSED},
      {chunked + "5;" + std::string(16382, 'x'), "!Cannot find chunk size.", NOT_REUSED},
      {chunked + "3\r\nabcXY", "!Chunk terminals absent.", NOT_REUSED},
      {chunked + "0\r\nX: " + std::string(10237, 'x'), "!The trailer is too long.", NOT_REUSED},
      {chunked + "5", "!While determining chunk size, truncated HTTP response.", SERVER_CLOSES},
      {chunked + "100000002\r\nhe", "!While reading chunk, a truncated HTTP response was received.",
       SERVER_CLOSES},
      {chunked + "2\r\nhe\r", "!While reading chunk terminal, truncated HTTP response.",
       SERVER_CLOSES},
      {chunked + "0\r\n", "!While reading last chunk, received truncated HTTP response",
       SERVER_CLOSES},
      {ok + "Content-Length: 4294967298\r\n\r\nhe", "!A truncated HTTP response was received.",
       SERVER_CLOSES},

      {headOf(16385), "!Header was too big", NOT_REUSED},
      {ok + std::string(1, 0), "!Invalid value 0", NOT_REUSED},
      {ok + "Content-Length: 4\r\n" + five, "!Contradicting values of Content-Length", NOT_REUSED},
      {"HTTP/1.1 200 OK\n\n", "!status not found", NOT_REUSED},
      {"HTTP/1.1 299 Odd\r\n\r\n", "!Object not found", NOT_REUSED},
      {"\r\n\r\n" + ok + five, "!Object not found", NOT_REUSED},
      {"", "!Remote server closed connection after 0 response bytes read", SERVER_CLOSES},
   };
   ScopedPool threads;
   for (Case const& each : cases) {
      // Sending byte by byte lets a read end at any place in the answer, such as between the two
      // characters of a line end. Answers over 200 bytes go out in one piece only.
      for (bool const slowly : {false, true}) {
         if (slowly && each.answer.size() > 200) continue;
         SCOPED_TRACE((slowly ? "slowly: " : "") + each.answer.substr(0, 100));
         ScriptedServer server([&](PeerConnection& peer) {
            // The first connection gets the case's answer once. Whatever follows, on it or on a
            // later connection, is answered with "ok", so the second Ask succeeds in each case and
            // the count of connections tells which way it went.
            if (peer.number == 0) {
               peer.ReadRequest();
               // The cast is needed because both branches of the conditional must be void if one
               // is.
               slowly ? peer.SendByteByByte(each.answer) : void(peer.Send(each.answer));
               if (each.end == SERVER_CLOSES) return;
            }
            AnswerOk()(peer);
         });
         TestAgent agent(server.port);
         EXPECT_EQ(agent.Ask(), each.outcome);
         EXPECT_EQ(agent.Ask(), "ok");
         EXPECT_EQ(server.CountAccepted(), each.end == REUSED ? 1 : 2);
      }
   }
}

// The surplus is a status line of 17 bytes, a cookie line of 22 and a blank line of 2, which makes
// the 41 in the log. The log may quote its first line but not the cookie.
TEST(HttpClient, SurplusBytesEndTheConnectionAndStayOutOfTheLog) {
   ScopedPool threads;
   Service::GetDefaultLogger()->SetLevel(Service::Logger::trivia);
   ScriptedServer server([](PeerConnection& peer) {
      while (!peer.ReadRequest().empty())
         peer.Send(kOkAnswer + std::string("HTTP/1.1 200 OK\r\nSet-Cookie: a=secret\r\n\r\n"));
   });
   TestAgent agent(server.port);
   EXPECT_EQ(agent.Ask(), "ok");
   // Waits for the client to drop the connection by itself; the test neither closes the agent nor
   // sends again.
   EXPECT_TRUE(server.AwaitEnded(1));
   EXPECT_THAT(threads.End(), AllOf(HasSubstr("41 bytes, beginning with HTTP/1.1 200 OK"),
                                    Not(HasSubstr("secret"))));
}

TEST(HttpClient, ClosingInTheMiddleOfTheBodyEndsTheConnection) {
   ScopedPool threads;
   ScriptedServer server(AnswerOk());
   Ref<ClientResponse> response;
   // The agent is a temporary that is gone after this statement, so the response has to work
   // without it.
   TestAgent(server.port)->SendRequest(NewRequest().Get(), response);
   std::string length;
   EXPECT_TRUE(response->GetHeader("content-LENGTH", length) && length == "2");
   // The two bytes of the body are still unread. The connection can't serve another request with
   // them in the way, so it has to end instead of going back to the pool.
   response->Close();
   EXPECT_TRUE(server.AwaitEnded(1));
   EXPECT_EQ(Outcome([&] { return ReadAll(*response); }),
             "!Cannot read - GetState() == BAD_STREAM");
   EXPECT_THAT(threads.End(), HasSubstr("Closing Response processing in unexpected state: 3"));
}

TEST(HttpClient, ReturnsCookies) {
   ScopedPool threads;
   PeerRecord requests;
   // The script answers one request and returns, so each Ask gets a new connection and peer.number
   // counts the requests from 0. The first request has no cookie to send, the second returns the
   // first answer's, and the third shows that a=2 has replaced a=1 and that b came along.
   ScriptedServer server([&](PeerConnection& peer) {
      requests.Add(peer.ReadRequest());
      peer.Send(std::string("HTTP/1.1 204 None\r\nSet-Cookie: ") +
                (peer.number == 0 ? "a=1; Path=/x; Secure" : "a=2\r\nSet-Cookie: b=3") +
                "\r\n\r\n");
   });
   TestAgent agent(server.port);
   for (int i = 0; i < 3; i++) agent.Ask();
   EXPECT_THAT(requests.Get(),
               ElementsAre(Not(HasSubstr("Cookie")), HasSubstr("\nCookie: a=\"1\"; $Path=/x\r\n"),
                           HasSubstr("\nCookie: a=\"2\"; $Path=/; b=\"3\"; $Path=/\r\n")));
}

TEST(HttpClient, ATimedWaitEndsTheSend) {
   std::atomic<int> calls = 0;
   std::latch called(1);
   ScopedPool threads;
   ScriptedServer server(Silence);
   TestAgent agent(server.port);
   Ref<System::ScheduledItem> item;
   agent->AsyncSendRequest(
      NewRequest().Get(),
      [&](Exception* error, ClientResponse* response, System::ScheduledItem*) {
         EXPECT_TRUE(dynamic_cast<TimeoutException*>(error) && !response);
         if (++calls == 1) called.count_down();
      },
      item);
   Ref<ClientResponse> response;
   // A limit of -2 is an invalid argument while the send is still running. In the loop below,
   // 20000 microseconds run out and end the send; from then on each wait reports that outcome
   // whatever its limit, -2 included.
   EXPECT_THROW(agent->TimedWaitSendRequest(item.Get(), -2, response), InvalidArgumentException);
   for (int64_t const limit : {20000, -1, -2})
      EXPECT_THROW(agent->TimedWaitSendRequest(item.Get(), limit, response), TimeoutException);
   // False, because there is nothing left to cancel after the timeout.
   EXPECT_FALSE(item->Cancel());
   EXPECT_TRUE(server.AwaitEnded(1));
   // Makes sure of the first call of the functor; ending the pool then leaves no worker that could
   // make a second one unnoticed.
   called.wait();
   threads.End();
   EXPECT_EQ(calls, 1);
}

TEST(HttpClient, ARefusedConnectionReachesTheFunctorOnAWorker) {
   std::promise<std::string> outcome;
   ScopedPool threads;
   TestAgent agent(1);
   Ref<System::ScheduledItem> item;
   agent->AsyncSendRequest(
      NewRequest().Get(),
      [&, caller = std::this_thread::get_id()](Exception* error, auto*, auto*) {
         // The functor must not run inside AsyncSendRequest on the caller's thread, where it could
         // meet locks that the caller holds.
         EXPECT_NE(std::this_thread::get_id(), caller);
         outcome.set_value(error->what());
      },
      item);
   EXPECT_THAT(outcome.get_future().get(), HasSubstr("Connection refused"));
}

// Cancels 500 sends at varying moments, so that the cancellation meets them while they connect,
// write, read or have ended. Whatever the moment, the functor runs once and no connection stays
// behind.
TEST(HttpClient, CancelledSendsEndOnceAndLeaveNothing) {
   constexpr int kSends = 500;
   std::vector<std::atomic<int>> calls(kSends);
   std::latch called(kSends);
   ScopedPool threads;
   ScriptedServer server(AnswerOk());
   TestAgent agent(server.port);
   std::minstd_rand random;
   for (std::atomic<int>& count : calls) {
      Ref<System::ScheduledItem> item;
      agent->AsyncSendRequest(
         NewRequest().Get(),
         [&](Exception*, ClientResponse* response, auto*) {
            // The response is null if the send was cancelled or failed. Otherwise the functor
            // reads the body to its end.
            EXPECT_TRUE(!response || ReadAll(*response) == "ok");
            if (response) response->Close();
            // Counts down for the first call only, since a latch must not go below zero. A second
            // call is left for the check at the end.
            if (++count == 1) called.count_down();
         },
         item);
      // About a quarter of the sends, those that draw 0 to 50, are cancelled at once, and the
      // others after 51 to 199 microseconds. The generator has its default seed, so each run draws
      // the same pauses.
      if (int const pause = random() % 200; pause > 50) usleep(pause);
      bool const isCancelled = item->Cancel();
      Ref<ClientResponse> response;
      // Cancel's result and the wait must agree: true means that the wait throws, false that the
      // send had its outcome already. The comma makes the lambda return an empty text when nothing
      // is thrown.
      EXPECT_EQ(Outcome([&] { return agent->WaitSendRequest(item.Get(), response), ""; }),
                isCancelled ? "!Operation was canceled" : "");
   }
   called.wait();
   agent->Close();
   EXPECT_EQ(agent.Ask(), "ok");  // on a new connection, so the server has accepted all others
   agent->Close();
   // Each connection the server ever accepted must have ended, including those whose send was
   // cancelled while connecting.
   EXPECT_TRUE(server.AwaitEnded(server.CountAccepted()));
   threads.End();
   for (std::atomic<int> const& count : calls) ASSERT_EQ(count, 1);
}

// Sixteen threads send 60 requests each through a pool with a capacity of 8, while the main thread
// keeps purging it. No request may fail or get another's answer.
TEST(HttpClient, ThreadsShareAnAgentThatIsBeingClosed) {
   ScopedPool threads;
   ScriptedServer server([](PeerConnection& peer) {
      // Echoes the six characters after "GET /". Names run from 100100 to 115159, so they have six
      // digits and differ from each other, and a mixed-up answer is noticed.
      for (std::string request; !(request = peer.ReadRequest()).empty();)
         peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\n" + request.substr(5, 6));
   });
   TestAgent agent(LocalSpec(server.port), 8);
   std::latch done(16);
   std::vector<std::jthread> senders;
   for (int sender = 100; sender < 116; sender++) {
      senders.emplace_back([&, sender] {
         // Sending needs an enlisted thread. It leaves the pool again before it counts down, so
         // none is still enlisted when the main thread goes on to end the pool.
         threads->EnlistThisThread();
         for (int i = 100; i < 160; i++) {
            std::string const name = std::to_string(sender * 1000 + i);
            EXPECT_EQ(agent.Ask(NewRequest('/' + name)), name);
         }
         threads->DelistThisThread();
         done.count_down();
      });
   }
   for (; !done.try_wait(); usleep(500)) agent->Close();
}

// Else the waiting thread would hold up the application's end.
TEST(HttpClient, TheEndOfTheThreadPoolEndsAWait) {
   char const canceled[] = "!Operation was canceled";
   for (std::string const path : {"/", "/body"}) {
      ScopedPool threads;
      ScriptedServer server([&](PeerConnection& peer) {
         // For "/body" one byte of two arrives, so SendRequest succeeds and the read waits. For
         // "/" the shutdown comes while the client waits for a head, and SendRequest itself
         // throws.
         if (peer.ReadHead().starts_with("GET /body"))
            peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\no");
         else
            threads->RequestShutdown();
         peer.ReadToEnd();
      });
      EXPECT_EQ(Outcome([&] {
                   Ref<ClientResponse> response;
                   TestAgent(server.port)->SendRequest(NewRequest(path).Get(), response);
                   threads->RequestShutdown();
                   return ReadAll(*response);
                }),
                canceled);
   }
   ScopedPool threads;
   System::Gate over;
   ScriptedServer deaf([&](PeerConnection& peer) {
      peer.ReadHead();
      threads->RequestShutdown();
      // Keeps the connection open without reading on. If the script returned, the client would see
      // a broken connection instead of the shutdown.
      over.Pass();
   });
   // 32 MiB are more than the buffers between the two take, so the client gets stuck writing.
   EXPECT_EQ(TestAgent(deaf.port).Ask(NewRequest("/", std::string(32 << 20, 'x'))), canceled);
   over.Open();
}

namespace {

// Its first connection can't be written to; the second takes as long as the test likes.
class StalePool : public ObjectImpl, public virtual HttpConnectionPool {
public:
   explicit StalePool(ConnectionSpec* deaf) : _deaf(deaf) {}

   // The first call ignores `spec` and connects to the deaf server; the exchange makes sure that
   // this happens once. A later call reports that the retry has begun, and then holds it up until
   // the test opens `connected`.
   void GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) override {
      if (_deaf) {
         GetDefaultConnectionPool()->GetConnection(std::exchange(_deaf, nullptr), out);
         char end;
         // Reading the end of the stream proves that the server has closed it, so the client's
         // first write fails for certain and not just if the timing is right.
         EXPECT_EQ(out->Read(&end, 1), 0);
         return;
      }
      retrying.Open();
      connected.Pass();
      GetDefaultConnectionPool()->GetConnection(spec, out);
   }
   void ReturnConnection(System::Stream*) override {}
   // A plain int will do: the test reads it after passing `retrying`, which is opened after the
   // purge.
   void PurgeConnections(ConnectionSpec*) override { purges++; }
   void GetBindingInfo(ConnectionSpec*, std::type_info const&, Ref<System::BindingInfo>&,
                       Ref<System::BindingInfo>&) override {}

   System::Gate retrying, connected;
   int purges = 0;

private:
   ConnectionSpec* _deaf;
};

}

TEST(HttpClient, RetriesAFailedFirstWriteAndCanBeCancelledMeanwhile) {
   ScopedPool threads;
   // The process number keeps test runs at the same time from using the same path.
   std::string const path = testing::TempDir() + "deaf" + std::to_string(getpid());
   ScriptedServer deaf(path, [](PeerConnection&) {});
   Ref<ConnectionSpec> deafSpec;
   CreateNamedPipeConnectionSpec(path, deafSpec);
   for (bool const cancel : {false, true}) {
      PeerRecord requests;
      ScriptedServer server(AnswerOk(&requests));
      auto const pool = MakeRef<StalePool>(deafSpec.Get());
      Ref<UserAgent> agent;
      CreateHttpUserAgent(LocalSpec(server.port).Get(), nullptr, pool.Get(), agent);
      Ref<System::ScheduledItem> item;
      // The functor may be empty when the caller waits on the item instead.
      agent->AsyncSendRequest(NewRequest("/", "hello").Get(), {}, item);
      pool->retrying.Pass();
      // The failed write must have purged the pool before the retry asks for a connection, or it
      // could get another stale one.
      EXPECT_EQ(pool->purges, 1);
      EXPECT_TRUE(!cancel || item->Cancel());
      pool->connected.Open();
      EXPECT_EQ(Outcome([&] {
                   Ref<ClientResponse> response;
                   agent->WaitSendRequest(item.Get(), response);
                   return ReadAll(*response);
                }),
                cancel ? "!Operation was canceled" : "ok");
      if (cancel) {
         // The second connection is still made after the cancellation, but it is closed without a
         // request being written to it.
         EXPECT_TRUE(server.AwaitEnded(1));
         EXPECT_THAT(requests.Get(), ElementsAre());
      } else {
         EXPECT_THAT(requests.Get(), ElementsAre(testing::EndsWith("\r\n\r\nhello")));
      }
   }
}

}
