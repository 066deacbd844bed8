/*
 * Checks that holds belong to threads, that one of two readers can upgrade, that misuse ends the
 * process, and that writers exclude everybody under load. Elsewhere runs code on a second thread,
 * as the lock answers each thread by its own holds. IsReady takes a thread for blocked when it
 * hasn't finished after a short wait.
 */
#include "posix/thread/rwLockImpl.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include <tavrik/system/thread.h>

namespace Tavrik::System {

namespace {

// Runs the function on a thread of its own. Get() waits for its end.
template <class F>
auto Elsewhere(F function) {
   return std::async(std::launch::async, function);
}

bool IsReady(std::future<void> const& future) {
   // False says only that 20 ms weren't enough; a slow thread looks the same as a blocked one.
   return future.wait_for(std::chrono::milliseconds(20)) == std::future_status::ready;
}

}

TEST(RWLock, HoldsBelongToTheThread) {
   Ref<RWLockImpl> lock(new RWLockImpl);
   EXPECT_TRUE(lock->IsUnlocked());
   lock->ReadLock();
   lock->ReadLock();
   lock->Unlock();
   EXPECT_TRUE(lock->IsReadLocked());
   Elsewhere([&] {
      EXPECT_TRUE(lock->IsUnlocked());
      ReadGuard guard(*lock);
      EXPECT_TRUE(lock->IsReadLocked());
   }).get();

   // One of two read locks is left and the other thread's is gone, so `_state` is 1 and the
   // upgrade needn't wait.
   EXPECT_TRUE(lock->UpgradeReadLock());
   EXPECT_TRUE(lock->IsWriteLocked());
   auto reader = Elsewhere([&] { ReadGuard guard(*lock); });
   EXPECT_FALSE(IsReady(reader));
   lock->DowngradeWriteLock();
   // The reader gets through while this thread still holds its read lock.
   reader.get();
   EXPECT_TRUE(lock->IsReadLocked());
   lock->Unlock();
   EXPECT_TRUE(lock->IsUnlocked());
}

// Two readers that both wait for the other one to go would wait for ever.
TEST(RWLock, OnlyOneReaderUpgrades) {
   Ref<RWLockImpl> lock(new RWLockImpl);
   lock->ReadLock();
   std::promise<void> reading;
   auto upgrader = Elsewhere([&] {
      lock->ReadLock();
      reading.set_value();
      EXPECT_TRUE(lock->UpgradeReadLock());
      lock->Unlock();
   });
   reading.get_future().get();
   // The wait also gives the upgrader time to set `_upgrading`, so that the next call is refused.
   EXPECT_FALSE(IsReady(upgrader));
   EXPECT_FALSE(lock->UpgradeReadLock());
   EXPECT_TRUE(lock->IsReadLocked());
   // `_state` falls from 2 to 1, which wakes the upgrader.
   lock->Unlock();
   upgrader.get();
}

TEST(RWLock, MisuseEndsTheProcess) {
   Ref<RWLockImpl> lock(new RWLockImpl);
   // Each misuse runs in a child process, so the hold in this one changes only by the calls in
   // between: 0, 1, 2, back to 0, then -1.
   EXPECT_DEATH(lock->Unlock(), "it != locks.end\\(\\)");
   EXPECT_DEATH(lock->DowngradeWriteLock(), "it->second == -1");
   lock->ReadLock();
   EXPECT_DEATH(lock->WriteLock(), "locks.find\\(this\\) == locks.end\\(\\)");
   lock->ReadLock();
   EXPECT_DEATH(lock->UpgradeReadLock(), "it->second == 1");
   lock->Unlock();
   lock->Unlock();
   WriteGuard guard(*lock);
   EXPECT_DEATH(lock->ReadLock(), "locks.find\\(this\\) == locks.end\\(\\)");
}

// A wake-up that goes to the wrong waiter leaves everybody waiting.
TEST(RWLock, WritersExcludeAllAndNobodyIsForgotten) {
   Ref<RWLockImpl> lock(new RWLockImpl);
   std::atomic<int> readers = 0, writers = 0;
   auto write = [&] {
      EXPECT_EQ(writers.fetch_add(1), 0);
      EXPECT_EQ(readers, 0);
      writers--;
   };
   std::vector<std::thread> threads;
   for (int id = 0; id < 6; id++)
      threads.emplace_back([&, id] {
         for (int i = 0; i < 5000; i++) {
            // With id 2, i = 2 writes. i = 7 reads, tries to upgrade as 7 % 5 is 2, and downgrades
            // again, being odd. i = 12 upgrades too but leaves with the write lock. Id 5 never
            // upgrades.
            if (i % 6 == id) {
               WriteGuard guard(*lock);
               write();
               continue;
            }
            ReadGuard guard(*lock);
            readers++;
            EXPECT_EQ(writers, 0);
            // Must come before the upgrade, since write() expects no readers.
            readers--;
            // A refused thread goes on to the next round, and its guard gives up the read lock
            // that the other upgrader waits for.
            if (i % 5 != id || !lock->UpgradeReadLock()) continue;
            write();
            if (i % 2) lock->DowngradeWriteLock();
         }
      });
   for (auto& thread : threads) thread.join();
}

}
