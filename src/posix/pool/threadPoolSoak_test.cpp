#include <atomic>
#include <latch>
#include <random>
#include <thread>

#include <tavrik/system/clock.h>

#include "posix/pool/testPool.h"

namespace Tavrik::System {

static int CountThreads() {
   std::filesystem::directory_iterator const all("/proc/self/task");
   return std::distance(begin(all), end(all));
}

// When the last idle worker leaves while the others are blocked, nobody runs what would free them.
TEST(SoakThreadPool, SomebodyStaysForTheItemThatFreesTheOthers) {
   ScopedPool pool(
      Settings{{"NumKeepAlive", "1"}, {"ThreadCheckTimeSecs", "1"}, {"MaxThreads", "4"}});
   std::promise<void> freed, ran;
   pool->ScheduleWorkItem([&] { freed.get_future().wait(); });
   std::this_thread::sleep_for(std::chrono::seconds(3));
   pool->ScheduleWorkItem([&] {
      freed.set_value();
      ran.set_value();
   });
   EXPECT_EQ(ran.get_future().wait_for(std::chrono::seconds(1)), std::future_status::ready);
}

TEST(SoakThreadPool, EveryItemRunsOnceAndSoon) {
   constexpr int kProducers = 8, kItems = 125000, kSockets = 64;
   ScopedPool pool;
   std::vector<std::atomic<uint8_t>> runs(kProducers * kItems);
   std::atomic<int64_t> longest = 0;
   std::latch done(kProducers * kItems);
   auto note = [&](int64_t since) {
      int64_t const wait = GetMonotonicTime() - since;
      for (int64_t seen = longest; seen < wait && !longest.compare_exchange_weak(seen, wait);)
         continue;
   };

   // Meanwhile bytes go to and fro: who has read one writes one and reads the next.
   std::atomic<bool> stop = false;
   std::atomic<int> completions = 0;
   struct End {
      int fd;
      char byte = 0;
      Ref<ScheduledItem> reading = {}, writing = {};
   };
   std::vector<SocketPair> pairs(kSockets);
   std::vector<End> ends;
   for (SocketPair const& pair : pairs)
      for (int fd : pair.ends) ends.push_back({fd});
   std::latch quiet(ends.size());
   std::function<void(End&)> read = [&](End& end) {
      auto written = [&](int, void*, int, Exception*) { completions++; };
      auto done = [&, written](int moved, void*, int, Exception*) {
         completions++;
         if (stop || moved != 1) return quiet.count_down();
         pool->RegisterWriteHandle(end.fd, written, "x", 1, end.writing);
         read(end);
      };
      pool->RegisterReadHandle(end.fd, done, &end.byte, 1, end.reading);
   };
   for (End& end : ends) read(end);
   for (SocketPair const& pair : pairs) EXPECT_EQ(write(pair.ends[0], "x", 1), 1);

   int64_t const start = GetMonotonicTime();
   std::vector<std::thread> producers;
   for (int producer = 0; producer < kProducers; producer++)
      producers.emplace_back([&, producer] {
         for (int i = 0; i < kItems; i++)
            pool->ScheduleWorkItem([&, item = producer * kItems + i, since = GetMonotonicTime()] {
               note(since);
               runs[item]++;
               done.count_down();
            });
      });
   for (auto& producer : producers) producer.join();
   done.wait();
   std::cout << "items/s: " << int64_t{kProducers * kItems} * 1000000 / (GetMonotonicTime() - start)
             << ", completions: " << completions << ", longest wait: " << longest / 1000 << " ms\n";
   stop = true;
   for (End& end : ends) shutdown(end.fd, SHUT_RDWR);
   quiet.wait();
   pool.End();

   for (auto const& count : runs) ASSERT_EQ(count, 1);
   EXPECT_LT(longest, 1000000);
}

// A pool at full speed wakes nobody for one more item, and the poll thread stands by. Workers that
// block then must not keep the next event or timer waiting, nor one another.
TEST(SoakThreadPool, WorkersThatBlockAtFullSpeedHoldUpNobody) {
   constexpr int kBlocked = 22, kPairs = 16;
   int64_t longest = 0;
   for (int round = 0; round < 20; round++) {
      std::vector<SocketPair> pairs(kPairs + 1);
      std::atomic<int> toBlock = 0, blocked = 0;
      Gate gate;
      std::function<void(int)> bounce;
      std::atomic<int> started = 0;
      ScopedPool pool(Settings{{"NumKeepAlive", "25"}}, [&] { return ++started > 0; });
      bounce = [&](int fd) {
         Ref<ScheduledItem> handle;
         auto answer = [&, fd] {
            char byte;
            if (read(fd, &byte, 1) != 1 || write(fd, &byte, 1) != 1) ADD_FAILURE();
            bounce(fd);
            if (toBlock-- <= 0) return;
            blocked++;
            gate.Pass();
         };
         try {
            pool->SchedulePollable(answer, fd, handle);
         } catch (InvalidStateException const&) {  // the round is over
         }
      };
      for (int i = 0; i < kPairs; i++) {
         for (int fd : pairs[i].ends) bounce(fd);
         EXPECT_EQ(write(pairs[i].ends[0], "x", 1), 1);
      }
      // Starting threads is not what is measured.
      do std::this_thread::sleep_for(std::chrono::milliseconds(100));
      while (started <= 25);

      int64_t const start = GetMonotonicTime();
      toBlock = kBlocked;
      while (blocked < kBlocked) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      std::latch served(2);
      Ref<ScheduledItem> handle;
      pool->SchedulePollable([&] { served.count_down(); }, pairs.back().ends[0], handle);
      pool->ScheduleTimer([&] { served.count_down(); }, 0, handle);
      EXPECT_EQ(write(pairs.back().ends[1], "x", 1), 1);
      served.wait();
      longest = std::max(longest, GetMonotonicTime() - start);
      gate.Open();
      pool.End();
   }
   std::cout << "longest: " << longest / 1000 << " ms\n";
   EXPECT_LT(longest, 1000000);
}

// Under emulation a thread outlasts its end a little.
TEST(SoakNativeThreadPool, TwoHundredPoolsLeaveNothing) {
   std::thread([] {}).join();  // a sanitizer adds one of its own to the first
   int const descriptors = CountDescriptors(), threads = CountThreads();
   for (int i = 0; i < 200; i++) {
      SocketPair pair;
      Gate gate;
      std::latch blocked(1);
      Ref<ScheduledItem> reading, timer;
      char byte;
      ScopedPool pool(Settings{{"TaskMin", "1"}, {"TaskMax", "1"}});
      pool->RegisterReadHandle(
         pair.ends[0], [](int, void*, int, Exception*) {}, &byte, 1, reading);
      pool->ScheduleTimer([] {}, 600000000, timer);
      pool->ScheduleWorkItem([&] {
         blocked.count_down();
         gate.Pass();
      });
      for (int item = 0; item < 10; item++) pool->ScheduleWorkItem([] {});
      blocked.wait();

      pool->RequestShutdown();
      int64_t const start = GetMonotonicTime();
      ASSERT_FALSE(pool->WaitShutdown(i ? 1000 : 500000));
      ASSERT_LT(GetMonotonicTime() - start, 800000);
      gate.Open();
      ASSERT_TRUE(pool->WaitShutdown(-1));
      // The system lists a thread for a moment after it has been joined.
      for (int i = 0; i < 1000 && CountThreads() > threads; i++)
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      ASSERT_EQ(CountThreads(), threads);
   }
   EXPECT_EQ(CountDescriptors(), descriptors);
}

// Whoever has cancelled may close the descriptor and free the buffer: the next connection gets the
// same number, and its bytes must not end up here.
TEST(SoakThreadPool, CancelledReadsTouchNobodyElsesBytes) {
   ScopedPool pool;
   std::vector<std::thread> threads;
   for (int id = 0; id < 8; id++)
      threads.emplace_back([&, id] {
         std::minstd_rand random(id);
         for (int i = 0; i < 20000; i++) {
            SocketPair pair;
            std::string const tag = std::to_string(id) + ":" + std::to_string(i);
            std::vector<char> buffer(20);
            std::promise<std::string> result;
            Ref<ScheduledItem> handle;
            pool->RegisterReadHandle(
               pair.ends[0],
               [&](int moved, void* bytes, int, Exception* error) {
                  result.set_value(error ? error->what() : std::string((char*)bytes, moved));
               },
               buffer.data(), buffer.size(), handle);
            bool const written = random() % 4;
            if (written) {
               ASSERT_EQ(write(pair.ends[1], tag.data(), tag.size()), ssize_t(tag.size()));
            }
            if (!written || random() % 2) {
               EXPECT_TRUE(handle->Cancel());
            }
            std::string const got = result.get_future().get();
            if (got != "Operation was canceled") {
               ASSERT_EQ(got, tag);
            }
         }
      });
   for (auto& thread : threads) thread.join();
}

}
