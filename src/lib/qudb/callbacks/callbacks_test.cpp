#include <sys/resource.h>

#include <list>
#include <semaphore>

#include "lib/qudb/testDatabase.h"
#include "lib/qudb/testPoll.h"

using namespace Tavrik::Qudb;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct QudbCallbacks : testing::Test, TestDatabase {
   TestPoll poll;
   TestListener listener{*this};
};

TEST_F(QudbCallbacks, OneCallForEachInstanceWithItsLastValues) {
   listener.Watch("/car/##/", 1);
   listener.Watch("/car/#1/y/", 2);
   listener.Watch("/car/#/", 3);
   listener.Watch("/car/", 4, 0);
   listener.Watch("/car/", 5, QUDB_CB_SUBTREE);
   Set({{"/car/#1/x/", "7"}, {"/car/#1/x/", "8"}});
   Qudb_BeginTransaction(ctx);
   Set({{"/car/#2/x/", "3"}, {"/car/#1/y/", "2"}, {"/car/#1/x/", "1"}});
   Qudb_EndTransaction(ctx, true);
   EXPECT_THAT(listener.Deliver(), ElementsAre("5:", "3: /car/#1/x/=1 /car/#1/y/=2",
                                               "3: /car/#2/x/=3", "2: /car/#1/y/=2"));

   EXPECT_EQ(Qudb_UnregisterCallback(listener.ctx, "/car/", 6), 1);
   EXPECT_EQ(Qudb_UnregisterCallback(listener.ctx, "/car", 5), 0);
   Set({{"/car/##1/x/", "1"}});
   EXPECT_THAT(listener.Deliver(), ElementsAre("1: /car/##1/x/=1"));
   Qudb_Unset(ctx, "/car/##1/");
   Qudb_Unset(ctx, "/car/#2/");
   EXPECT_THAT(listener.Deliver(), ElementsAre("3: /car/#2/- /car/#2/x/-"));
}

TEST_F(QudbCallbacks, AnElementsRemovalTellsOfWhatTheRemoverDidNotSee) {
   listener.Watch("/car/#/", 1);
   listener.Watch("/car/#/y/", 2);
   auto const remover = NewContext();
   Qudb_BeginTransaction(remover.get());
   Qudb_Unset(remover.get(), "/car/#1/");
   Set({{"/car/#1/y/", "1"}});
   ASSERT_EQ(Qudb_EndTransaction(remover.get(), true), 0);
   EXPECT_THAT(listener.Deliver(), ElementsAre("2: /car/#1/y/-", "1: /car/#1/- /car/#1/y/-"));
}

TEST_F(QudbCallbacks, CompletionGetsTheCookie) {
   static uint32_t seen;
   QudbCompletionFn const complete = [](uintptr_t, uintptr_t, uint32_t cookie, int) {
      seen = cookie;
   };
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_COMPLETION_CB, uintptr_t(complete));
   ASSERT_EQ(Qudb_RegisterCompletionCallback(ctx, "/a/x/", 0, 0), 0);
   Qudb_BeginTransaction(ctx);
   Set({{"/a/x/", "1"}});
   EXPECT_EQ(Qudb_EndTransactionAsync(ctx, true, 42), 0);
   Qudb_ProcessCallbacks(ctx);
   EXPECT_EQ(seen, 42u);
}

TEST_F(QudbCallbacks, NoWakeUpIsLost) {
   auto const delivered = [&](char const* call) {
      return poll.RunUntil([&] { return listener.calls == std::vector<std::string>{call}; }) &&
             (listener.calls.clear(), true);
   };
   listener.Watch("/a/x/", 0, QUDB_CB_WANT_UPDATES | QUDB_CB_SUPPRESSIBLE);
   Set({{"/a/x/", "1"}});
   ASSERT_EQ(Qudb_PollRegister(listener.ctx, &poll), 0);
   EXPECT_TRUE(delivered("0: /a/x/=1"));

   Qudb_SuppressCallbacks(listener.ctx, true);
   Set({{"/a/x/", "2"}});
   poll.Run();
   EXPECT_THAT(listener.calls, IsEmpty());
   Qudb_SuppressCallbacks(listener.ctx, false);
   EXPECT_TRUE(delivered("0: /a/x/=2"));

   Set({{"/a/x/", "3"}});
   poll.refusing = true;
   EXPECT_TRUE(delivered("0: /a/x/=3"));
   Set({{"/a/x/", "4"}});
   poll.refusing = false;
   Set({{"/a/x/", "5"}});
   EXPECT_TRUE(delivered("0: /a/x/=5"));
}

TEST_F(QudbCallbacks, ACommitTriesAFailedPollObjectOnceForAllItsContexts) {
   auto const second = NewContext(), third = NewContext();
   for (QudbCtx* each : {listener.ctx, second.get(), third.get()}) {
      ASSERT_EQ(Qudb_RegisterCallback(each, "/a/x/", 0, 0), 0);
      ASSERT_EQ(Qudb_PollRegister(each, &poll), 0);
   }
   Set({{"/a/x/", "1"}});
   poll.refusing = true;
   poll.Run();
   Set({{"/a/x/", "2"}});
   poll.refusals = 0;
   Set({{"/car/#1/x/", "1"}});
   EXPECT_EQ(poll.refusals, 1);
}

// Not under the sanitizer of undefined behaviour, whose checks need descriptors themselves.
#ifndef __SANITIZE_ADDRESS__
TEST_F(QudbCallbacks, DeliveryNeedsNoNewDescriptor) {
   TestPoll other;
   listener.Watch("/a/x/");
   ASSERT_EQ(Qudb_PollRegister(listener.ctx, &poll), 0);
   rlimit before;
   getrlimit(RLIMIT_NOFILE, &before);
   rlimit const none = {3, before.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   int const refused = Qudb_PollRegister(ctx, &other);
   for (char const* value : {"1", "2"}) {
      Set({{"/a/x/", value}});
      poll.Run();
   }
   setrlimit(RLIMIT_NOFILE, &before);
   EXPECT_LT(refused, 0);
   EXPECT_THAT(listener.calls, ElementsAre("0: /a/x/=1", "0: /a/x/=2"));
}
#endif

TEST_F(QudbCallbacks, CallbackMayUnregisterNestAndFree) {
   listener.Watch("/car/#/");
   Set({{"/car/#1/x/", "1"}, {"/car/#2/x/", "2"}, {"/car/#3/x/", "3"}});
   listener.then = [&] {
      if (listener.calls.size() == 1) Qudb_ProcessCallbacks(listener.ctx);
      Qudb_UnregisterCallback(listener.ctx, "/car/#/", 0);
   };
   EXPECT_THAT(listener.Deliver(), ElementsAre("0: /car/#1/x/=1", "0: /car/#2/x/=2"));
   EXPECT_EQ(QudbGetNumDbCallbacks(db), 0);

   listener.Watch("/car/#/");
   Qudb_Unset(ctx, "/car/");
   listener.then = [&] { Qudb_FreeCtx(std::exchange(listener.ctx, nullptr)); };
   EXPECT_EQ(Qudb_ProcessCallbacks(listener.ctx), 0);
   EXPECT_EQ(listener.calls.size(), 1u);
}

TEST_F(QudbCallbacks, SecondThreadLeavesItsWorkToTheFirst) {
   listener.Watch("/a/x/", 1);
   listener.Watch("/a/y/", 2);
   listener.then = [&] {
      if (listener.calls.size() > 1) return;
      std::jthread([&] {
         Set({{"/a/y/", "2"}});
         EXPECT_EQ(Qudb_ProcessCallbacks(listener.ctx), 1);
      }).join();
      EXPECT_EQ(listener.calls.size(), 1u);
   };
   Set({{"/a/x/", "1"}});
   EXPECT_THAT(listener.Deliver(), ElementsAre("1: /a/x/=1", "2: /a/y/=2"));
}

TEST_F(QudbCallbacks, AnyCommitWakesAWaiter) {
   static std::counting_semaphore<> waiting(0), woken(0);
   QudbWaitFn const wait = [](uint32_t* remaining) {
      waiting.release();
      if (!woken.try_acquire_for(std::chrono::seconds(30))) *remaining = 0;
      return 0;
   };
   Qudb_SetCtxParam(listener.ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(wait));
   Qudb_PollRegisterEx(
      listener.ctx, &poll, [](void*) { woken.release(); }, nullptr);
   poll.Start();
   std::jthread const writer([&] {
      for (char const* value : {"1", "2"}) {
         waiting.acquire();
         Set({{"/a/x/", value}});
      }
   });
   EXPECT_EQ(Qudb_WaitForChange(listener.ctx, "/a/x/", "2", true, 1), 0);
   poll.Stop();
}

TEST_F(QudbCallbacks, ContextsComeAndGoWhileOthersCommit) {
   struct Watching {
      QudbCtx* ctx;
      bool freesItself;
      std::atomic<int> last = -1;
   };
   QudbUpdateFn const note = [](uintptr_t data, uintptr_t, QudbUpdateInfo* update) {
      auto& watching = *reinterpret_cast<Watching*>(data);
      watching.last = std::atoi(update->value);
      if (watching.freesItself) Qudb_FreeCtx(watching.ctx);
   };
   std::list<Watching> all;
   std::vector<Watching*> survivors;
   poll.Start(2);
   {
      std::vector<std::jthread> writers;
      for (int i = 0; i < 4; ++i) {
         writers.emplace_back([own = NewContext()](std::stop_token stop) {
            for (int n = 1; !stop.stop_requested(); ++n) {
               Qudb_SetInt(own.get(), "/a/x/", n);
               std::this_thread::yield();
            }
         });
      }
      for (int i = 0; i < 600; ++i) {
         Watching& watching = all.emplace_back(NewContext().release(), i % 30 % 2 == 1);
         QudbCtx* const made = watching.ctx;
         Qudb_SetCtxParam(made, QUDB_CTXPARAM_UPDATE_CB, uintptr_t(note));
         Qudb_SetCtxParam(made, QUDB_CTXPARAM_CLIENT_DATA, uintptr_t(&watching));
         Qudb_RegisterCallback(made, "/a/x/", QUDB_CB_WANT_UPDATES, 0);
         ASSERT_EQ(Qudb_PollRegister(made, &poll), 0);
         if (i % 30 == 0) {
            survivors.push_back(&watching);
         } else if (!watching.freesItself) {
            while (i % 4 == 0 && watching.last < 0) std::this_thread::yield();
            Qudb_FreeCtx(made);
         }
      }
   }
   Set({{"/a/x/", "0"}});
   for (Watching* watching : survivors)
      EXPECT_TRUE(poll.RunUntil([&] { return watching->last == 0; }));
   EXPECT_TRUE(poll.RunUntil([&] { return QudbGetNumDbCallbacks(db) == int(survivors.size()); }));
   poll.Stop();
   for (Watching* watching : survivors) Qudb_FreeCtx(watching->ctx);
}

}
