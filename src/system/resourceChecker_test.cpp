/*
 * Checks the limits with a subclass whose measurement each test supplies, and the real memory and
 * descriptor checkers against the test process itself. Three of the tests need no timer, as they
 * call DoCheck directly or just Configure; one lets the timers run. What happened is read from the
 * log text that `pool.End()` returns.
 */
#include <tavrik/system/resourceChecker.h>

#include <sys/resource.h>

#include <future>

#include <gmock/gmock.h>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"
#include "posix/pool/testPool.h"

namespace Tavrik::System {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Measures what the test says.
class TestChecker : public ResourceChecker {
public:
   TestChecker() : ResourceChecker("Test") {}
   std::function<int()> measure;

protected:
   void SetSysLimit(int) override {}
   int GetCurrentUsage() override { return measure(); }
};

TEST(ResourceChecker, ActsOnlyAboveALimit) {
   ScopedPool pool;
   auto app = MakeRef<Service::TestApp>();
   ASSERT_TRUE(Service::InstallApp(app.Get()));
   auto checker = MakeRef<TestChecker>();
   int usage = 0;
   checker->measure = [&] { return usage; };
   checker->Configure(0, 10, 20, 0);
   // Values on both sides of each limit: 10 and 20 equal one and don't exceed it, 11 and 21 are
   // just above. Only 21 stops the application.
   for (int next : {10, 11, 20, 21}) {
      usage = next;
      checker->DoCheck();
      EXPECT_EQ(app->stops, usage == 21);
   }
   // The usage is still 21, but with both limits off the count of stops stays at 1.
   checker->Configure(0, 0, 0, 0);
   checker->DoCheck();
   EXPECT_EQ(app->stops, 1);
   EXPECT_THAT(pool.End(),
               AllOf(Not(HasSubstr("value 10 ")), HasSubstr("value 11 exceeds soft limit 10."),
                     HasSubstr("value 20 exceeds soft limit 10."),
                     HasSubstr("value 21 exceeds hard limit 20. Shutting down process.")));
}

// Nobody else needs to hold the checker.
TEST(ResourceChecker, GoesOnUntilItIsStopped) {
   ScopedPool pool;
   std::promise<Ref<TestChecker>> second;
   {
      auto checker = MakeRef<TestChecker>();
      // `self` is a plain pointer, because a Ref kept in the checker's own member would keep it
      // alive for good. The second measurement proves that the first check has set another timer.
      checker->measure = [&, self = checker.Get(), count = 0]() mutable {
         if (++count == 2) second.set_value(self);
         return 0;
      };
      checker->Start();  // without an interval nothing begins
      checker->Configure(1, 10, 0, 0);
      checker->Start();
      // Replaces the timer of the call before.
      checker->Start();
   }
   // The second check may still be running. Whether it or Stop gets the lock first, no timer is
   // left.
   second.get_future().get()->Stop();
   std::string const log = pool.End();
   EXPECT_THAT(log, HasSubstr("Check resources every 1 secs, soft limit 10, hard limit 0."));
   EXPECT_THAT(log, HasSubstr("Resource checker stopped."));
}

TEST(ResourceChecker, MeasuresTheAddressSpace) {
   ScopedPool pool;
   Ref<ResourceChecker> checker;
   CreateMemoryChecker(checker);
   checker->Configure(0, 1000, 0, 0);
   checker->DoCheck();
   // At least four digits, as a smaller value could not exceed 1000.
   EXPECT_THAT(pool.End(), ContainsRegex("Current value [0-9]{4,} exceeds soft limit 1000."));
}

TEST(ResourceChecker, LimitsTheDescriptorsOfTheProcess) {
   ScopedPool pool;
   Ref<ResourceChecker> checker;
   CreateHandleChecker(checker);
   // Applies to the whole test process and outlasts this test.
   checker->Configure(0, 0, 0, 200);
   rlimit limit;
   ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
   EXPECT_EQ(limit.rlim_cur, 200u);
   EXPECT_EQ(limit.rlim_max, 200u);
}

}
}
