#include <tavrik/system/multiSynchronized.h>

#include <thread>

#include <gtest/gtest.h>

namespace Tavrik::System {
namespace {

// Threads that name the same objects in opposite orders must not wait for each other for ever.
TEST(MultiSynchronized, OverlappingSetsDoNotDeadlock) {
   RWLockableObjectImpl first, second;
   int64_t balance = 0;
   auto move = [&](RWLockableObject& from, RWLockableObject& to, int amount) {
      for (int i = 0; i < 10'000; ++i) {
         MultiSynchronized both;
         both.AddLockable(&from);
         both.AddLockable(&to);
         both.WriteLock();
         balance += amount;
      }
   };
   std::thread there([&] { move(first, second, 1); });
   std::thread back([&] { move(second, first, -1); });
   there.join();
   back.join();
   EXPECT_EQ(balance, 0);
   EXPECT_TRUE(first.IsUnlocked());
}

TEST(MultiSynchronizedDeathTest, ServesForOneLocking) {
   RWLockableObjectImpl object;
   MultiSynchronized once;
   once.AddLockable(&object);
   once.ReadLock();
   EXPECT_TRUE(object.IsReadLocked());
   once.Unlock();
   EXPECT_TRUE(object.IsUnlocked());
   once.Unlock();
   EXPECT_EXIT(once.ReadLock(), testing::KilledBySignal(SIGABRT), "!_isLocked");
}

}
}
