#include <tavrik/lib/id.h>

#include <unistd.h>
#include <cerrno>
#include <thread>

#include <gtest/gtest.h>

TEST(Id, ChangesOneThreadAlone) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   std::thread([] {
      EXPECT_EQ(Id_SetRESGid(-1, 1001, -1), 0);
      EXPECT_EQ(Id_SetREUid(1000, 1002), 0);
      EXPECT_EQ(getegid(), 1001u);
      EXPECT_EQ(getuid(), 1000u);
      EXPECT_EQ(geteuid(), 1002u);
      EXPECT_EQ(Id_SetRESUid(-1, 0, -1), -1);
      EXPECT_EQ(errno, EPERM);
   }).join();
   EXPECT_EQ(geteuid(), 0u);
   EXPECT_EQ(getegid(), 0u);
}
