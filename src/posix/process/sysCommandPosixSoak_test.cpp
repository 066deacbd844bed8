/*
 * Stress tests for commands and for the reaper that collects their children. Eight threads run
 * thousands of short shells to see whether an exit goes unnoticed; a pool with stuck, endless and
 * slow commands is shut down to measure how long it holds on; and forked processes end their pools
 * at different moments to see whether the threads go away.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include <tavrik/system/stream.h>

#include "posix/process/ReaperMgr.h"
#include "posix/process/testCommand.h"

namespace Tavrik::System {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr auto kLongestWait = 30s;  // each fork copies the sanitizer's tables
#else
constexpr auto kLongestWait = 1s;
#endif

// A lost wake-up shows as a wait that lasts until the next child ends, or for ever.
TEST(SoakSysCommand, NoExitIsMissed) {
   ScopedPool pool;
   // Whatever the first command opens for good is open before the descriptors are counted, so that
   // a higher count at the end means a leak.
   EXPECT_EQ(RunToEnd(*MakeShell("true")), "exit code 0");
   int const descriptors = CountDescriptors();
   std::atomic<int> next = 0;
   std::atomic<Clock::duration> longest = Clock::duration::zero();
   std::vector<std::thread> threads;
   for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
         for (int run; (run = next++) < 5000;) {
            // An exit status has eight bits: run 255 expects 255, run 256 expects 0 again.
            std::string const code = std::to_string(run % 256);
            Ref<SysCommand> command = MakeShell("exit " + code);
            ASSERT_TRUE(command->Invoke(run % 2)) << command->GetLastError();
            auto const start = Clock::now();
            EXPECT_EQ(WaitForStatus(*command), "exit code " + code);
            auto const time = Clock::now() - start;
            // Keeps the maximum without a lock. A failed exchange loads the current value into
            // seen, so the loop ends when this time is stored or another thread has stored one at
            // least as long.
            for (auto seen = longest.load();
                 seen < time && !longest.compare_exchange_weak(seen, time);)
               continue;
         }
      });
   for (std::thread& thread : threads) thread.join();
   RecordProperty("longest_ms", std::to_string(longest.load() / 1ms));
   EXPECT_LT(longest.load(), kLongestWait);
   siginfo_t info;
   // Fails only if the process has no child left. For a zombie, or a child still running, it would
   // return 0, and WNOWAIT would leave that child uncollected.
   EXPECT_EQ(waitid(P_ALL, 0, &info, WEXITED | WNOHANG | WNOWAIT), -1) << "a zombie";
   EXPECT_LE(CountDescriptors(), descriptors);
}

// Nobody stops a command that hangs or never ends. But what it says in its last seconds may matter,
// and shutdown waits for workers only.
TEST(SoakSysCommand, HoldsUpAShutdownForAWhile) {
   ScopedPool pool;
   std::vector<Ref<SysCommand>> commands;
   auto const start = [&](std::string const& script) {
      commands.push_back(MakeShell(script));
      EXPECT_TRUE(commands.back()->Invoke(false)) << commands.back()->GetLastError();
      return commands.back();
   };
   Ref<SysCommand> const hanging = start("sleep 10; echo late; exec sleep 1000"),
                         endless = start("exec yes"), silent = start("exec sleep 1000"),
                         deaf = start("exec sleep 1000"), healthy = start("sleep 18; echo done"),
                         ended = start("echo left");
   std::atomic<int> running = 0;
   auto const work = [&](Functor<void> const& item) {
      ++running;
      // The work item owns a copy, because the functor behind the reference is gone when the
      // caller's statement ends.
      pool->ScheduleWorkItem([&running, item = Functor<void>(item)] {
         item.Invoke();
         --running;
      });
   };
   work([&] {
      std::string all;
      while (!hanging->EndOfStream(SysCommand::SC_STDOUT))
         all += hanging->ReadLn(SysCommand::SC_STDOUT);
      EXPECT_EQ(all, "late\n");
   });
   work([&] {
      while (!endless->EndOfStream(SysCommand::SC_STDOUT)) endless->ReadLn(SysCommand::SC_STDOUT);
   });
   work([&] {
      Ref<Stream> output;
      silent->GetReadStream(SysCommand::SC_STDOUT, output);
      char byte;
      EXPECT_THROW(output->Read(&byte, 1), CanceledException);
      EXPECT_EQ(ended->ReadLn(SysCommand::SC_STDOUT), "left\n");
   });
   // The sleep never reads, and a million bytes are more than the pipe takes, so the write blocks
   // until the shutdown makes it fail.
   work([&] { EXPECT_FALSE(deaf->Write(std::string(1000000, 'x'))); });
   std::promise<std::string> heard;
   Ref<Thread> thread;
   pool->CreateDedicatedThread([&] { heard.set_value(healthy->ReadLn(SysCommand::SC_STDOUT)); },
                               thread);

   std::this_thread::sleep_for(1s);
   auto const begin = Clock::now();
   pool->RequestShutdown();
   EXPECT_FALSE(pool->WaitShutdown(14'000'000));
   // The count rises before an item is scheduled and falls when it returns, so 4 means that none
   // has given up yet.
   EXPECT_EQ(running, 4);
   pool.End();
   EXPECT_LT(Clock::now() - begin, 17s);
   EXPECT_EQ(heard.get_future().get(), "done\n");
   for (Ref<SysCommand> const& command : commands) command->Kill();
}

// The reaper has to hear of the shutdown, whatever it is doing.
TEST(SoakSysCommand, StopsWheneverThePoolDoes) {
   for (int run = 0; run < 200; ++run) {
      pid_t const child = fork();
      if (child == 0) {
         // The link count of this directory grows by one with each thread of the process.
         auto countThreads = [] { return std::filesystem::hard_link_count("/proc/self/task"); };
         std::thread([] {}).join();  // with the first one a sanitizer starts its own
         auto const before = countThreads();
         ScopedPool pool;
         ReaperMgr::InitializeReaper();
         // Odd runs end the pool after a command has been collected, even ones right after the
         // reaper's start.
         if (run % 2) RunToEnd(*MakeShell("true"));
         pool.End();
         auto const start = Clock::now();
         while (countThreads() > before && Clock::now() - start < 5s) std::this_thread::yield();
         _exit(testing::Test::HasFailure() || Clock::now() - start >= 5s);
      }
      int status;
      ASSERT_EQ(waitpid(child, &status, 0), child);
      ASSERT_EQ(status, 0) << "run " << run;
   }
}

}
