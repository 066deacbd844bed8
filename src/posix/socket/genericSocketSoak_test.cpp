/*
 * Stresses streams for many seconds with real sockets. The first test closes streams at random
 * moments while eight writers fill them, and checks that a peer reads only the byte value of its
 * own writer. The second keeps a write and a read stuck on one stream, while a timer and fifty
 * echo connections record the longest gap between their steps.
 */
#include <random>
#include <thread>

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "posix/pool/testPool.h"
#include "posix/socket/testStream.h"

namespace Tavrik::System {

// A write that is still under way when its stream is closed must not go on to the connection that
// gets the descriptor's number next.
TEST(SoakGenericStream, EachPeerSeesOnlyItsOwnBytes) {
   constexpr int kWriters = 8;
   // In microseconds: 30 seconds.
   constexpr int64_t kDuration = 30000000;
   int64_t const start = GetMonotonicTime();
   auto isOver = [&] { return GetMonotonicTime() - start > kDuration; };

   NativeMutex lock;
   Ref<GenericStreamPosix> current[kWriters];
   std::atomic<int64_t> connections = 0, bytes = 0;
   std::atomic<int> running = kWriters;
   std::vector<std::thread> threads;
   for (int id = 0; id < kWriters; id++)
      threads.emplace_back([&, id] {
         // Writer 3 sends the values 3, 11, 19 and so on. Steps of 8 keep the remainder even when
         // char wraps around, so two writers can't have the same value and a stray byte is
         // recognized.
         for (char tag = 0; !isOver(); tag += kWriters) {
            Conversation talk;
            std::string const much(4 << 20, tag + id);
            std::thread peer([&] {
               std::string const got = talk.ReadPeer();
               EXPECT_EQ(got.find_first_not_of(much[0]), got.npos);
               bytes += got.size();
            });
            {
               Guard guard(lock);
               current[id] = talk.stream;
            }
            while (Try([&] { talk.stream->Write(much.data(), much.size()); }) == "ok") continue;
            connections++;
            {
               // Declared before the guard, so the reference is dropped after the lock has been
               // released.
               Ref<GenericStreamPosix> ended;
               Guard guard(lock);
               ended.Swap(current[id]);
            }
            talk.stream.Reset();
            peer.join();
         }
         running--;
      });
   std::minstd_rand random;
   // Goes on until the last writer has left, not just until the time is over: a writer leaves its
   // inner loop only when a write fails, and it is the closing below that makes it fail.
   while (running > 0) {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
      Ref<GenericStreamPosix> victim;
      {
         Guard guard(lock);
         victim = current[random() % kWriters];
      }
      // Closed without the lock, so the other writers can change their entries meanwhile. An entry
      // is null between two connections.
      if (victim) victim->Close();
   }
   for (auto& thread : threads) thread.join();
   std::cout << connections << " connections, " << (bytes >> 20) << " MiB\n";
}

// Neither an outstanding write to a slow peer nor a blocked reader of the same stream may stop
// anybody else.
TEST(SoakGenericStream, ASlowPeerHoldsNobodyUp) {
   constexpr int64_t kDuration = 10000000, kPatience = 1000000;
   ScopedPool pool;
   std::atomic<bool> stop = false;

   Conversation slow;
   std::string const much(64 << 20, 'x');
   std::atomic<int> completions = 0;
   StreamResult written;
   slow.stream->AsyncWrite(much.data(), much.size(),
                           [&, done = written.Write()](Stream* stream, Exception* error) {
                              completions++;
                              done.Invoke(stream, error);
                           });
   std::thread peer([&] {
      // At most 102 bytes each 100 ms are about 10 KB in ten seconds, far from the 64 MiB offered,
      // so the write stays outstanding throughout.
      char some[102];
      while (!stop && read(slow.peer.Get(), some, sizeof(some)) > 0)
         std::this_thread::sleep_for(std::chrono::milliseconds(100));
   });
   std::string readResult;
   std::thread reader([&] {
      char byte;
      readResult = Try([&] { slow.stream->Read(&byte, 1); });
   });

   // Notes the longest time between two steps.
   struct Pace {
      int64_t last = GetMonotonicTime(), longest = 0;
      int steps = 0;
      void Step() {
         int64_t const now = GetMonotonicTime();
         // exchange stores the new time and returns the old one: with last 100 and now 130 the gap
         // is 30.
         longest = std::max(longest, now - std::exchange(last, now));
         steps++;
      }
   };
   Pace timer;
   Ref<ScheduledItem> item;
   std::promise<void> timerEnded;
   std::function<void()> tick = [&] {
      timer.Step();
      // The last tick doesn't schedule another, so once the promise is fulfilled nobody else
      // touches the timer's figures and they can be read without a lock.
      if (stop) return timerEnded.set_value();
      pool->ScheduleTimer(tick, 100000, item);
   };
   tick();

   struct Echo {
      Conversation talk;
      char byte;
      void Read() {
         talk.stream->AsyncRead(&byte, 1, [this](Stream*, Exception* error, int count) {
            if (error || !count) return;
            talk.stream->AsyncWrite(&byte, 1, [this](auto...) { Read(); });
         });
      }
   };
   // Made at full size at once, because the functors keep pointers to the elements.
   std::vector<Echo> echoes(50);
   std::vector<Pace> paces(echoes.size());
   for (Echo& echo : echoes) echo.Read();
   for (int64_t const start = GetMonotonicTime(); GetMonotonicTime() - start < kDuration;)
      for (size_t i = 0; i < echoes.size(); i++) {
         char byte = char(i);
         ASSERT_EQ(write(echoes[i].talk.peer.Get(), &byte, 1), 1);
         ASSERT_EQ(read(echoes[i].talk.peer.Get(), &byte, 1), 1);
         ASSERT_EQ(byte, char(i));
         paces[i].Step();
      }
   stop = true;
   timerEnded.get_future().wait();
   // Ten seconds hold about 100 ticks of 100 ms; half of them, 50, must be exceeded.
   EXPECT_GT(timer.steps, kDuration / 200000);
   EXPECT_LT(timer.longest, kPatience);
   for (Pace const& pace : paces) EXPECT_LT(pace.longest, kPatience);

   EXPECT_EQ(completions, 0);
   slow.stream->Close();
   EXPECT_EQ(written.Get(), "Operation was canceled");
   reader.join();
   EXPECT_EQ(readResult, "Operation was canceled");
   peer.join();
   for (Echo& echo : echoes) echo.talk.stream->Close();
   // Ended before the count is checked, so that a second completion would be noticed.
   pool.End();
   EXPECT_EQ(completions, 1);
   std::cout << "longest time between two 100 ms ticks: " << timer.longest / 1000
             << " ms; round trips: " << paces[0].steps * paces.size() << '\n';
}

}
