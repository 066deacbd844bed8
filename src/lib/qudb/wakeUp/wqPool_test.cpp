#include <tavrik/lib/wqPool.h>

#include <sys/wait.h>

#include <functional>

#include <gtest/gtest.h>

#include <tavrik/lib/qudb/result.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/qudb/containers/testPool.h"
#include "lib/qudb/testPoll.h"

using namespace Tavrik::Qudb;

namespace {

struct Client {
   WQPoolRegistration* registration = nullptr;
   int calls = 0;
   std::function<void()> action = [] {};

   int Register(WQPool* wqp, IQudbPoll* poll) {
      auto const call = [](void* data) {
         ++static_cast<Client*>(data)->calls;
         static_cast<Client*>(data)->action();
      };
      return WQPool_Register(wqp, poll, call, this, &registration);
   }
};

class WQPoolTest : public testing::Test {
protected:
   WQPoolTest() { EXPECT_EQ(WQPool_CreatePoolData(&wqp, nullptr), 0); }
   ~WQPoolTest() {
      EXPECT_EQ(MeteredPool::blocks, 0);
      EXPECT_EQ(poll.references, 0);
      EXPECT_EQ(poll.Registrations(), 0u);
   }

   TestPoll poll;
   WQPool wqp = {MeteredPool()};
   Client first, second;
};

}

TEST_F(WQPoolTest, RunsOnceWhatWasWoken) {
   EXPECT_EQ(WQPool_Register(&wqp, &poll, nullptr, nullptr, &first.registration),
             QUDB_E_BAD_POINTER);
   ASSERT_EQ(first.Register(&wqp, &poll), 0);
   ASSERT_EQ(second.Register(&wqp, &poll), 0);
   EXPECT_EQ(poll.Registrations(), 1u);
   for (int i = 0; i < 3; ++i) EXPECT_EQ(WQPool_WakeUp(&wqp, first.registration), 0);
   EXPECT_EQ(poll.Run(), 1);
   EXPECT_EQ(poll.Run(), 0);
   EXPECT_EQ(first.calls, 1);
   EXPECT_EQ(second.calls, 0);

   // The newer one runs first, and takes everything away under the callback.
   second.action = [&] {
      WQPool_Unregister(&wqp, first.registration);
      WQPool_Unregister(&wqp, second.registration);
      WQPool_FreePool(&wqp);
   };
   for (Client* client : {&first, &second}) WQPool_WakeUp(&wqp, client->registration);
   poll.Run();
   EXPECT_EQ(first.calls, 1);
}

TEST_F(WQPoolTest, TheLastCallbackFinishesTheFreeing) {
   ASSERT_EQ(first.Register(&wqp, &poll), 0);
   WQPool_FreePool(&wqp);
   first.action = [&] { WQPool_Unregister(&wqp, first.registration); };
   WQPool_WakeUp(&wqp, first.registration);
   poll.Run();
}

TEST_F(WQPoolTest, OutlivesAPollObjectThatRefuses) {
   poll.refusing = true;
   EXPECT_LT(first.Register(&wqp, &poll), 0);
   poll.refusing = false;
   ASSERT_EQ(first.Register(&wqp, &poll), 0);

   poll.refusing = true;
   EXPECT_EQ(WQPool_WakeUp(&wqp, first.registration), 0);
   poll.Run();
   EXPECT_EQ(first.calls, 1);
   EXPECT_EQ(WQPool_WakeUp(&wqp, first.registration), QUDB_E_FAIL);
   poll.refusing = false;
   EXPECT_EQ(WQPool_WakeUp(&wqp, first.registration), 0);
   poll.Run();
   EXPECT_EQ(first.calls, 2);
   WQPool_Unregister(&wqp, first.registration);
   WQPool_FreePool(&wqp);
}

TEST(WQPool, MayGoWhileCallbacksRun) {
   TestPoll poll;
   poll.Start(2);
   for (int round = 0; round < 1000; ++round) {
      TestHeap heap(4096);
      WQPool* wqp;
      ASSERT_EQ(WQPool_AllocPool(&heap, nullptr, &wqp), 0);
      WQPoolRegistration* registration;
      ASSERT_EQ(WQPool_Register(
                   wqp, &poll, [](void*) {}, nullptr, &registration),
                0);
      for (int i = 0; i < round % 50; ++i) ASSERT_EQ(WQPool_WakeUp(wqp, registration), 0);
      WQPool_Unregister(wqp, registration);
      WQPool_FreePool(wqp);
   }
   poll.Stop();
   EXPECT_EQ(poll.references, 0);
}

TEST(WQPool, AnotherProcessCanOnlyWake) {
   Tavrik::Lib::ScratchDirectory directory;
   TestHeap heap(4096, (directory / "heap").c_str());
   TestPoll poll;
   WQPool* wqp;
   ASSERT_EQ(WQPool_AllocPool(&heap, directory.Path().c_str(), &wqp), 0);
   Client client;
   ASSERT_EQ(client.Register(wqp, &poll), 0);
   if (fork() == 0) {
      IQudbPoll* other;
      _exit(WQPool_GetPoll(wqp, client.registration, &other) != QUDB_E_WRONG_PROCESS ||
            WQPool_Unregister(wqp, client.registration) != QUDB_E_WRONG_PROCESS ||
            WQPool_WakeUp(wqp, client.registration) != 0);
   }
   int status;
   wait(&status);
   EXPECT_EQ(status, 0);
   poll.Run();
   EXPECT_EQ(client.calls, 1);
   WQPool_Unregister(wqp, client.registration);
   WQPool_FreePool(wqp);
   EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}
