/*
 * Tests wait queues, mutexes and recursive mutexes among threads and among forked processes.
 * Objects that several processes use lie in a shared mapping made before the fork, and the
 * children report through their exit status. Several tests run once without a path, where a queue
 * uses pipes and a mutex sleeps on a word in memory, and once with a path, where FIFOs appear in a
 * scratch directory. The longest test counts under contention and measures each wait for the lock.
 */
#include <tavrik/lib/sync.h>

#include <poll.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>

#include <gtest/gtest.h>

#include "lib/misc/scratchDirectory.h"

using Tavrik::Lib::ScratchDirectory;

namespace {

// A timeout of 0 asks for the state now, without waiting for a wake-up.
bool IsReadable(int descriptor) {
   pollfd waiter = {descriptor, POLLIN, 0};
   return poll(&waiter, 1, 0) == 1;
}

// In memory that child processes share.
template <class T>
class Shared {
public:
   // The mapping must exist before the fork: parent and children then see the same pages, where
   // ordinary memory would be copied on the first write.
   Shared()
      : _object(new (mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS,
                          -1, 0)) T()) {}
   ~Shared() { munmap(_object, sizeof(T)); }
   T* operator->() { return _object; }
   T& operator*() { return *_object; }

private:
   T* const _object;
};

// The value is a plain int on purpose: if two processes were ever inside the lock together,
// increments could be lost and the sum would come out too small.
struct Counter {
   SyncMutex mutex;
   int value;
};

// The longest wait for the lock in so many rounds.
std::chrono::steady_clock::duration Count(Counter* counter, int rounds) {
   using Clock = std::chrono::steady_clock;
   Clock::duration longest{};
   for (int i = 0; i < rounds; ++i) {
      auto const start = Clock::now();
      EXPECT_TRUE(SyncMutex_Lock(&counter->mutex));
      longest = std::max(longest, Clock::now() - start);
      ++counter->value;
      EXPECT_TRUE(SyncMutex_Unlock(&counter->mutex));
   }
   return longest;
}

// Whether none of them had to wait for a second.
bool CountInProcesses(Counter* counter, int processes, int rounds, void (*prepare)()) {
   std::vector<pid_t> workers(processes);
   for (pid_t& worker : workers) {
      worker = fork();
      // The parent goes on to start the next worker. The child leaves through _exit below, so it
      // neither returns into the test runner nor runs exit handlers inherited from the parent.
      if (worker != 0) continue;
      prepare();
      _exit(Count(counter, rounds) < std::chrono::seconds(1) ? 0 : 1);
   }
   bool good = true;
   for (pid_t worker : workers) {
      int status;
      waitpid(worker, &status, 0);
      // A status of 0 means a normal exit with code 0, so a worker killed by a signal counts as
      // bad too.
      good &= status == 0;
   }
   return good;
}

}

TEST(SyncWaitQ, AWakeUpReachesAllWhoJoinedBefore) {
   ScratchDirectory directory;
   std::string const path = directory / "q";
   for (char const* name : {static_cast<char const*>(nullptr), path.c_str()}) {
      SCOPED_TRACE(name ? name : "anonymous");
      SyncWaitQ queue;
      ASSERT_TRUE(SyncWaitQ_Init(&queue, name));
      // The name ends in the generation in hexadecimal, with nothing for 0: the first round uses
      // "q." and its wake-up moves the queue on to "q.1".
      for (char const* fifo : {"q.", "q.1"}) {
         int const first = SyncWaitQ_Add(&queue), second = SyncWaitQ_Add(&queue);
         EXPECT_EQ(access((directory / fifo).c_str(), F_OK) == 0, name != nullptr);
         EXPECT_FALSE(IsReadable(first));
         EXPECT_TRUE(SyncWaitQ_WakeUp(&queue));
         // Finds no mark of a waiter and does nothing. If it started another generation, the next
         // round would not find "q.1".
         EXPECT_TRUE(SyncWaitQ_WakeUp(&queue));
         EXPECT_TRUE(IsReadable(first));
         EXPECT_TRUE(IsReadable(second));
         EXPECT_TRUE(SyncWaitQ_Remove(&queue, first));
         EXPECT_TRUE(SyncWaitQ_Remove(&queue, second));
      }
      // The only waiter has gone.
      EXPECT_TRUE(SyncWaitQ_Remove(&queue, SyncWaitQ_Add(&queue)));
      // The mark of the waiter is still set, so this writes to a FIFO or pipe that nobody waits
      // on. That must succeed and, with a path, remove the FIFO.
      EXPECT_TRUE(SyncWaitQ_WakeUp(&queue));
      SyncWaitQ_Destroy(&queue);
   }
   EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}

// Whoever may write to the directory must not lead us to another file.
TEST(SyncWaitQ, OnlyAFifoWillDo) {
   ScratchDirectory directory;
   std::string const victim = directory.Write("victim", "text");
   SyncWaitQ queue;
   ASSERT_TRUE(SyncWaitQ_Init(&queue, (directory / "q").c_str()));
   // This is the name of generation 0, so mkfifo finds it taken and the open refuses to follow the
   // link.
   std::filesystem::create_symlink(victim, directory / "q.");
   EXPECT_EQ(SyncWaitQ_Add(&queue), -1);
   EXPECT_FALSE(SyncWaitQ_WakeUp(&queue));
   // The wake-up removes the link and not its target, and its "X" must not have landed in the
   // file.
   EXPECT_EQ(directory.Read("victim"), "text");
}

// Clients can use up all descriptors: a mutex must still work.
TEST(SyncMutex, NeedsNoDescriptorToWait) {
   Shared<Counter> counter;
   ASSERT_TRUE(SyncMutex_Init(&counter->mutex, nullptr));
   // The limit is lowered in the children alone. From then on they can open nothing new, so a lock
   // that needed a descriptor to sleep would fail here.
   EXPECT_TRUE(CountInProcesses(&*counter, 4, 20'000, [] {
      rlimit const none = {0, 0};
      setrlimit(RLIMIT_NOFILE, &none);
   }));
   EXPECT_EQ(counter->value, 80'000);
}

TEST(SyncMutex, OneSingletonForAllThreads) {
   static SyncMutex* singleton = nullptr;
   std::vector<SyncMutex*> found(8);
   std::vector<std::thread> threads;
   // Each thread writes to an element of its own, so the results need no lock.
   for (SyncMutex*& mutex : found) {
      threads.emplace_back([&] { mutex = SyncMutex_CreateSingleton(&singleton); });
   }
   for (std::thread& thread : threads) thread.join();
   EXPECT_EQ(found, std::vector<SyncMutex*>(8, singleton));
   EXPECT_TRUE(SyncMutex_Lock(singleton));
}

TEST(SyncRecMutex, IsHeldUntilTheLastUnlock) {
   SyncRecMutex mutex;
   ASSERT_TRUE(SyncRecMutex_Init(&mutex, nullptr));
   for (int i = 0; i < 3; ++i) EXPECT_TRUE(SyncRecMutex_Lock(&mutex));
   std::atomic<bool> entered = false;
   std::thread other([&] {
      SyncRecMutex_Lock(&mutex);
      entered = true;
      SyncRecMutex_Unlock(&mutex);
   });
   SyncRecMutex_Unlock(&mutex);
   SyncRecMutex_Unlock(&mutex);
   // Two of three unlocks leave a depth of 1. The pause gives the other thread time to enter, if
   // it wrongly could.
   usleep(20'000);
   EXPECT_FALSE(entered);
   SyncRecMutex_Unlock(&mutex);
   other.join();
}

// The child of a fork must not take its parent's hold for its own, and its death must not block
// those who wait: not as a zombie, and not when they have no descriptors.
TEST(SyncRecMutex, AWatchedOneNoticesADeadHolder) {
   for (bool collected : {false, true}) {
      Shared<SyncRecMutex> mutex;
      // The path makes the mutex a named one, which watching requires. Those who watch wait for
      // their turn on a word in memory, so no FIFO is made under it.
      ASSERT_TRUE(SyncRecMutex_Init(&*mutex, "/nowhere/mutex"));
      ASSERT_TRUE(SyncRecMutex_LockWatched(&*mutex));
      pid_t const holder = fork();
      // The child waits until the parent unlocks, then exits with 0 while holding the lock.
      if (holder == 0) _exit(!SyncRecMutex_LockWatched(&*mutex));
      usleep(150'000);
      // Had the child taken the parent's hold for its own, the depth would be 2 by now.
      EXPECT_EQ(mutex->depth, 1u);
      SyncRecMutex_Unlock(&*mutex);
      siginfo_t end;
      // WNOWAIT leaves the holder a zombie for the first round; in the second its id is gone
      // before the waiter asks.
      waitid(P_PID, holder, &end, WEXITED | (collected ? 0 : WNOWAIT));
      EXPECT_EQ(end.si_status, 0);

      pid_t const waiter = fork();
      if (waiter == 0) {
         rlimit const none = {0, 0};
         setrlimit(RLIMIT_NOFILE, &none);
         alarm(20);
         // The lock must be refused, so false becomes the exit code 0. If the waiter hangs
         // instead, the alarm kills it and the status is not 0.
         _exit(SyncRecMutex_LockWatched(&*mutex));
      }
      int status;
      waitpid(waiter, &status, 0);
      EXPECT_EQ(status, 0);
      if (!collected) waitpid(holder, &status, 0);
   }
}

// Programs of both word sizes map the same records.
TEST(WordSizeSync, RecordsLookTheSameInMemory) {
   SyncRecMutex mutex;
   ASSERT_TRUE(SyncRecMutex_Init(&mutex, "/tmp/x"));
   // Eight different bytes show both the place of the counter and its byte order, lowest first.
   mutex.mutex.queue.seq.Add(0x1122334455667788);
   ASSERT_TRUE(SyncRecMutex_Lock(&mutex));
   // The real thread id differs from run to run, so a known one takes its place.
   mutex.owner.Exchange(0x01020304);
   std::string expected(sizeof mutex, '\0');
   expected.replace(0, 1, "\1", 1);
   expected.replace(8, 8, "\x88\x77\x66\x55\x44\x33\x22\x11");
   expected.replace(20, 6, "/tmp/x");
   expected.replace(320, 5, "\4\3\2\1\1");
   EXPECT_EQ(std::string(reinterpret_cast<char const*>(&mutex), sizeof mutex), expected);
}

// A lost wake-up shows as a wait of five seconds.
TEST(SoakSyncMutex, ProcessesNeverWaitLong) {
   ScratchDirectory directory;
   std::string const path = directory / "mutex";
   for (char const* name : {static_cast<char const*>(nullptr), path.c_str()}) {
      for (int round = 0; round < 30; ++round) {
         int const processes = 2 + round % 3;
         SCOPED_TRACE(std::string(name ? "named, " : "anonymous, ") + std::to_string(processes));
         Shared<Counter> counter;
         ASSERT_TRUE(SyncMutex_Init(&counter->mutex, name));
         EXPECT_TRUE(CountInProcesses(&*counter, processes, 100'000, [] {}));
         EXPECT_EQ(counter->value, processes * 100'000);
         // Removes the FIFO of the current generation, as the next round starts again at
         // generation 0 under the same path.
         SyncMutex_Destroy(&counter->mutex);
      }
   }
}
