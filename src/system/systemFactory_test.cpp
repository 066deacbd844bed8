/*
 * Checks that racing first calls agree on one factory, that it makes a working pool from null
 * settings, and that SystemException keeps the error number it was given.
 */
#include <tavrik/system/systemFactory.h>

#include <gtest/gtest.h>

#include <future>
#include <thread>
#include <vector>

#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::System {
namespace {

TEST(SystemFactory, ThreadsThatStartTogetherShareOne) {
   // Sized before the threads start, so the references they write through stay valid, and each
   // thread has an element of its own.
   std::vector<SystemFactory*> found(8);
   std::vector<std::thread> threads;
   for (SystemFactory*& factory : found)
      threads.emplace_back([&factory] { factory = GetSystemFactory(); });
   for (std::thread& thread : threads) thread.join();
   EXPECT_EQ(found, std::vector(8, GetSystemFactory()));
}

TEST(SystemFactory, MakesAPoolWithoutSettings) {
   Service::CapturedLog const log;
   Service::SetDefaultLogger(log.logger.Get());
   Ref<ThreadPool> pool;
   GetSystemFactory()->CreateThreadPool(nullptr, pool);
   std::promise<void> done;
   pool->ScheduleWorkItem([&] { done.set_value(); });
   done.get_future().wait();
   pool->RequestShutdown();
   EXPECT_TRUE(pool->WaitShutdown(-1));
}

TEST(SystemException, CarriesTheErrorOfTheFailedCall) {
   errno = ENOENT;
   SystemErrorCode const code;
   // SystemErrorCode has read errno when it was constructed; clearing errno here shows that the
   // exception uses the stored number and not the current one.
   errno = 0;
   SystemException const error(code);
   EXPECT_EQ(error.GetErrorCode(), ENOENT);
   EXPECT_STREQ(error.what(), "No such file or directory");
   try {
      ThrowSystemMemoryException();
   } catch (SystemException const& noMemory) {
      EXPECT_EQ(noMemory.GetErrorCode(), ENOMEM);
   }
}

}
}
