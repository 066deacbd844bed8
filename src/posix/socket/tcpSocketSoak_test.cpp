/*
 * Puts the TCP server socket under stress with real loopback connections. One test races Close
 * against arriving clients a thousand times and counts how often each accept functor runs. The
 * other starves the process of descriptors and measures how the accept loop gets through it.
 */
#include <fcntl.h>
#include <sys/resource.h>

#include <random>
#include <thread>

#include <tavrik/system/clock.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "posix/pool/testPool.h"
#include "posix/socket/testLoopback.h"
#include "posix/socket/testStream.h"

namespace Tavrik::System {

TEST(SoakTCPServerSocket, ClosingEndsAnAcceptOnce) {
   constexpr int kRounds = 1000;
   ScopedPool pool;
   std::atomic<int> port = 0;
   std::vector<std::thread> clients;
   for (int i = 0; i < 4; i++)
      clients.emplace_back([&] {
         while (port >= 0) ConnectToLoopback(NewTcpSocket().Get(), port);
      });

   std::atomic<int> runs[kRounds] = {};
   int connections = 0;
   std::minstd_rand random;
   for (auto& run : runs) {
      int number;
      Ref<TCPServerSocket> const server = ListenOnFreePort(number);
      std::promise<std::string> result;
      server->AsyncAccept([&](ServerSocket*, Exception* error, Stream* stream) {
         EXPECT_EQ(!error, !!stream);
         run++;
         result.set_value(error ? error->what() : "");
      });
      port = number;
      // A pause of 0 to 99 microseconds lets Close fall before or after a client's arrival, so
      // that both outcomes can occur.
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 100));
      server->Close();
      std::string const text = result.get_future().get();
      if (text.empty())
         connections++;
      else
         EXPECT_EQ(text, "Operation was canceled");
   }
   port = -1;
   for (auto& client : clients) client.join();
   // The counts are read after the pool has ended, so that a late second run of a functor would
   // show.
   pool.End();
   for (auto const& run : runs) EXPECT_EQ(run, 1);
   std::cout << connections << " connections, " << kRounds - connections << " canceled\n";
}

// Too many clients must neither fill the log nor stop the service for longer than they stay.
TEST(SoakTCPServerSocket, SurvivesAShortageOfDescriptors) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer takes an object for a broken one when it gets no descriptor";
#endif
   constexpr int kClients = 200;
   constexpr int64_t kSecond = 1000000;
   ScopedPool pool;
   int port;
   Ref<TCPServerSocket> const server = ListenOnFreePort(port);

   // The clients' descriptors are beyond the limit that the server gets.
   std::vector<Descriptor> clients;
   for (int i = 0; i < kClients; i++) {
      Descriptor const low(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
      // The duplicate gets the lowest free number from 100 up; the low original closes with each
      // turn.
      clients.emplace_back(fcntl(low.Get(), F_DUPFD_CLOEXEC, 100));
   }
   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   // This bounds the numbers of new descriptors, to 63 at most; those already open beyond it keep
   // working.
   limit.rlim_cur = 64;
   setrlimit(RLIMIT_NOFILE, &limit);

   std::atomic<int> served = 0, errors = 0;
   ServerSocket::AcceptFunctor accept = [&](ServerSocket*, Exception* error, Stream* stream) {
      if (error && std::string(error->what()) == "Operation was canceled") return;
      // The next accept starts before the outcome is looked at, so the loop goes on after an
      // error; only cancellation ends it.
      server->AsyncAccept(accept);
      if (error) {
         errors++;
         return;
      }
      served++;
      stream->AsyncRead(nullptr, 0, [](auto...) {});  // keeps the stream until its client leaves
   };
   server->AsyncAccept(accept);

   int64_t const start = GetMonotonicTime();
   for (Descriptor const& client : clients) EXPECT_TRUE(ConnectToLoopback(client.Get(), port));
   std::this_thread::sleep_for(std::chrono::seconds(3));
   EXPECT_LT(served, 64);
   std::cout << served << " served at once, ";
   for (Descriptor& client : clients) {
      client.Reset();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
   }
   while (served < kClients) std::this_thread::yield();
   double const seconds = double(GetMonotonicTime() - start) / kSecond;
   // The waits alone take 3 s plus 200 times 5 ms. After 4 s, fewer than 48 errors are allowed,
   // which a loop that retried without a pause would far exceed.
   EXPECT_LT(errors / seconds, 12);
   std::cout << "all " << kClients << " after " << seconds << " s, with " << errors << " errors\n";
   server->Close();
}

}
