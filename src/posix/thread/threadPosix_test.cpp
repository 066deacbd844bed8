/*
 * Runs real threads and checks how they start, end, sleep and wait. Results come back through
 * promises, because a thread made by CreateThread is detached and cannot be joined. Farewell looks
 * at the end of a thread from inside: its destructor runs while the slots are being released and
 * uses them once more. Interruptions sends signals during the timed calls, which have to last
 * their full time all the same.
 */
#include "posix/thread/threadPosix.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>
#include <unistd.h>

#include <future>
#include <thread>

#include <tavrik/system/clock.h>
#include <tavrik/system/systemException.h>

namespace Tavrik::System {

namespace {

// Looks at its thread when the thread has let go of it.
class Farewell : public ObjectImpl {
public:
   Farewell(TlsKey key, std::promise<Thread*>& seen) : _key(key), _seen(seen) {}
   ~Farewell() override {
      Thread* thread = GetThisThread();
      // Cleanup takes the slots away before it releases the objects, so this one is no longer
      // found.
      EXPECT_EQ(thread->GetTls(_key), nullptr);
      // Goes into new slots, which the next round of Cleanup releases.
      thread->SetTls(_key, new ObjectImpl);
      EXPECT_NE(thread->GetTls(_key), nullptr);
      _seen.set_value(thread);
   }

private:
   TlsKey _key;
   std::promise<Thread*>& _seen;
};

// Signals the process every millisecond.
class Interruptions {
public:
   Interruptions() {
      struct sigaction action = {};
      // SIGALRM would end the process without a handler. An empty one is enough to make nanosleep
      // and ppoll return EINTR.
      action.sa_handler = [](int) {};
      sigaction(SIGALRM, &action, nullptr);
      itimerval every = {{0, 1000}, {0, 1000}};
      setitimer(ITIMER_REAL, &every, nullptr);
   }
   ~Interruptions() {
      // A zero time stops the timer. The handler stays, so a signal still on its way does no harm.
      itimerval never = {};
      setitimer(ITIMER_REAL, &never, nullptr);
   }
};

}

// A slot object that is still alive when its thread ends must find the same thread object: a second
// one would never be cleaned up.
TEST(Thread, SlotObjectsEndWithTheirThread) {
   TlsKey key = ReserveTlsKey();
   for (bool ours : {true, false}) {
      SCOPED_TRACE(ours ? "started by the library" : "foreign");
      std::promise<Thread*> running, ending;
      auto body = [&] {
         GetThisThread()->SetTls(key, new Farewell(key, ending));
         running.set_value(GetThisThread());
      };
      if (ours) {
         Ref<Thread> thread;
         ThreadPosix::CreateThread(Functor<void>(body), 256, thread);
         // Set on the thread's way out, after `running`. The reference in `thread` keeps the
         // address from being used again.
         EXPECT_EQ(ending.get_future().get(), thread.Get());
         EXPECT_EQ(running.get_future().get(), thread.Get());
      } else {
         // Key destructors run before join returns, so both promises are set by then.
         std::thread(body).join();
         EXPECT_EQ(ending.get_future().get(), running.get_future().get());
      }
   }
}

TEST(Thread, HasTheStackThatWasAskedFor) {
   std::promise<size_t> size;
   Ref<Thread> thread;
   ThreadPosix::CreateThread(Functor<void>([&] {
                                pthread_attr_t attributes;
                                size_t bytes = 0;
                                pthread_getattr_np(pthread_self(), &attributes);
                                pthread_attr_getstacksize(&attributes, &bytes);
                                pthread_attr_destroy(&attributes);
                                size.set_value(bytes);
                             }),
                             256, thread);
   // 256 * 1024 = 262144, times 8 in instrumented code.
   EXPECT_EQ(size.get_future().get(), 262144u * kStackScale);
}

TEST(Thread, AFailedStartLeavesNothing) {
   auto witness = std::make_shared<int>();
   Ref<Thread> thread;
   // A stack of 0 bytes is below the system's minimum, so setting the size fails before a thread
   // is started.
   EXPECT_THROW(ThreadPosix::CreateThread(Functor<void>([witness] {}), 0, thread), SystemException);
   EXPECT_FALSE(thread);
   // The record and its copy of the function are gone; the test holds the last pointer.
   EXPECT_EQ(witness.use_count(), 1);
}

TEST(Thread, WaitsUntilADescriptorIsReady) {
   int pipe[2];
   ASSERT_EQ(pipe2(pipe, O_CLOEXEC), 0);
   Thread* thread = GetThisThread();
   // Less than a millisecond counts as 0, so this looks once at the empty pipe.
   EXPECT_FALSE(thread->TimedWait(pipe[0], 500));
   std::thread writer([&] { EXPECT_EQ(write(pipe[1], "x", 1), 1); });
   thread->Wait(pipe[0]);
   EXPECT_TRUE(thread->TimedWait(pipe[0], 0));
   writer.join();

   // Periodic signals neither cut a sleep short nor keep a wait going for ever.
   Interruptions interruptions;
   int64_t start = GetMonotonicTime();
   thread->Sleep(30000);
   EXPECT_GE(GetMonotonicTime() - start, 30000);
   start = GetMonotonicTime();
   // The writing end does not become readable, so the time limit has to end this wait.
   EXPECT_FALSE(thread->TimedWait(pipe[1], 30000));
   EXPECT_GE(GetMonotonicTime() - start, 30000);
   close(pipe[0]);
   close(pipe[1]);
}

}
