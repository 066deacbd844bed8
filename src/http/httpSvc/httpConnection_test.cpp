/*
 * Drives whole exchanges through a running server, with handlers that answer late, twice over,
 * from other threads or not at all, and clients that are slow, silent or gone. What a test can see
 * is the text that reaches the client, the server's log, the time-outs set on a stream and the
 * number of open descriptors. A server must be started with its handler before clients connect,
 * and whatever a handler or a pending read refers to is declared before the server, so that it is
 * destroyed later. The tests named Soak wait for real time-outs or repeat their work many times.
 */
#include <sched.h>

#include <filesystem>
#include <mutex>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/http/documentHandler.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/system/threadPool.h>

#include "app/session/testSession.h"
#include "http/httpSvc/httpSvcImpl.h"
#include "http/httpSvc/testServer.h"
#include "lib/misc/scratchDirectory.h"
#include "posix/socket/genericSocket.h"

namespace Tavrik::Http {

// Writes the text as one block and ends the response. Handlers call it directly, or from another
// thread while they hold a reference to the response.
static void Answer(Response* response, std::string const& text) {
   response->SetContentType("text/plain", {});
   response->Write(text.data(), int(text.size()));
   response->Complete();
}

// Whatever a handler does, its client isn't left waiting, and the next one is served.
TEST(HttpExchange, EndsWithTheLastReference) {
   Ref<Request> kept;
   Ref<Response> unanswered;
   char buffer[10];
   TestServer server;
   server.Start([&](Request* request, Response* response) {
      std::string const path = request->GetPath();
      if (path == "/throws") throw Exception("no");
      if (path == "/throws anything") throw std::runtime_error("no");
      if (path == "/throws later") {
         // With this reference kept, the exchange can't end because nobody holds it any more. The
         // exception itself has to close the stream.
         unanswered.Reset(response);
         request->AsyncRead(
            buffer, 0, [](Request*, Exception*, unsigned int) { throw std::runtime_error("no"); });
      }
      if (path == "/closes") {
         // These bytes haven't gone out yet when Close gives the answer up, so the client is
         // expected to get nothing at all.
         response->Write("lost", 4);
         response->Close();
      }
      if (path == "/reads on") {
         // The body is announced but doesn't come, so this read is still waiting when the answer
         // is given.
         request->AsyncRead(buffer, sizeof(buffer), [](Request*, Exception*, unsigned int) {});
         Answer(response, "early");
      }
      if (path == "/keeps the request") {
         kept.Reset(request);
         Answer(response, "kept");
      }
      if (path == "/answers and throws") {
         Answer(response, "answered");
         throw Exception("no");
      }
      if (path == "/") Answer(response, "served");
   });
   // The clients announce five bytes and don't send them, which leaves any read of the body
   // unfinished.
   std::string const post = " HTTP/1.1\r\nContent-Length: 5\r\n\r\n";
   // A plus sign arrives as a space, so "/throws+anything" reaches the branch for "/throws
   // anything". "/forgets" matches no branch, and its handler returns without an answer.
   for (auto const& [path, answer] :
        std::vector<std::pair<std::string, std::string>>{{"/forgets", ""},
                                                         {"/throws", ""},
                                                         {"/throws+anything", ""},
                                                         {"/throws+later", ""},
                                                         {"/closes", ""},
                                                         {"/reads+on", "early"},
                                                         {"/keeps+the+request", "kept"}}) {
      for (int i = 0; i < 3; i++) {
         std::string const response = server.Ask("POST " + path + post);
         // Every text ends with an empty one, so the second condition is what demands an empty
         // response where no answer is expected.
         EXPECT_TRUE(response.ends_with(answer) && response.empty() == answer.empty()) << path;
      }
      EXPECT_TRUE(server.Ask("GET / HTTP/1.0\r\n\r\n").ends_with("served"));
   }
   // The reference keeps the connection out of the pool. Otherwise it would have been reset, or
   // would carry another request by now.
   EXPECT_EQ(kept->GetPath(), "/keeps the request");
   kept = nullptr;

   // The stream may carry the next request by the time the handler throws.
   TestClient client = server.Connect();
   // The answer has already decided what becomes of the stream, so the exception must not close
   // it. If it did, a later request on this connection would fail.
   for (int i = 0; i < 100; i++)
      EXPECT_TRUE(client.Ask("GET /answers+and+throws HTTP/1.1\r\n\r\n").ends_with("answered"));
}

// Its client may have sent the next request by then.
TEST(HttpExchange, MayEndOnAnyThread) {
   std::string const body(2'000'000, 'x'), get = "GET / HTTP/1.1\r\n\r\n";
   std::mutex lock;  // the next request may come before the thread has its place
   std::thread answering;
   TestServer server;
   server.Start([&](Request*, Response* response) {
      std::lock_guard const guard(lock);
      // Assigning to a thread that hasn't been joined would end the program.
      if (answering.joinable()) answering.join();
      response->SetContentLength(body.size());
      // The handler returns at once, and this reference alone carries the response over to the
      // thread.
      answering = std::thread([&body, held = Ref(response)] { Answer(held.Get(), body); });
   });
   TestClient client = server.Connect();
   for (int i = 0; i < 10; i++) {
      client.Send(get);
      // Odd rounds send two requests in a row, so the second may already have been read when the
      // first is answered. The loop below then reads two responses.
      if (i % 2) client.Send(get);
      for (int answer = 0; answer <= i % 2; answer++)
         EXPECT_TRUE(client.ReadResponse().ends_with("\r\n\r\n" + body));
   }
   EXPECT_TRUE(server.Ask("GET / HTTP/1.0\r\n\r\n").ends_with("\r\n\r\n" + body));
   answering.join();
   // The answering thread isn't one of the pool and can't wait for the client's next request. That
   // has to be handed over to the pool.
   EXPECT_EQ(server.End().find("Wrong Thread"), std::string::npos);
}

// Clients that send half of something, or don't take the end of their answer, cost no thread.
TEST(HttpExchange, HalfRequestsAndCompletedAnswersHoldNoWorkers) {
   char buffer[100];
   std::string const large(5000000, 'x');
   TestServer server(
      System::Settings{{"tavrik/http/readTimeoutMs", "-1"}, {"tavrik/http/writeTimeoutMs", "-1"}});
   server.Start([&](Request* request, Response* response) {
      if (request->GetPath() == "/") return Answer(response, "served");
      if (request->GetPath() == "/large") {
         Answer(response, large);
         response->Close();  // too late to cut the answer off
         // The answer is complete by now, though most of it may still be on its way. Neither the
         // call above nor this exception may cut it short.
         throw Exception("no");
      }
      // The callback holds the response, so the exchange stays open as long as the read waits for
      // a body that isn't sent.
      request->AsyncRead(buffer, sizeof(buffer),
                         [held = Ref<Response>(response)](Request*, Exception*, unsigned int) {});
   });
   std::vector<TestClient> slow;
   for (int i = 0; i < 100; i++) {
      slow.push_back(server.Connect());
      // Odd clients stop in the middle of the head, even ones before the body.
      slow.back().Send(i % 2 ? "GET / HT" : "POST /body HTTP/1.1\r\nContent-Length: 5\r\n\r\n");
   }
   // These need to know the length first, so the answer goes out in one piece.
   std::vector<TestClient> unread;
   for (int i = 0; i < 30; i++) {
      unread.push_back(server.Connect());
      unread.back().Send("GET /large HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n");
   }
   EXPECT_TRUE(server.Ask("GET / HTTP/1.0\r\n\r\n").ends_with("served"));
   // The first client reads two answers and asks a third time, so it has one left to read in the
   // loop below, like the others.
   for (int i = 0; i < 2; i++) {
      EXPECT_TRUE(unread[0].ReadResponse().ends_with("\r\n\r\n" + large));
      unread[0].Send("GET /large HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n");
   }
   for (TestClient& client : unread) EXPECT_TRUE(client.ReadResponse().ends_with(large));
   // Completes "GET / HT" from above. The other half of the head is still remembered after all the
   // requests in between.
   slow[1].Send("TP/1.0\r\n\r\n");
   EXPECT_TRUE(slow[1].ReadToEnd().ends_with("served"));
}

// The session's time-outs are for those who have logged in, and connections are used again.
TEST(HttpExchange, ASessionEndsWithItsExchange) {
   // Records the time-outs instead of applying them, so the test can compare what the exchange has
   // asked for.
   struct WatchedStream : System::GenericStreamPosix {
      using GenericStreamPosix::GenericStreamPosix;
      void SetReadTimeout(int64_t microseconds) override { readTimeout = microseconds; }
      void SetWriteTimeout(int64_t microseconds) override { writeTimeout = microseconds; }
      std::atomic<int64_t> readTimeout = 0, writeTimeout = 0;
   };
   auto const session = MakeRef<TestSession>();
   session->SetAuthData(MakeRef<TestSessionObject>().Get());
   // The addresses are only compared. A single one after four requests shows that the same
   // connection was taken from the pool again.
   std::set<Response*> used;
   TestServer server;
   server.Start([&](Request* request, Response* response) {
      used.insert(response);
      // The exchange before may have had a session, and nothing of it may be left in the reused
      // response.
      EXPECT_EQ(response->GetSession(), nullptr);
      if (request->GetPath() == "/session") response->SetSession(session.Get());
      if (request->GetPath() == "/patient") response->UseAuthenticatedTimeout();
      Answer(response, "served");
   });
   // Each processor keeps a connection of its own for reuse.
   cpu_set_t here = {};
   CPU_SET(sched_getcpu(), &here);
   cpu_set_t allowed;
   ASSERT_EQ(sched_getaffinity(0, sizeof(allowed), &allowed), 0);
   ASSERT_EQ(sched_setaffinity(0, sizeof(here), &here), 0);
   // A failed assertion returns from the test, and the processors are given back even then.
   Finally const release([&] { sched_setaffinity(0, sizeof(allowed), &allowed); });

   // In microseconds: 45 seconds and 30 minutes.
   constexpr int64_t kUsual = 45'000'000, kLong = 1'800'000'000;
   // The usual time-outs are expected again after each of the longer ones, so none may be carried
   // over. "/patient" lengthens the writing alone, as there is no session.
   for (auto const& [path, reading, writing] :
        std::vector<std::tuple<std::string, int64_t, int64_t>>{{"/session", -1, kLong},
                                                               {"/", kUsual, kUsual},
                                                               {"/patient", kUsual, kLong},
                                                               {"/", kUsual, kUsual}}) {
      SCOPED_TRACE(path);
      System::SocketPair pair;
      std::string const request = "GET " + path + " HTTP/1.1\r\n\r\n";
      // The whole request lies in the socket before the service gets the stream. The exchange can
      // then run within the call below, on the thread that is bound to one processor.
      ASSERT_GT(write(pair.ends[0], request.data(), request.size()), 0);
      // The stream gets a duplicate, so closing it leaves the pair's own descriptor open.
      auto const stream = MakeRef<WatchedStream>(System::SOCKET_UNIX, dup(pair.ends[1]));
      dynamic_cast<HttpSvcImpl&>(*server.service).PendingRequest(stream.Get(), nullptr, 0);
      // Whatever lies below -1 counts as -1 here.
      EXPECT_EQ(std::max<int64_t>(stream->readTimeout, -1), reading);
      EXPECT_EQ(stream->writeTimeout, writing);
      stream->Close();
   }
   EXPECT_EQ(used.size(), 1);
}

// A client takes as long as one read may, however many pieces its head arrives in.
TEST(SoakHttpExchange, AHeadHasOneDeadline) {
   TestServer server(System::Settings{{"tavrik/http/readTimeoutMs", "6000"}});
   server.Start([](Request*, Response* response) { Answer(response, "served"); });
   TestClient client = server.Connect();
   auto const start = std::chrono::steady_clock::now();
   client.Send("GET / HTTP/1.1\r\nX: ");
   // A byte arrives every half second, so a time-out that began anew with each read would never
   // strike. Without the flag, sending into a closed connection would raise a signal instead of
   // returning an error.
   while (send(client.GetSocket(), "x", 1, MSG_NOSIGNAL) == 1 &&
          std::chrono::steady_clock::now() - start < std::chrono::seconds(30))
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
   // Far more than the 6 seconds allowed, but less than the 30 after which the loop gives up by
   // itself.
   EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
   EXPECT_EQ(client.ReadToEnd(), "");
}

// However large an answer is that goes out as a whole, its client need not take all of it within
// one write's time.
TEST(SoakHttpExchange, LargeAnswersHaveTime) {
   std::string const large(40 << 20, 'x');
   TestServer server(System::Settings{{"tavrik/http/writeTimeoutMs", "6000"}});
   server.Start([&](Request*, Response* response) { Answer(response, large); });
   TestClient client = server.Connect();
   client.Send("GET / HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n");
   client.ReadHead();
   size_t received = 0;
   // One MiB every half second makes about 20 seconds for 40 MiB, more than three times the limit
   // for one write.
   while (size_t const count = client.ReadBody(1 << 20).size()) {
      received += count;
      // The connection stays open for another request, so one more read would wait for bytes that
      // don't come.
      if (received == large.size()) break;
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
   }
   EXPECT_EQ(received, large.size());
}

// The handler need not wait for the read that it has started. A client that is still sending must
// get the answer, not a broken connection.
TEST(SoakHttpExchange, AnEarlyAnswerReachesClientsThatAreSending) {
   std::string body(100000, 'x');
   TestServer server;
   server.Start([&](Request* request, Response* response) {
      request->AsyncRead(body.data(), 1, [](Request*, Exception*, unsigned int) {});
      response->SendError(ResponseCode::RequestEntityTooLarge);
   });
   TestClient client = server.Connect();
   // None of the announced million bytes has been sent when the handler refuses them. Closing a
   // socket while such bytes arrive can make the system reset the connection, and the client may
   // then lose the answer.
   client.Send("POST / HTTP/1.1\r\nContent-Length: 1000000\r\n\r\n");
   EXPECT_TRUE(client.ReadHead().starts_with("HTTP/1.1 413"));
   for (int i = 0; i < 3; i++) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      client.Send("x");
   }
}

// Sockets and files. Workers that have waited keep a descriptor of their own: that's none of these.
static int CountDescriptors() {
   // The iterator's own descriptor is counted too, but in every count, so comparisons aren't
   // affected. An entry that vanishes meanwhile gives an empty name and no exception.
   int count = 0;
   std::error_code gone;
   for (auto const& entry : std::filesystem::directory_iterator("/proc/self/fd"))
      count += !std::filesystem::read_symlink(entry, gone).string().starts_with("anon_inode");
   return count;
}

// Clients that leave in the middle cost nothing that lasts.
TEST(SoakHttpExchange, ResetsLeaveNothingBehind) {
   std::string const large(5000000, 'x');
   TestServer server;
   server.Start([&](Request*, Response* response) { Answer(response, large); });
   // Whatever the first request opens for good is open before the descriptors are counted.
   EXPECT_GT(server.Ask("GET / HTTP/1.0\r\n\r\n").size(), large.size());
   int const before = CountDescriptors();
   for (int round = 0; round < 100; round++) {
      std::vector<TestClient> clients;
      for (int i = 0; i < 10; i++) {
         clients.push_back(server.Connect());
         clients.back().Send("GET / HTTP/1.1\r\n\r\n");
      }
      for (TestClient& client : clients) {
         client.ReadHead();
         client.SetRude();
      }
   }
   EXPECT_GT(server.Ask("GET / HTTP/1.0\r\n\r\n").size(), large.size());
   // The server learns only by and by that its clients have left, so it gets up to 5 seconds.
   for (int i = 0; i < 100 && CountDescriptors() > before; i++)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_LE(CountDescriptors(), before);
}

// Nobody else would end an answer that no worker waits for.
TEST(SoakHttpExchange, ClientsThatNeverReadAreLetGo) {
   Lib::ScratchDirectory files;
   // Enlarging an empty file gives 50,000,000 zero bytes without writing them.
   std::filesystem::resize_file(files.Write("large.txt", ""), 50'000'000);
   Ref<RequestHandler> documents;
   TestServer server(System::Settings{{"tavrik/http/writeTimeoutMs", "6000"}});
   CreateHTTPDocRequestHandler(files.Path(), {}, documents);
   server.Start(documents.Get());
   // The clients have their sockets before the count is taken, so what is added later belongs to
   // the server.
   std::vector<TestClient> clients(100);
   int const before = CountDescriptors();
   EXPECT_GT(server.Ask("GET /large.txt HTTP/1.0\r\n\r\n").size(), 50'000'000);
   for (TestClient& client : clients) {
      client.Connect(server.port);
      client.Send("GET /large.txt HTTP/1.1\r\n\r\n");
      client.ReadHead();
   }
   // Each of the 100 unfinished answers holds two descriptors, the server's socket and the open
   // file.
   EXPECT_GE(CountDescriptors(), before + 200);
   // Up to 20 seconds, since the limit of 6 seconds for a write has to pass first. The clients
   // stay connected, so it is the server that must let go.
   for (int i = 0; i < 400 && CountDescriptors() > before; i++)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_LE(CountDescriptors(), before);
   for (TestClient& client : clients) EXPECT_LT(client.ReadToEnd().size(), 50'000'000);
}

// Whether a client keeps up, lags behind, sends ahead or leaves: nobody gets a part of another's
// answer, and nothing stays behind.
TEST(SoakHttpExchange, FastAndSlowReadersGetTheirOwnAnswers) {
   // Makes texts such as "file0file1file2", in which a gap, a repetition or a piece of the other
   // answer is noticed.
   auto const makeText = [](char const* word) {
      std::string text;
      for (int i = 0; text.size() < 3'000'000; i++) text += word + std::to_string(i);
      return text;
   };
   std::string const file = makeText("file"), made = makeText("made");
   Lib::ScratchDirectory files;
   files.Write("file.txt", file);
   Ref<RequestHandler> documents;
   TestServer server;
   CreateHTTPDocRequestHandler(files.Path(), {}, documents);
   documents->RegisterURIHandler("/made", [&](Request*, Response* response) {
      // The handler returns before the answer is made. The reference keeps the exchange until the
      // pool has run this item.
      System::GetThreadPool()->ScheduleWorkItem(
         [&made, held = Ref<Response>(response)] { Answer(held.Get(), made); });
   });
   server.Start(documents.Get());
   int const before = CountDescriptors();

   auto const visit = [&](int number) {
      TestClient client;
      int const room = 20000;
      // With little room on the client's side, the server soon has to wait for it. The size is set
      // before connecting, as the window is negotiated then.
      setsockopt(client.GetSocket(), SOL_SOCKET, SO_RCVBUF, &room, sizeof(room));
      client.Connect(server.port);
      // Whoever needs a length gets what was made in one piece.
      std::string const rest = " HTTP/1.1\r\nUser-Agent: Zarvel-client\r\n\r\n";
      // All three requests go out at once, so the later ones are there while the first is still
      // being answered.
      client.Send("GET /file.txt" + rest + "GET /made" + rest + "GET /file.txt" + rest);
      for (std::string const* expected : {&file, &made, &file}) {
         EXPECT_TRUE(client.ReadHead().starts_with("HTTP/1.1 200"));
         for (size_t done = 0; done < expected->size();) {
            std::string const piece =
               client.ReadBody(std::min<size_t>(100'000, expected->size() - done));
            ASSERT_TRUE(!piece.empty() && expected->compare(done, piece.size(), piece) == 0);
            done += piece.size();
            // By the remainder of its number a client keeps up, lags behind or leaves. Number 5
            // leaves after more than 50,000 bytes. The highest that leaves is 47, after 470,000,
            // still within the first answer.
            if (number % 3 == 1) std::this_thread::sleep_for(std::chrono::milliseconds(2));
            if (number % 3 == 2 && done > size_t(number) * 10'000) return;
         }
      }
   };
   std::vector<std::thread> clients;
   for (int i = 0; i < 40; i++)
      clients.emplace_back([&visit, i] {
         // The number grows with the round, so each thread plays all three parts in turn.
         for (int round = 0; round < 10; round++) visit(i + round);
      });
   for (std::thread& client : clients) client.join();
   // Clients that left early may still have answers under way, and these get up to 5 seconds to
   // end.
   for (int i = 0; i < 100 && CountDescriptors() > before; i++)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_LE(CountDescriptors(), before);
}

}
