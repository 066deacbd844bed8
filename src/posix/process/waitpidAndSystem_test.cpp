/*
 * Checks the library's waitpid() and system(), fetched from the library itself. Wait() turns each
 * answer into a short text. Behind it the reaper collects a child, keeps its status and gives it
 * to the first who asks for that id, unless a command owns the child. The tests vary who asks and
 * when: before or after the collection, from a signal handler, after the shutdown, or for an id
 * that has been used twice. The tests of system() compare raw wait statuses.
 */
#include <fcntl.h>
#include <linux/sched.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <thread>
#include <vector>

#include "lib/misc/callFilter.h"
#include "posix/process/ReaperMgr.h"
#include "posix/process/sysCommandPosix.h"
#include "posix/process/testCommand.h"

namespace Tavrik::System {

namespace {

pid_t StartPausing() {
   pid_t const child = fork();
   // pause() returns after a handled signal, hence the loop: only a signal that kills ends this
   // child.
   if (child == 0)
      while (true) pause();
   return child;
}

// Native for the same reason as the tests of commands.
class NativeWaitpid : public testing::Test {
protected:
   // "ended 3", "killed 15", "stopped", "running" or the error's name.
   std::string Wait(pid_t child, int options = 0) {
      int status = -1;
      pid_t const result = _waitpid(child, &status, options);
      if (result == 0) return "running";
      if (result == -1) return strerrorname_np(errno);
      EXPECT_EQ(result, child);
      if (WIFSTOPPED(status)) return "stopped";
      if (WIFSIGNALED(status)) return "killed " + std::to_string(WTERMSIG(status));
      return "ended " + std::to_string(WEXITSTATUS(status));
   }

   // Returns when the reaper has collected the child.
   void AwaitCollection(pid_t child) {
      while (kill(child, 0) == 0) std::this_thread::yield();
   }

private:
   pid_t (*const _waitpid)(pid_t, int*, int) = FromLibrary(&waitpid, "waitpid");
};

using SoakNativeWaitpid = NativeWaitpid;

}

TEST_F(NativeWaitpid, TellsAboutAHostsOwnChildren) {
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   pid_t const child = StartPausing();
   EXPECT_EQ(Wait(child, WNOHANG), "running");
   kill(child, SIGSTOP);
   EXPECT_EQ(Wait(child, WUNTRACED), "stopped");
   EXPECT_EQ(Wait(child, WNOHANG), "running") << "stopping is no reason to end it";
   kill(child, SIGCONT);
   kill(child, SIGUSR1);
   EXPECT_EQ(Wait(child), "killed 10");
   // A status is handed out once, as the platform does it.
   EXPECT_EQ(Wait(child), "ECHILD") << "the second time";

   // However late somebody asks.
   pid_t const collected = fork();
   if (collected == 0) _exit(3);
   // Signal 0 still reaches a zombie, so when this returns the child has been collected and its
   // status can only come from what the reaper kept.
   AwaitCollection(collected);
   EXPECT_EQ(Wait(collected, WNOHANG), "ended 3");

   EXPECT_EQ(Wait(getpid()), "ECHILD");
   EXPECT_EQ(Wait(1), "ECHILD");
   // While the reaper collects, a wait that names no particular child is refused, as is an option
   // other than WNOHANG and WUNTRACED.
   EXPECT_EQ(Wait(-1), "EPERM");
   EXPECT_EQ(Wait(0), "EPERM");
   EXPECT_EQ(Wait(child, WCONTINUED), "EPERM");

   pid_t const last = StartPausing();
   // This wait may begin before the pool ends and must outlast it: the child is killed only
   // afterwards, and its status still has to arrive.
   std::thread waiter([&] { EXPECT_EQ(Wait(last), "killed 9"); });
   pool.End();
   kill(last, SIGKILL);
   waiter.join();
   // With the reaper stopped the call goes to the kernel, which finds no child left.
   EXPECT_EQ(Wait(-1), "ECHILD") << "the platform's own again";
}

TEST_F(NativeWaitpid, LeavesACommandItsChild) {
   ScopedPool pool;
   auto const command = MakeRef<SysCommandPosix>();
   command->ParseRawCommand("/bin/cat");
   ASSERT_TRUE(command->Invoke(false));
   EXPECT_EQ(Wait(command->GetPid(), WNOHANG), "running");
   // The status belongs to the command. Whether this thread asks before or after the end, it gets
   // an error and the command keeps its exit code.
   std::thread waiter([&] { EXPECT_EQ(Wait(command->GetPid()), "ECHILD"); });
   command->CloseStream(SysCommand::SC_STDIN);
   EXPECT_EQ(WaitForStatus(*command), "exit code 0");
   waiter.join();
}

// wait() is not replaced. Whoever of the two is faster, the command ends.
TEST_F(NativeWaitpid, OthersMayCollectACommandsChild) {
   ScopedPool pool;
   for (int run = 0; run < 20; ++run) {
      Ref<SysCommand> command = MakeShell("true");
      ASSERT_TRUE(command->Invoke(false));
      // Goes to the platform and may take the status before the reaper does. The exit code can be
      // lost then, so only the end of the wait is checked.
      wait(nullptr);
      EXPECT_TRUE(command->WaitForExit(60)) << command->GetLastError();
   }
}

TEST_F(NativeWaitpid, ALostSignalDelaysNoCommandForEver) {
   ScopedPool pool;
   Ref<SysCommand> command = MakeShell("read line; exit 3");
   ASSERT_TRUE(command->Invoke(false));
   // From here on no handler hears of a child's end, so the reaper has to notice it by itself.
   signal(SIGCHLD, SIG_DFL);
   std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the reaper's first look
   command->CloseStream(SysCommand::SC_STDIN);
   EXPECT_EQ(WaitForStatus(*command), "exit code 3");
}

TEST_F(NativeWaitpid, MayBeCalledByASignalHandler) {
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   // The handler can't capture, so what it uses is static.
   static auto* const wait = FromLibrary(&waitpid, "waitpid");
   static pid_t const child = StartPausing();
   static std::atomic<int> handled = 0;
   signal(SIGUSR1, [](int) {
      // The handler may interrupt code that is about to read errno, so it puts the old value back.
      int const error = errno;
      wait(child, nullptr, WNOHANG);
      errno = error;
      ++handled;
   });
   // Signals keep hitting the main thread while it is inside the same function. A lock that the
   // interrupted call holds and the handler wants would hang the test here.
   std::thread sender([target = pthread_self()] {
      for (; handled < 200; usleep(50)) pthread_kill(target, SIGUSR1);
   });
   while (handled < 200) wait(child, nullptr, WNOHANG);
   sender.join();
   kill(child, SIGKILL);
   EXPECT_EQ(Wait(child), "killed 9");
}

// The kernel uses ids again. What became of the earlier process must not end a wait for this one.
TEST_F(NativeWaitpid, KnowsAChildFromAnEarlierOneWithTheSameId) {
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   pid_t const first = fork();
   if (first == 0) _exit(3);
   AwaitCollection(first);
   // A command made after the collection still gets the status that the reaper kept.
   EXPECT_EQ(WaitForStatus(*MakeRef<SysCommandPosix>(first)), "exit code 3");

   pid_t const id = fork();
   if (id == 0) _exit(4);
   // Nobody asks for this status 4, so it is still kept when the id is given out again.
   AwaitCollection(id);
   clone_args request = {};
   request.exit_signal = SIGCHLD;
   // Asks the kernel for a given id, the one just freed. The call returns twice, like fork().
   request.set_tid = reinterpret_cast<uintptr_t>(&id);
   request.set_tid_size = 1;
   long const second = syscall(SYS_clone3, &request, sizeof(request));
   if (second == 0)
      while (true) syscall(SYS_ppoll, nullptr, 0, nullptr, nullptr, 0);
   if (second != id) GTEST_SKIP() << "needs the right to choose an id";
   auto const command = MakeRef<SysCommandPosix>(id);
   // The kept 4 would make this true at once. The new child is alive, so the wait must time out.
   EXPECT_FALSE(command->WaitForExit(0));
   kill(id, SIGKILL);
   EXPECT_EQ(WaitForStatus(*command), "exit code 1");
}

// A host that never asks, because it uses popen() for instance, must not fill the memory in years.
TEST_F(SoakNativeWaitpid, ForgetsTheOldestOfManyStatuses) {
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   std::vector<pid_t> children;
   for (int i = 0; i < 5000; ++i) {
      children.push_back(fork());
      if (children.back() == 0) _exit(3);
   }
   for (pid_t child : children) AwaitCollection(child);
   // So many statuses are more than the reaper keeps: the first has made room for later ones,
   // while the newest is still there.
   EXPECT_EQ(Wait(children.front()), "ECHILD");
   EXPECT_EQ(Wait(children.back()), "ended 3");
}

// Service managers set such filters.
TEST(NativeSystem, RunsUnderAFilterThatEndsWhoeverAsksForPorts) {
   // Children inherit the filter, so it applies to the shell as well as to the code that starts
   // it. A forbidden call would end the process, not just fail.
   if (!Lib::FilterCall(SYS_iopl, SECCOMP_RET_KILL_PROCESS))
      GTEST_SKIP() << "needs filters of system calls";
   EXPECT_EQ(FromLibrary(&std::system, "system")("exit 0"), 0);
}

// Everybody in the process gets it in place of the platform's.
TEST(System, RunsAShellLikeThePlatforms) {
   auto* const run = FromLibrary(&::system, "system");
   int const input = open("/dev/null", O_RDWR | O_CLOEXEC), output = dup(1);
   // The copy made by dup2() is not close-on-exec, so the shell has the null device as its input
   // and cat ends at once.
   dup2(input, 0);
   setenv("X", "1", true);
   signal(SIGINT, SIG_DFL);  // a shell lets its background jobs ignore it
   auto check = [&] {
      dup2(input, 1);
      int const much = run("head -c 1048576 /dev/zero");
      dup2(output, 1);
      EXPECT_EQ(much, 0);
      EXPECT_EQ(run("cat"), 0);
      // The result is a wait status, not an exit code: 3 * 256 = 768. Death by a signal has the
      // signal's number in the low bits instead.
      EXPECT_EQ(run("exit 3"), 768);
      EXPECT_EQ(run("kill -KILL $$"), SIGKILL);
      EXPECT_EQ(run("test \"$X\" = 1"), 0);
      EXPECT_NE(run(nullptr), 0);
      EXPECT_EQ(run(""), 1);
   };
   check();
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   // The same checks again, because waitpid() inside system() now goes through the reaper and no
   // longer straight to the kernel.
   check();
   struct sigaction interrupt;
   sigaction(SIGINT, nullptr, &interrupt);
   EXPECT_EQ(interrupt.sa_handler, SIG_DFL) << "still ignored";
}

}
