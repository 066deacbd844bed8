#include "lib/misc/rootRights.h"

#include <thread>

#include <gtest/gtest.h>

// A thread that acts for a user must not come out of a call as root, and no other thread may
// notice.
TEST(RootRights, AreHandedBackByTheThreadAlone) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   std::thread([] {
      uid_t constexpr kUser = 1000;
      ASSERT_EQ(Id_SetRESUid(-1, kUser, -1), 0);
      {
         Tavrik::Lib::RootRights rights;
         EXPECT_EQ(geteuid(), 0u);
         errno = ENOENT;
      }
      EXPECT_EQ(errno, ENOENT);
      EXPECT_EQ(geteuid(), kUser);
   }).join();
   EXPECT_EQ(geteuid(), 0u);
}
