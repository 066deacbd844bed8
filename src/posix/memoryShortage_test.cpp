#include "main/lib/testShortage.h"
#include "posix/pool/testPool.h"
#include "posix/socket/testLoopback.h"

namespace Tavrik::System {
namespace {

// The pool has no threads: they need memory to begin.
class ShortageOfMemory : public testing::Test {
protected:
   ShortageOfMemory() {
      Service::SetDefaultLogger(_log.logger.Get());
      pool = MakeRef<ThreadPoolPosix>(TestConfig({}).view.Get());
      pool->EnlistThisThread();
   }
   ~ShortageOfMemory() override { pool->DelistThisThread(); }

   Ref<ThreadPoolPosix> pool;

private:
   Service::CapturedLog _log;
};

// Its owner would wait for it.
TEST_F(ShortageOfMemory, LeavesNoHandleWithoutATimer) {
   int refused = 0, stale = 0;
   failing = 50;
   for (int i = 0; i < 1000; i++) {
      Ref<ScheduledItem> handle;
      try {
         pool->ScheduleTimer([] {}, 0, handle);
      } catch (std::bad_alloc const&) {
         refused++;
         stale += !!handle;
      }
   }
   failing = 0;
   EXPECT_GT(refused, 0);
   EXPECT_EQ(stale, 0);
}

// It would else wait until the next one comes.
TEST_F(ShortageOfMemory, ClosesTheConnectionOfAnAcceptThatFails) {
   int port;
   Ref<TCPServerSocket> const server = ListenOnFreePort(port);
   Descriptor const first = NewTcpSocket(), second = NewTcpSocket();
   Ref<Stream> accepted;
   ASSERT_TRUE(ConnectToLoopback(first.Get(), port));
   server->Accept(accepted);  // has what the thread itself needs
   ASSERT_TRUE(ConnectToLoopback(second.Get(), port));
   bool isRefused = false;
   failing = 100;
   try {
      server->Accept(accepted);
   } catch (std::bad_alloc const&) {
      isRefused = true;
   }
   failing = 0;
   EXPECT_TRUE(isRefused);
   char byte;
   EXPECT_EQ(recv(second.Get(), &byte, 1, MSG_DONTWAIT), 0);
}

}
}
