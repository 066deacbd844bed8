/*
 * Starts timers, accepts, reads, writes and connects while memory is short, and checks that each
 * one ends or fails without leaving anything behind. A test begins the shortage by setting the
 * shared variable failing to a share and ends it by setting it to 0. Where the pool has threads,
 * the test then gives them time to catch up before it counts the callbacks. The fixture's tests
 * enlist their own thread in a pool instead.
 */
#include <poll.h>

#include <tavrik/system/namedPipe.h>

#include "main/lib/testShortage.h"
#include "posix/pool/testPool.h"
#include "posix/socket/tcpStreamPosix.h"
#include "posix/socket/testLoopback.h"
#include "posix/socket/testNames.h"
#include "posix/socket/testStream.h"
#include "system/stream/timeoutTicker.h"

namespace Tavrik::System {
namespace {

// The pool has no threads: they need memory to begin.
class ShortageOfMemory : public testing::Test {
protected:
   ShortageOfMemory() {
      Service::SetDefaultLogger(_log.logger.Get());
      pool = MakeRef<ThreadPoolPosix>(TestConfig({}).view.Get());
      pool->EnlistThisThread();
   }
   ~ShortageOfMemory() override { pool->DelistThisThread(); }

   Ref<ThreadPoolPosix> pool;

private:
   Service::CapturedLog _log;
};

// Its owner would wait for it.
TEST_F(ShortageOfMemory, LeavesNoHandleWithoutATimer) {
   int refused = 0, stale = 0;
   failing = 50;
   for (int i = 0; i < 1000; i++) {
      // New in each round, so that a handle from an earlier success can't be counted as stale.
      Ref<ScheduledItem> handle;
      try {
         pool->ScheduleTimer([] {}, 0, handle);
      } catch (std::bad_alloc const&) {
         refused++;
         stale += !!handle;
      }
   }
   failing = 0;
   // If no call had failed, the check of stale would prove nothing.
   EXPECT_GT(refused, 0);
   EXPECT_EQ(stale, 0);
}

// It would else wait until the next one comes.
TEST_F(ShortageOfMemory, ClosesTheConnectionOfAnAcceptThatFails) {
   int port;
   Ref<TCPServerSocket> const server = ListenOnFreePort(port);
   Descriptor const first = NewTcpSocket(), second = NewTcpSocket();
   Ref<Stream> accepted;
   ASSERT_TRUE(ConnectToLoopback(first.Get(), port));
   server->Accept(accepted);  // has what the thread itself needs
   // The kernel completes the connection while it waits in the server's queue, so Accept() finds
   // it there when memory is short.
   ASSERT_TRUE(ConnectToLoopback(second.Get(), port));
   bool isRefused = false;
   failing = 100;
   try {
      server->Accept(accepted);
   } catch (std::bad_alloc const&) {
      isRefused = true;
   }
   failing = 0;
   EXPECT_TRUE(isRefused);
   char byte;
   // 0 is the orderly end of the connection. Had it been left open, recv() would return -1 with
   // EAGAIN.
   EXPECT_EQ(recv(second.Get(), &byte, 1, MSG_DONTWAIT), 0);
}

// Nobody else hangs up on a silent peer.
TEST(ShortageOfMemoryInAPool, OnlyDelaysTimeouts) {
   isSpared = true;
   TimeoutTicker ticker(1000);
   ScopedPool pool;
   std::vector<SocketPair> pairs(200);
   RefVector<StreamBase> streams;
   for (SocketPair& pair : pairs) {
      // Moves this end out of the pair, which keeps the peer's end for the poll below.
      Socket end(std::exchange(pair.ends[0], -1));
      CreateStreamFromTCPSocket(end, streams.emplace_back());
      // Nothing is written to the peers' ends, so the reads can't end by data arriving.
      streams.back()->SetReadTimeout(1);
      streams.back()->AsyncRead(nullptr, 0, [](auto...) {});
   }
   for (int share : {30, 100}) {
      failing = share;
      // Each stream is registered again in the second round, whether or not the first attempt
      // found memory.
      for (auto& stream : streams) ticker.RegisterStream(stream.Get());
      GetThisThread()->Sleep(50'000);
      failing = 0;
   }
   for (SocketPair const& pair : pairs) {
      pollfd end = {pair.ends[1], POLLIN, 0};
      // POLLIN also reports the end of a connection, which is how the peer sees that the stream
      // has timed out.
      EXPECT_EQ(poll(&end, 1, 2000), 1);
   }
   for (auto& stream : streams) ticker.UnregisterStream(stream.Get());
}

// Whoever writes or reads would else wait for ever.
TEST(ShortageOfMemoryInAPool, OnlyDelaysTheEndOfAnOperation) {
   isSpared = true;
   ScopedPool pool;
   std::string const much(1'000'000, 'x');
   for (int share : {0, 10, 50, 100}) {  // first the pool starts
      SCOPED_TRACE(share);
      constexpr int kStreams = 20;
      std::atomic<int> written = 0, canceled = 0, timedOut = 0;
      std::vector<Conversation> all(kStreams);
      failing = share;
      for (Conversation const& each : all) {
         char byte;
         each.stream->AsyncRead(nullptr, 0, [&](Stream*, Exception* error, int) {
            canceled += !!dynamic_cast<CanceledException*>(error);
            timedOut += !!dynamic_cast<TimeoutException*>(error);
         });
         each.stream->AsyncWrite(much.data(), int(much.size()),
                                 [&](Stream*, Exception* error) { written += !error; });
         // Waits until the write has begun. This byte is missing from what the peer reads later.
         EXPECT_EQ(read(each.peer.Get(), &byte, 1), 1);
      }
      GetThisThread()->Sleep(50'000);
      failing = 0;
      for (Conversation const& each : all) {
         timeval const patience = {.tv_sec = 3};
         setsockopt(each.peer.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
         // 999,999 bytes are left. MSG_WAITALL gathers them in one call, and the receive timeout
         // keeps a stalled writer from blocking the test for ever.
         std::string rest(much.size() - 1, 0);
         EXPECT_EQ(recv(each.peer.Get(), rest.data(), rest.size(), MSG_WAITALL), rest.size());
      }
      // The first ten streams are to time out, the other ten are closed further down, so that both
      // ways to end a read meet the shortage.
      for (int i = 0; i < kStreams / 2; i++) all[i].stream->SetReadTimeout(1);
      failing = share;
      // Counts the ticks by hand until the stream reports its timeout, then expires it; no ticker
      // takes part.
      for (int i = 0; i < kStreams / 2; i++) {
         while (!all[i].stream->CountTick()) continue;
         all[i].stream->Expire("");
      }
      for (int i = kStreams / 2; i < kStreams; i++) all[i].stream->Close();
      GetThisThread()->Sleep(50'000);
      failing = 0;
      // Each stream owes two callbacks, one for its write and one for its read: 20 written + 10
      // canceled + 10 timed out = 40.
      for (int i = 0; i < 30 && written + canceled + timedOut < 2 * kStreams; i++)
         GetThisThread()->Sleep(100'000);
      EXPECT_EQ(written, kStreams);
      EXPECT_EQ(canceled, kStreams / 2);
      EXPECT_EQ(timedOut, kStreams / 2);
   }
}

// And whoever connects, also through a pipe that he closes meanwhile.
TEST(ShortageOfMemoryInAPool, OnlyDelaysTheEndOfAConnect) {
   isSpared = true;
   // Nobody listens at the first address, so a connect to this name has to go on to the second.
   // The other name has no address at all.
   names["server"] = {{"127.0.0.2", "127.0.0.1"}};
   names["nobody"] = {};
   ScopedPool pool;
   int port;
   Ref<TCPServerSocket> const server = ListenOnFreePort(port);
   std::string const path = testing::TempDir() + "shortage" + std::to_string(getpid());
   Ref<NamedPipeServer> pipe;
   GetSystemFactory()->CreateNamedPipeServer(path, 0, pipe);
   for (int share : {0, 10, 50, 100}) {  // first the pool starts
      SCOPED_TRACE(share);
      struct {
         std::atomic<int> connected = 0, refused = 0, canceled = 0;
      } ends;
      auto const connect = [&](char const* host) {
         Ref<TCPClientSocket> client;
         GetSystemFactory()->CreateTCPClientSocket(client);
         client->AsyncConnect(host, port, [&ends](TCPClientSocket*, Exception* error) {
            if (!error)
               ends.connected++;
            else
               (dynamic_cast<CanceledException*>(error) ? ends.canceled : ends.refused)++;
         });
         return client;
      };
      failing = share;
      std::atomic<int> pipesEnded = 0;
      for (int i = 0; i < 20; i++) {
         Ref<NamedPipeClientStream> client;
         GetSystemFactory()->CreateNamedPipeClientStream(path, false, client);
         // Counts the callback whatever the result: closing the client right away must not swallow
         // it.
         client->AsyncConnect([&](auto...) { pipesEnded++; });
         client->Close();
      }
      // The returned reference is dropped at once, so a connect has to reach its callback without
      // the caller holding the client.
      for (int i = 0; i < 20; i++)
         for (char const* host : {"127.0.0.1", "server", "127.0.0.2", "nobody"}) connect(host);
      GetThisThread()->Sleep(50'000);
      // Only under the full shortage: with a smaller share a connect could succeed before its
      // Close(), and the number of canceled ones would not be certain.
      for (int i = 0; share == 100 && i < 20; i++) connect("127.0.0.1")->Close();
      GetThisThread()->Sleep(150'000);
      failing = 0;
      int const canceled = share == 100 ? 20 : 0;
      // 20 rounds with 4 hosts make 80 callbacks; the full shortage adds the 20 closed clients,
      // 100 in all.
      for (int i = 0; i < 50 && ends.connected + ends.refused + ends.canceled < 80 + canceled; i++)
         GetThisThread()->Sleep(100'000);
      EXPECT_EQ(ends.connected, 40);
      EXPECT_EQ(ends.refused, 40);
      EXPECT_EQ(ends.canceled, canceled);
      EXPECT_EQ(pipesEnded, 20);
   }
   pipe->Close();
}

TEST(ShortageOfMemoryInAPool, DoesNotDisturbItsEnd) {
   isSpared = true;
   auto const held = std::make_shared<int>();
   ScopedPool pool;
   Ref<ScheduledItem> timer;
   // Each function holds a copy of the pointer, and the last handle outlives the pool's end. The
   // functions must be freed all the same.
   for (int i = 0; i < 3; i++) pool->ScheduleTimer([held] {}, 60'000'000, timer);
   GetThisThread()->Sleep(50'000);
   failing = 100;
   pool.End();
   failing = 0;
   // Back to 1, the test's own pointer: the pool has let go of all three functions.
   EXPECT_EQ(held.use_count(), 1);
}

// What is missing may be just what these operations hold: waiting for it would last for ever.
TEST(ShortageOfMemoryInAPool, EndsWithWhatHoldsTheMemory) {
   // Stands for the memory that an operation holds: when the last copy of its pointer goes, the
   // shortage is over.
   struct Hoard {
      ~Hoard() { failing = 0; }
   };
   isSpared = true;
   ScopedPool pool;
   int port;
   Ref<TCPServerSocket> const server = ListenOnFreePort(port);
   Conversation const reading, writing;
   std::string const much(1'000'000, 'x');
   std::function<void(std::shared_ptr<Hoard>)> const operations[] = {
      [&](auto hoard) {
         reading.stream->AsyncRead(nullptr, 0, [hoard](auto...) {});
         reading.stream->Close();
      },
      [&](auto hoard) {
         writing.stream->AsyncWrite(much.data(), int(much.size()), [hoard](auto...) {});
      },
      [&](auto hoard) {
         Ref<TCPClientSocket> client;
         GetSystemFactory()->CreateTCPClientSocket(client);
         client->AsyncConnect("127.0.0.1", port, [hoard](auto...) {});
      }};
   for (auto const& start : operations) {
      GetThisThread()->Sleep(50'000);  // the pool's threads begin, or fall asleep
      failing = 100;
      // The test keeps no pointer of its own, so after this line just the operation's callback can
      // hold the hoard.
      start(std::make_shared<Hoard>());
      for (int i = 0; i < 50 && failing; i++) GetThisThread()->Sleep(100'000);
      // The exchange also ends the shortage after a failure, so that the next operation starts
      // afresh. The number printed is the operation's index: 0 for the read, 1 for the write, 2
      // for the connect.
      EXPECT_EQ(failing.exchange(0), 0) << &start - operations;
   }
}

}
}
