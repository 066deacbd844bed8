/*
 * Sends answers that don't fit into socket buffers to clients that read late, slowly or not at
 * all. What a handler writes goes through an OutputQueue, which sends what the stream takes, and
 * keeps the rest or lets a thread wait for the client. The tests check from both ends which
 * clients get everything, which are given up, and how long writers are held back. Settings choose
 * the cause that can end a write: the time-out, the crowd of waiting workers or the stop of the
 * application. One test uses a queue directly, without a server.
 */
#include <netinet/tcp.h>
#include <sys/resource.h>

#include <atomic>
#include <future>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <tavrik/system/threadPool.h>

#include "http/httpSvc/outputQueue.h"
#include "http/httpSvc/testHttps.h"
#include "posix/pool/clientWait.h"
#include "posix/socket/testStream.h"
#include "posix/thread/testWait.h"

// Answers that are larger than what sockets hold, and clients that take their time.
namespace Tavrik::Http {
namespace {

using namespace std::chrono_literals;
using System::Settings;
using testing::HasSubstr;

constexpr size_t kLarge = 8'000'000;
std::string const kGet = "GET / HTTP/1.1\r\n\r\n";

void Answer(Response& response, size_t size) {
   // One body for all requests, so that many large answers don't cost the test itself much memory.
   // As Write() reads from it, `size` must not exceed kLarge.
   static std::string const body(kLarge, 'x');
   response.SetContentLength(size);
   response.Write(body.data(), int(size));
}

bool IsWhole(std::string const& response) {
   // With the blank line at 100, a whole response has 8,000,104 bytes: 8,000,104 - 100 - 4 =
   // kLarge. Without a blank line, find() returns npos and the unsigned result wraps around to the
   // size less 3, so an empty response doesn't count as whole.
   return response.size() - response.find("\r\n\r\n") - 4 == kLarge;
}

// Only sends. The clients read nothing until the caller does so, and they are connected for as
// long as the caller keeps the vector.
std::vector<TestClient> Send(TestService const& service, int count, std::string const& request) {
   std::vector<TestClient> clients;
   while (count-- > 0) clients.emplace_back(service.Connect()).Send(request);
   return clients;
}

bool Reaches(std::atomic<int> const& count, int wanted) {
   return Eventually([&] { return count >= wanted; });
}

// One piece may then take as long as it likes, so a client is given up only for its speed in a
// crowd, or when the application ends.
Settings const kNoTimeout = {{"tavrik/http/writeTimeoutMs", "-1"}};

class HttpSlowClients : public OverTcpAndTls {};
INSTANTIATE_TEST_SUITE_P(, HttpSlowClients, testing::Bool(), OverTcpAndTls::Name);

// Serves "/large" and "/small", by a handler or, with "/task" behind that, by a work item.
void AnswerAsAsked(Request* request, Response* response) {
   std::string const path = request->GetPath();
   // The answer may run after the handler has returned, so it holds a reference to the response.
   auto const answer = [size = path.starts_with("/large") ? kLarge : 10,
                        held = Ref<Response>(response)] { Answer(*held, size); };
   if (!path.ends_with("/task")) return answer();
   // A work item has no service above it that would catch the failure of a write, so Try() takes
   // it.
   System::GetThreadPool()->ScheduleWorkItem([answer] { System::Try(answer); });
}

std::string Get(std::string const& path) {
   return "GET " + path + " HTTP/1.1\r\n\r\n";
}

// They are more than half of a group, or the whole of it.
TEST_P(HttpSlowClients, GetEverythingWhileMemoryAllows) {
   TestServer server(Transport(), kNoTimeout);
   server.Start(AnswerAsAsked);
   for (char const* group : {"", "/task"}) {
      SCOPED_TRACE(group);
      auto clients = Send(server, 16, Get(std::string("/large") + group));
      // Gives the large answers time to occupy the workers, so that the small request meets the
      // crowd.
      std::this_thread::sleep_for(700ms);
      EXPECT_THAT(server.Connect().Ask(Get(std::string("/small") + group)), HasSubstr("200 OK"));
      for (TestClient& client : clients) EXPECT_TRUE(IsWhole(client.ReadResponse()));
   }
}

TEST_P(HttpSlowClients, GoWithoutMemoryWhenOthersWait) {
   Settings settings = kNoTimeout;
   // An answer of 8,000,000 bytes can't be charged to a limit of 1000, so a thread has to wait for
   // each client.
   settings["tavrik/http/maxBufferedResponseBytes"] = "1000";
   TestServer server(Transport(), settings);
   server.Start(AnswerAsAsked);
   for (char const* group : {"", "/task"}) {
      SCOPED_TRACE(group);
      auto const clients = Send(server, 24, Get(std::string("/large") + group));
      // None of the 24 clients reads, so a worker gets free for this request only when some of
      // them are given up.
      EXPECT_THAT(server.Connect().Ask(Get(std::string("/small") + group)), HasSubstr("200 OK"));
   }
   std::string const log = server.End();
   EXPECT_THAT(log, HasSubstr("Too many workers wait for slow clients"));
   // One line tells of all the clients that were given up. The exception that ends each writer
   // must not add its own.
   EXPECT_THAT(log, testing::Not(HasSubstr("SlowClientException")));
}

// It must not fill the memory, though there is enough.
TEST_P(HttpSlowClients, HoldTheirWriterBackUntilTheWriteTimeout) {
   std::promise<std::pair<std::string, int>> outcome;
   TestServer server(Transport(), Settings{{"tavrik/http/writeTimeoutMs", "500"}});
   server.Start([&](Request*, Response* response) {
      std::string const megabyte(1'000'000, 'x');
      int written = 0;
      std::string const failure = System::Try([&] {
         // Counts the writes that have returned. The one that throws is not among them.
         for (; written < 50; written++) response->Write(megabyte.data(), int(megabyte.size()));
      });
      outcome.set_value({failure, written});
   });
   auto const clients = Send(server, 1, kGet);
   // Waits until the handler has failed. The client is still connected then and has read nothing.
   auto const [failure, written] = outcome.get_future().get();
   EXPECT_EQ(failure, TimeoutException().what());
   // The handler wanted to write 50 megabytes. Had they all been kept in memory, no write would
   // have failed.
   EXPECT_LT(written, 20);
   EXPECT_THAT(server.End(), HasSubstr("Write timeout after"));
}

// Nobody tries to send what is kept meanwhile, so that time is not the client's.
TEST_P(HttpSlowClients, StayWhenTheHandlerPausesForLongerThanTheWriteTimeout) {
   constexpr int kBlocks = 3, kBlock = 400'000;
   // One worker is always a crowd.
   TestHost const host(
      {{"tavrik/http/writeTimeoutMs", "500"}, {"tavrik/http/buffersize", "400000"}},
      {{"IoMin", "1"}, {"IoMax", "1"}});
   TestService service(&Transport());
   service.Start([](Request*, Response* response) {
      std::string const block(kBlock, 'x');
      response->SetContentLength(kBlocks * kBlock);
      for (int i = 0; i < kBlocks; i++) {
         // What is kept of the last block is now older than the time-out of 500 ms. The next
         // Send() first tries to send it, and when the client takes some, sets `_pieceBegin` to 0,
         // so that the time counts anew.
         if (i > 0) std::this_thread::sleep_for(700ms);
         response->Write(block.data(), kBlock);
      }
   });
   TestClient client;
   // As on a real network, where the server's system buffers less.
   int const buffer = 20'000, segment = 1400;
   // Both options come before the connection is made, because the handshake tells the server the
   // segment size and the scale of the window.
   setsockopt(client.GetSocket(), SOL_SOCKET, SO_RCVBUF, &buffer, sizeof(buffer));
   setsockopt(client.GetSocket(), IPPROTO_TCP, TCP_MAXSEG, &segment, sizeof(segment));
   client.Connect(service.port, &Transport());
   client.Send(kGet);
   client.ReadHead();
   EXPECT_EQ(client.ReadBody(kBlocks * kBlock).size(), kBlocks * kBlock);
}

// Wakes up late from its first wait, as on a machine with too few processors.
class OversleepingStream : public System::GenericStreamPosix {
public:
   using GenericStreamPosix::GenericStreamPosix;
   bool WaitWritable(int64_t microseconds) override {
      bool const isWritable = GenericStreamPosix::WaitWritable(microseconds);
      // exchange() returns the old value, so only the first wait is prolonged. The sleep comes
      // after the real wait, when the client may have emptied the socket long ago. WaitForASlice()
      // must count no more than one slice of it.
      if (!std::exchange(_hasWaited, true)) std::this_thread::sleep_for(1300ms);
      return isWritable;
   }

private:
   bool _hasWaited = false;
};

// The client has read all that there was, and could get no more meanwhile.
TEST(HttpOutputQueue, BlamesNoClientForAThreadThatWakesUpLate) {
   // The other item needs the only worker.
   System::ScopedPool pool({{"TaskMin", "1"}, {"TaskMax", "1"}});
   int ends[2];
   ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
   auto const stream = MakeRef<OversleepingStream>(System::SOCKET_UNIX, ends[0]);
   System::Descriptor const client(ends[1]);
   std::string outcome;
   pool->ScheduleWorkItem([&] {
      // Stays in the pool's queue while the writer runs, which makes the pool crowded.
      pool->ScheduleWorkItem([] {});
      OutputQueue queue;
      queue.ResetStream(stream.Get());
      std::string const body(kLarge, 'x');
      std::string_view const piece = body;
      outcome = System::Try([&] {
         queue.Send({&piece, 1});
         // With a limit of 0 nothing may be kept for later, so this returns only when everything
         // is out, or throws.
         queue.WaitOrKeep(0);
      });
      // Ends the loop below, which reads until the stream is closed.
      stream->Close();
   });
   std::string buffer(65536, ' ');
   while (read(client.Get(), buffer.data(), buffer.size()) > 0) {
   }
   // The item uses variables of this test and sets `outcome`, so it has to be over before that is
   // read.
   pool.End();
   EXPECT_EQ(outcome, "ok");
}

class SoakHttpCrowd : public OverTcpAndTls {};
INSTANTIATE_TEST_SUITE_P(, SoakHttpCrowd, testing::Bool(), OverTcpAndTls::Name);

// Fast clients crowd a group too, and on a busy machine some of them always stand still.
TEST_P(SoakHttpCrowd, ClientsThatPauseAmongFastOnesGetEverything) {
   static constexpr size_t kSize = 20'000'000, kStep = 50'000;
   std::string const body(kSize, 'x');
   TestServer server(Transport());
   server.Start([&](Request*, Response* response) {
      response->SetContentLength(kSize);
      response->Write(body.data(), int(kSize));
   });
   // Declared after the server, so the threads are joined before the server and the body go.
   std::vector<std::jthread> readers;
   for (int i = 0; i < 40; i++)
      readers.emplace_back([client = server.Connect(), pauses = i % 10 == 0]() mutable {
         client.Send(kGet);
         client.ReadHead();
         if (pauses) std::this_thread::sleep_for(1s);
         for (size_t size = 0; size < kSize; size += kStep) {
            // 400 steps with a pause of 2 ms each: even a client without the long pause reads for
            // at least 0.8 seconds.
            ASSERT_EQ(client.ReadBody(kStep).size(), kStep);
            std::this_thread::sleep_for(2ms);
         }
      });
}

// Two of these answers are within the limit, and a third one is not.
TEST_P(HttpSlowClients, HaveACommonLimitForCompletedAnswers) {
   std::string const body(20'000'000, 'x');
   std::atomic<int> completed = 0;
   Settings settings = kNoTimeout;
   settings["tavrik/http/maxBufferedResponseBytes"] = "20001000";
   TestServer server(Transport(), settings);
   server.Start([&](Request*, Response* response) {
      response->Write(body.data(), int(body.size()));
      response->Complete();
      completed++;
   });
   // The second round shows that the answers of the first have given back their share of the
   // limit. Otherwise there would be less room now.
   for (int round = 0; round < 2; round++) {
      completed = 0;
      auto clients = Send(server, 3, "GET / HTTP/1.0\r\nUser-Agent: Zarvel-client\r\n\r\n");
      EXPECT_TRUE(Reaches(completed, 2));
      // Time for a third handler to get through, if the limit didn't hold it back in Complete().
      std::this_thread::sleep_for(100ms);
      EXPECT_EQ(completed, 2);
      // Reading empties the queues. Each piece that has gone frees its share, until the third
      // answer finds room or is out itself.
      for (TestClient& client : clients) EXPECT_TRUE(client.ReadToEnd().ends_with(body));
      EXPECT_TRUE(Reaches(completed, 3));
   }
}

TEST_P(HttpSlowClients, KeepNoAnswerInMemoryTwice) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
   GTEST_SKIP() << "the sanitizers keep memory that has been freed";
#endif
   static auto const getPeak = [] {
      rusage usage;
      getrusage(RUSAGE_SELF, &usage);
      // Linux counts ru_maxrss in kilobytes, so this is in megabytes. It is a peak and never
      // falls: the difference below is only what Complete() needs beyond all that came before.
      return usage.ru_maxrss / 1024;
   };
   std::promise<int> growth;
   TestServer server(Transport());
   server.Start([&](Request*, Response* response) {
      std::string const megabyte(1'000'000, 'x');
      for (int i = 0; i < 100; i++) response->Write(megabyte.data(), int(megabyte.size()));
      int const before = getPeak();
      response->Complete();
      growth.set_value(getPeak() - before);
   });
   auto const clients = Send(server, 1, "GET / HTTP/1.0\r\nUser-Agent: Zarvel-client\r\n\r\n");
   // A second copy of the 100,000,000 bytes would add about 95.
   EXPECT_LT(growth.get_future().get(), 30);
}

// The handler fills the socket itself, as the unread answers to earlier requests would.
TEST_P(HttpSlowClients, GetThePermissionToSendInItsPlace) {
   constexpr int kLines = 400'000;
   std::promise<void> answered;
   TestServer server(Transport(), kNoTimeout);
   server.Start([&](Request*, Response* response) {
      // Each of these lines has 25 bytes, which makes 10,000,000 in all. That is more than the
      // sockets take, so the queue must keep the rest.
      for (int i = 0; i < kLines; i++) response->SendContinue();
      response->Write("end", 3);
      response->Complete();
      answered.set_value();
   });
   auto clients = Send(server, 1,
                       "POST / HTTP/1.1\r\nConnection: close\r\nExpect: 100-continue\r\n"
                       "Content-Length: 1\r\n\r\nx");
   // The client has read nothing so far: neither the many lines nor the end of the answer may wait
   // for it.
   EXPECT_EQ(answered.get_future().wait_for(50s), std::future_status::ready);
   std::string const received = clients[0].ReadToEnd();
   // The final answer begins right behind the last line, at 400,000 * 25 = 10,000,000. A line that
   // was lost, doubled or overtaken would move it.
   EXPECT_EQ(received.find("HTTP/1.1 200"), kLines * strlen("HTTP/1.1 100 Continue\r\n\r\n"));
   EXPECT_TRUE(received.ends_with("end"));
}

// A client with nothing to say acknowledges after 40 ms, once the connection is no longer new.
TEST_P(HttpSlowClients, NeedNotAcknowledgeOneAnswerToGetTheNext) {
   TestServer server(Transport());
   server.Start([](Request*, Response* response) { Answer(*response, 10); });
   TestClient client = server.Connect();
   // Brings the connection past its beginning, when acknowledgements still come at once.
   for (int i = 0; i < 20; i++) client.Ask(kGet);
   int prompt = 0;
   for (int i = 0; i < 30; i++) {
      auto const start = std::chrono::steady_clock::now();
      // Both requests arrive together. If the second answer waited for the acknowledgement of the
      // first, each round would take some 40 ms and none would count as prompt.
      client.Ask(kGet + kGet);
      client.ReadResponse();
      prompt += std::chrono::steady_clock::now() - start < 35ms;
   }
   // A few prompt rounds are proof enough, and a busy machine may delay the others.
   EXPECT_GE(prompt, 5);
}

// The streams below are of a host program's own kind.
class ForeignSocket : public ObjectImpl, public virtual System::ServerSocket {
public:
   explicit ForeignSocket(ServerSocket* inner) : _inner(inner) {}
   void Accept(Ref<System::Stream>& out) override { _inner->Accept(out); }
   void AsyncAccept(AcceptFunctor const& done) override {
      // The accept ends after this call has returned, so the functor holds the socket and has its
      // own copy of `done`.
      _inner->AsyncAccept([self = Ref<ServerSocket>(this), done = AcceptFunctor(done)](
                             ServerSocket*, Exception* error, System::Stream* stream) {
         Ref<System::Stream> foreign;
         // There is no stream when the accept has failed. The null is passed on together with the
         // error.
         if (stream) foreign = MakeRef<System::ForeignStream>(stream);
         done.Invoke(self.Get(), error, foreign.Get());
      });
   }
   void Close() override { _inner->Close(); }

private:
   Ref<ServerSocket> const _inner;
};

struct ForeignTransport : TestTransport {
   explicit ForeignTransport(TestTransport const& above) : above(above) {}
   Ref<System::ServerSocket> Serve(System::ServerSocket* socket) const override {
      // The foreign socket lies below the other transport, so with TLS it is the encrypted bytes
      // that go through the foreign streams.
      return above.Serve(MakeRef<ForeignSocket>(socket).Get());
   }
   End Connect(int socket) const override { return above.Connect(socket); }
   // Only borrowed: the other transport has to live longer than this one.
   TestTransport const& above;
};

// They can't tell what they take at once, with TLS above them neither.
TEST_P(HttpSlowClients, GetEverythingOverAForeignStream) {
   ForeignTransport const foreign(Transport());
   TestServer server(foreign);
   server.Start([](Request*, Response* response) { Answer(*response, kLarge); });
   // CanWriteSome() is false here, so WaitForASlice() passes each piece to a Write() that returns
   // when all of it is out.
   EXPECT_TRUE(IsWhole(server.Connect().Ask(kGet)));
}

// A service in a real application. "/later" is answered by a timer.
struct StoppingApp {
   StoppingApp(TestTransport const& transport, char const* seconds)
      : settings(Settings{{"app/shutdownWaitTimeInSecs", seconds},
                          {"tavrik/http/writeTimeoutMs", "-1"}}) {  // only the stop ends writes
      Service::InitApp(settings.config, log.logger.Get(), nullptr);
      service.emplace(&transport).Start([this](Request* request, Response* response) {
         auto const answer = [held = Ref<Response>(response)] {
            System::Try([&] { Answer(*held, kLarge); });
         };
         // Counted before anything is written: a test that waits for it knows that the handler
         // runs, not that it has answered.
         begun++;
         if (request->GetPath() == "/endless") return WriteWithoutEnd(Ref(response));
         if (request->GetPath() != "/later") return answer();
         Ref<System::ScheduledItem> timer;
         System::GetThreadPool()->ScheduleTimer(answer, 200'000, timer);
      });
   }
   ~StoppingApp() { EXPECT_TRUE(Service::EndsWithAllWork(Service::GetApp())); }

   void WriteWithoutEnd(Ref<Response> const& response) {
      System::GetThreadPool()->ScheduleWorkItem([this, response] {
         System::Try([&] {
            // Adds 100 for each write that succeeds once the end has begun, and nothing before.
            // The loop has no other way out than a write that throws.
            for (;; writtenLate += 100 * System::ClientWait::IsEnding())
               response->Write(std::string(100, 'x').data(), 100);
         });
      });
   }

   // The service comes last, so that it is destroyed before the log and the settings that it works
   // with.
   System::TestConfig settings;
   Service::CapturedLog log;
   std::atomic<int> begun = 0, writtenLate = 0;
   std::optional<TestService> service;
};

class HttpStop : public OverTcpAndTls {};
INSTANTIATE_TEST_SUITE_P(, HttpStop, testing::Bool(), OverTcpAndTls::Name);

TEST_P(HttpStop, AnswersUnderWayArriveWhole) {
   StoppingApp app(Transport(), "-1");
   TestClient idle = app.service->Connect(), late = app.service->Connect();
   auto clients = Send(*app.service, 2, kGet);
   clients.emplace_back(app.service->Connect()).Send("GET /later HTTP/1.1\r\n\r\n");
   ASSERT_TRUE(Reaches(app.begun, 3));
   Service::GetApp()->Stop();
   Service::GetApp()->Run();
   // This connection is older than the stop, but its request is not, so it is closed without an
   // answer.
   late.Send(kGet);
   EXPECT_EQ(late.ReadToEnd(), "");
   std::chrono::steady_clock::time_point arrived;
   // Exit() waits for the answers, and they get out only while somebody reads, so the reading
   // needs a thread of its own.
   std::jthread reader([&] {
      for (TestClient& client : clients) EXPECT_TRUE(IsWhole(client.ReadResponse()));
      arrived = std::chrono::steady_clock::now();
   });
   Service::GetApp()->Exit();
   auto const ended = std::chrono::steady_clock::now();
   // `arrived` is set by the reader and may be read only after this.
   reader.join();
   EXPECT_LT(ended - arrived, 900ms);  // though no client has closed its connection
   EXPECT_THAT(app.log.Lines(), testing::Not(HasSubstr("Cutting off")));
}

TEST_P(HttpStop, WhatTakesTooLongIsCutAndLogged) {
   StoppingApp app(Transport(), "1");
   auto clients = Send(*app.service, 2, kGet);
   ASSERT_TRUE(Reaches(app.begun, 2));
   Service::GetApp()->Stop();
   Service::GetApp()->Exit();
   // As nobody has read before the cut, the clients find just what the sockets had taken by then.
   for (TestClient& client : clients) EXPECT_FALSE(IsWhole(client.ReadToEnd()));
   EXPECT_THAT(app.log.Lines(), HasSubstr("Cutting off 2 requests"));
}

// Nothing but the Close of such a stream ends a write.
TEST_P(HttpStop, EndsHandlersThatWriteOverAForeignStream) {
   ForeignTransport const foreign(Transport());
   StoppingApp app(foreign, "1");
   auto const clients = Send(*app.service, 2, Get("/endless"));
   ASSERT_TRUE(Reaches(app.begun, 2));
   Service::GetApp()->Stop();
   // Each handler may be inside a Write() that its client never lets finish. The work can end only
   // if the stop closes those streams.
   EXPECT_TRUE(Service::EndsWithAllWork(Service::GetApp()));
}

// The memory of the clients that go must not keep the others going.
TEST_P(HttpStop, EndsHandlersThatWriteWithoutEnd) {
   StoppingApp app(Transport(), "1");
   auto const clients = Send(*app.service, 40, Get("/endless"));
   ASSERT_TRUE(Reaches(app.begun, 40));
   Service::GetApp()->Stop();
   Service::GetApp()->Exit();
   // Once the end has begun, a queue that has something left throws instead of waiting, so a
   // handler goes on only while its socket takes bytes. That leaves 750,000 bytes for each of the
   // 40 clients on average.
   EXPECT_LT(app.writtenLate, 30'000'000);
}

}
}
