#include <tavrik/system/impersonator.h>

#include <linux/capability.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <future>
#include <thread>

#include <gmock/gmock.h>

#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "lib/misc/scratchDirectory.h"
#include "posix/pool/testPool.h"
#include "posix/user/impersonatorPosix.h"

namespace Tavrik::System {
namespace {

// A user that the host needn't know.
class TestUser : public ObjectImpl, public virtual AuthTokenHelper {
public:
   TestUser(std::string const& name, uid_t user, gid_t group) : _name(name) {
      _entry.pw_name = _name.data();
      _entry.pw_uid = user;
      _entry.pw_gid = group;
      _entry.pw_dir = _entry.pw_shell = _name.data();
   }
   passwd const* GetToken() override { return &_entry; }

private:
   std::string _name;
   passwd _entry = {};
};

std::vector<gid_t> GetGroups() {
   std::vector<gid_t> groups(64);
   groups.resize(std::max(getgroups(int(groups.size()), groups.data()), 0));
   std::sort(groups.begin(), groups.end());
   return groups;
}

class ImpersonatorTest : public testing::Test {
protected:
   void SetUp() override {
      ImpersonatorPosix::PrepareEnvironment();  // as a pool does before its threads
      GetSystemFactory()->CreateImpersonator(impersonator);
      if (getuid() != 0) GTEST_SKIP() << "needs root";
   }

   int ErrorOf(std::string const& user, AuthTokenHelper* token = nullptr) {
      try {
         impersonator->Impersonate(user, token);
         return 0;
      } catch (SystemException const& error) {
         return error.GetErrorCode();
      }
   }

   // Eight threads, each of which is two users in turn and creates files.
   void SwitchOnManyThreads(int switchesOfEach) {
      Lib::ScratchDirectory const directory;
      ASSERT_EQ(chmod(directory.Path().c_str(), 0777), 0);
      Ref<AuthTokenHelper> const users[] = {MakeRef<TestUser>("tavrik test a", 60001, 60011),
                                            MakeRef<TestUser>("tavrik test b", 60002, 60012)};
      std::vector<std::thread> threads;
      for (int thread = 0; thread < 8; ++thread) {
         threads.emplace_back([&, path = directory / std::to_string(thread), thread] {
            for (int i = 0; i < switchesOfEach; ++i) CreateFileAs(users[(thread + i) % 2], path);
            EXPECT_EQ(geteuid(), 0u);
            EXPECT_EQ(getegid(), 0u);
         });
      }
      for (std::thread& thread : threads) thread.join();
   }

   void CreateFileAs(Ref<AuthTokenHelper> const& token, std::string const& path) {
      ActAsUser const acting(impersonator, "", token.Get());
      passwd const& user = *token->GetToken();
      std::ofstream(path).close();
      struct stat status = {};
      EXPECT_EQ(stat(path.c_str(), &status), 0);
      EXPECT_EQ(status.st_uid, user.pw_uid);
      EXPECT_EQ(status.st_gid, user.pw_gid);
      EXPECT_EQ(GetGroups(), std::vector{user.pw_gid});
      EXPECT_EQ(unlink(path.c_str()), 0);
   }

   Ref<Impersonator> impersonator;
};
using SoakImpersonatorTest = ImpersonatorTest;

// Threads must neither disturb one another nor act with one another's groups.
TEST_F(ImpersonatorTest, EachThreadActsAsItsOwnUser) {
   SwitchOnManyThreads(100);
}
TEST_F(SoakImpersonatorTest, EachThreadActsAsItsOwnUser) {
   SwitchOnManyThreads(10'000);
}

// Neither the threads that an item starts as a user nor the items after it may get that user.
TEST_F(ImpersonatorTest, AWorkItemKeepsItsUserToItself) {
   Ref<AuthTokenHelper> const user = MakeRef<TestUser>("tavrik test a", 60001, 60011);
   std::atomic<int> starts = 0;
   ScopedPool pool({}, [&] { return ++starts <= 2; });  // the poll thread and one worker
   std::promise<uid_t> newThread, nextItem;
   pool->ScheduleWorkItem([&] {
      impersonator->Impersonate("", user.Get());
      Ref<Thread> thread;
      pool->CreateDedicatedThread([&] { newThread.set_value(geteuid()); }, thread);
   });
   pool->ScheduleWorkItem([&] { nextItem.set_value(geteuid()); });
   EXPECT_EQ(newThread.get_future().get(), 0u);
   EXPECT_EQ(nextItem.get_future().get(), 0u);
   EXPECT_THAT(pool.End(),
               testing::HasSubstr("Worker: An item ended while it was acting as user 60001"));
}

// Shows the test, and nobody else, a host with two more users.
bool MakeUsers(Lib::ScratchDirectory const& directory) {
   std::string const users = directory.Write("passwd",
                                             "root:x:0:0::/root:/bin/sh\n"
                                             "ann:x:60001:60011::/home/ann:/bin/ann\n"
                                             "bob:x:60002:60011::/home/bob:/bin/bob\n");
   std::string const groups = directory.Write("group", "root:x:0:\nteam:x:60021:ann\n");
   return unshare(CLONE_NEWNS) == 0 &&
          mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
          mount(users.c_str(), "/etc/passwd", nullptr, MS_BIND, nullptr) == 0 &&
          mount(groups.c_str(), "/etc/group", nullptr, MS_BIND, nullptr) == 0;
}

TEST_F(ImpersonatorTest, TakesTheUserFromTheDatabaseAndComesBack) {
   Lib::ScratchDirectory const directory;
   if (!MakeUsers(directory)) GTEST_SKIP() << "needs the right to mount";
   auto expectUser = [&](std::string const& name, std::string const& home,
                         std::vector<gid_t> const& groups) {
      EXPECT_EQ(impersonator->GetCurrentUserName(), name);
      EXPECT_EQ(getenv("USER"), name);
      EXPECT_EQ(getenv("HOME"), home);
      EXPECT_EQ(GetGroups(), groups);
   };

   EXPECT_TRUE(impersonator->Impersonate("ann", nullptr));
   expectUser("ann", "/home/ann", {60011, 60021});
   EXPECT_STREQ(getenv("SHELL"), "/bin/ann");

   // A user has no right to become another one, not even of the same group.
   EXPECT_EQ(ErrorOf("bob"), EPERM);
   EXPECT_EQ(ErrorOf("root"), EPERM);
   expectUser("ann", "/home/ann", {60011, 60021});

   EXPECT_TRUE(impersonator->RevertToSelf());
   expectUser("root", "/root", {0});
   EXPECT_EQ(ErrorOf("carol"), ENOENT);
   expectUser("root", "/root", {0});
}

void GiveUpRightToChangeUser() {
   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3];
   ASSERT_EQ(syscall(SYS_capget, &header, data), 0);
   data[0].effective &= ~(1u << CAP_SETUID);
   ASSERT_EQ(syscall(SYS_capset, &header, data), 0);
}

// A thread that stays the superuser must not go on with somebody else's groups, and nobody may stay
// the superuser unnoticed.
TEST_F(ImpersonatorTest, AFailedSwitchChangesNothing) {
   impersonator->RevertToSelf();
   std::vector<gid_t> const own = GetGroups();
   EXPECT_EQ(ErrorOf("", MakeRef<TestUser>("no id", uid_t(-1), 60011).Get()), EINVAL);
   GiveUpRightToChangeUser();
   EXPECT_EQ(ErrorOf("", MakeRef<TestUser>("tavrik test a", 60001, 60011).Get()), EPERM);
   EXPECT_EQ(getegid(), 0u);
   EXPECT_EQ(GetGroups(), own);
}

// The C library would find only the primary group, and say nothing.
TEST_F(ImpersonatorTest, NobodyActsWithoutAllGroups) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   impersonator->RevertToSelf();
   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   int const next = dup(0);
   close(next);
   for (rlim_t count : {next, next + 1}) {
      rlimit const few{count, limit.rlim_max};
      setrlimit(RLIMIT_NOFILE, &few);
      EXPECT_EQ(ErrorOf("", MakeRef<TestUser>("tavrik test a", 60001, 60011).Get()), EMFILE);
   }
   setrlimit(RLIMIT_NOFILE, &limit);
   EXPECT_EQ(ErrorOf("", MakeRef<TestUser>("tavrik test a", 60001, 60011).Get()), 0);
}

TEST_F(ImpersonatorTest, ThreadsThatSwitchAtOnceNeedFewDescriptors) {
   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   int const next = dup(0);
   close(next);
   rlimit const few{rlim_t(next + 48), limit.rlim_max};
   setrlimit(RLIMIT_NOFILE, &few);
   std::atomic<int> failures = 0;
   std::vector<std::thread> threads;
   for (int thread = 0; thread < 8; ++thread) {
      threads.emplace_back([&] {
         for (int i = 0; i < 300; ++i) {
            failures += ErrorOf("", MakeRef<TestUser>("tavrik test a", 60001, 60011).Get()) != 0;
            impersonator->RevertToSelf();
         }
      });
   }
   for (std::thread& thread : threads) thread.join();
   setrlimit(RLIMIT_NOFILE, &limit);
   EXPECT_EQ(failures, 0);
}

}
}
