#include "lib/misc/rootRights.h"

#include <linux/capability.h>
#include <sys/syscall.h>

#include <thread>

#include <gtest/gtest.h>

#include "lib/misc/callFilter.h"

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

// A host program gives up root for all its threads, one of which may be waiting for a lock then.
TEST(RootRights, StayGivenUp) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   {
      Tavrik::Lib::RootRights const root;
      ASSERT_EQ(seteuid(1000), 0);
   }
   EXPECT_EQ(geteuid(), 1000u);
   ASSERT_EQ(seteuid(0), 0);
   Tavrik::Lib::RootRights const root;
   ASSERT_EQ(setuid(1000), 0);
}

// Such a service may be ended for a try; and one with rights of its own would lose them.
TEST(NativeRootRights, LeaveAnOrdinaryUserAlone) {
   ASSERT_EQ(prctl(PR_SET_KEEPCAPS, 1), 0);
   ASSERT_TRUE(geteuid() != 0 || setuid(1000) == 0);
   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3];
   ASSERT_EQ(syscall(SYS_capget, &header, rights), 0);
   for (auto& each : rights) each.effective = each.permitted;
   ASSERT_EQ(syscall(SYS_capset, &header, rights), 0);
   if (!Tavrik::Lib::FilterCall(SYS_setresuid, SECCOMP_RET_KILL_PROCESS))
      GTEST_SKIP() << "needs filters of system calls";
   Tavrik::Lib::RootRights const root;
   EXPECT_NE(geteuid(), 0u);
}
