/*
 * Checks that mutexes and conditions end the process on misuse, and that a waitable object gives
 * up its lock while it waits and has it back afterwards. The death test gets its objects from the
 * system factory and runs each misuse in a child process. The other tests use a Door, with a
 * second thread that sets a flag under the lock and wakes the first.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <functional>
#include <limits>
#include <thread>

#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::System {
namespace {

class Door : public WaitableObjectImpl {};

// Claims to be locked, so that only its class can be what Wait objects to.
class ForeignMutex : public LockableObjectImpl, public virtual Mutex {
   void Lock() override {}
   void Unlock() override {}
   bool IsLocked() override { return true; }
};

TEST(MutexDeathTest, MisuseEndsTheProcess) {
   struct Misuse {
      std::function<void(Mutex&, Condition&)> use;
      char const* text;
   };
   // The patterns include the quotes around the expression: without them, the one for
   // `_mutex.IsLocked()` would also match `!_mutex.IsLocked()`.
   for (Misuse const &misuse :
        {Misuse{[](Mutex&mutex, Condition&) { mutex.Lock(), mutex.Lock(); },
                "\"!_mutex.IsLocked\\(\\)\""},
         Misuse{[](Mutex&mutex, Condition&) {
                   // IsLocked speaks of the calling thread, so a mutex that another thread locked
                   // counts as not locked here.
                   std::thread([&] { mutex.Lock(); }).join();
                   mutex.Unlock();
                },
                "\"_mutex.IsLocked\\(\\)\""},
         Misuse{[](Mutex&mutex, Condition&) { mutex.Lock(), mutex.DecRef(); },
                "\"!_mutex.IsLocked\\(\\)\""},
         Misuse{[](Mutex&mutex, Condition&condition) { condition.Wait(&mutex); },
                "\"mutexImpl->_mutex._owner == self\""},
         Misuse{[](Mutex&, Condition&condition) { condition.Wait(new ForeignMutex()); },
                "\"mutexImpl != __null\""},
         Misuse{[](Mutex&, Condition&condition) { condition.TimedWait(nullptr, 1); },
                "\"mutexImpl != __null\""}}) {
      SCOPED_TRACE(misuse.text);
      Ref<Mutex> mutex;
      GetSystemFactory()->CreateSimpleMutex(mutex);
      Ref<Condition> condition;
      GetSystemFactory()->CreateCondition(condition);
      EXPECT_EXIT(misuse.use(*mutex, *condition), testing::KilledBySignal(SIGABRT), misuse.text);
   }
}

TEST(WaitableObject, WaitLetsTheOthersInAndTakesTheLockBack) {
   Ref<Door> door = MakeRef<Door>();
   bool open = false;
   Guard guard(*door);
   // Can't get past its Guard until Wait frees the lock, so the loop below waits at least once.
   std::thread opener([&] {
      EXPECT_FALSE(door->IsLocked());
      Guard guard(*door);
      open = true;
      door->Signal();
   });
   while (!open) door->Wait();
   EXPECT_TRUE(door->IsLocked());
   // Joining with the lock held can't hang: Wait got the lock back only after the opener's Guard
   // had let it go.
   opener.join();
}

TEST(WaitableObject, TimedWaitKeepsItsDeadline) {
   Ref<Door> door = MakeRef<Door>();
   bool open = false;
   Guard guard(*door);
   auto const start = std::chrono::steady_clock::now();
   EXPECT_FALSE(door->TimedWait(0));
   EXPECT_FALSE(door->TimedWait(std::numeric_limits<int64_t>::min()));
   // A wake-up without a signal returns true and starts another 20 ms; the loop ends with the
   // first wait that runs its full time.
   while (door->TimedWait(20000)) {
   }
   EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
   EXPECT_TRUE(door->IsLocked());

   // The longest duration overflows when added to the present time; the wait must still last until
   // the opener comes.
   std::thread opener([&] {
      Guard guard(*door);
      open = true;
      door->Broadcast();
   });
   while (!open) EXPECT_TRUE(door->TimedWait(std::numeric_limits<int64_t>::max()));
   opener.join();
}

}
}
