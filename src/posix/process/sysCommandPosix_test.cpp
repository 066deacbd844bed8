/*
 * Runs shell scripts and helper programs as commands and compares exit codes, error texts and what
 * comes through the pipes. The usual path is MakeShell(), Invoke(), some reading or writing, then
 * WaitForStatus(), which folds the exit code or the last error into one string. Threads that read,
 * write or wait share one command with the thread that started it. Several tests go on using their
 * commands after the pool has ended, because a child can outlive the pool.
 */
#include "posix/process/sysCommandPosix.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <thread>

#include <tavrik/lib/id.h>
#include <tavrik/system/stream.h>

#include "lib/misc/scratchDirectory.h"
#include "posix/pool/shutdownPatience.h"
#include "posix/process/ReaperMgr.h"
#include "posix/process/testCommand.h"

namespace Tavrik::System {

// Under the emulator a thread that gets SIGCHLD while another one starts takes itself for that one.
TEST(NativeSysCommand, ReportsHowTheChildEnded) {
   ScopedPool pool;
   // A child that SIGKILL ended reports 1, not the 137 that a shell would make of 128 + 9. A
   // stopped child reports 1 too, because it is ended instead of being left to hang.
   for (auto const& [script, end] : std::vector<std::pair<char const*, char const*>>{
           {"exit 0", "exit code 0"},
           {"exit 255", "exit code 255"},
           {"kill -KILL $$", "exit code 1"},
           // The shell waits for a signal that the pool's threads block.
           {"sleep 0.1 & wait; exit 7", "exit code 7"},
           // Nobody would continue it.
           {"kill -STOP $$", "exit code 1"}}) {
      SCOPED_TRACE(script);
      Ref<SysCommand> command = MakeShell(script);
      EXPECT_EQ(RunToEnd(*command), end);
      // After a completed wait the same object can be invoked again, and nothing of the first run
      // may show in the second.
      EXPECT_EQ(RunToEnd(*command), end) << "again";
   }
}

// The signal may come before anybody knows whose child it is.
TEST(NativeSysCommand, EndsAChildThatHasStoppedBefore) {
   ScopedPool pool;
   ASSERT_TRUE(ReaperMgr::InitializeReaper());
   pid_t const child = fork();
   if (child == 0) {
      // The command signals the child's group, so the child has to lead one. This makes its own id
      // the id of the group.
      setpgid(0, 0);
      raise(SIGSTOP);
      _exit(0);
   }
   siginfo_t info;
   // WNOWAIT only looks: the stop stays there for the reaper to find.
   ASSERT_EQ(waitid(P_PID, child, &info, WSTOPPED | WNOWAIT), 0);
   // Time for the reaper to deal with the signal while no command exists for this child. The
   // command made afterwards must still learn that the child has stopped.
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_TRUE(MakeRef<SysCommandPosix>(child)->WaitForExit(10));
}

TEST(NativeSysCommand, RefusesWhatCannotRun) {
   ScopedPool pool;
   Lib::ScratchDirectory directory;
   std::string const noProgram = directory.Write("text", "no interpreter line");

   Ref<SysCommand> command = MakeShell("exec sleep 1000");
   int code;
   EXPECT_FALSE(command->GetStatus(code));
   EXPECT_EQ(command->GetLastError(), "Call Invoke() first");
   EXPECT_FALSE(command->Write("text"));
   EXPECT_EQ(command->GetLastError(), "Write() can't be called unless Invoke() returned true");
   EXPECT_FALSE(command->Kill());
   Ref<Stream> stream;
   EXPECT_THROW(command->GetWriteStream(stream), InvalidStateException);

   command->SetCommand(noProgram);
   std::string const notExecutable =
      "Application Error  - Invoke() command must exist/be executable: \"" + noProgram + '"';
   EXPECT_EQ(RunToEnd(*command), notExecutable);
   // Now the file passes the check for being executable and Invoke() succeeds, but the kernel
   // can't run plain text. The failure therefore shows only as the exit code 127 of the child.
   chmod(noProgram.c_str(), 0700);
   EXPECT_EQ(RunToEnd(*command), "exit code 127");
   // The limit itself is already too long: 4095 characters are the most that a command may have.
   EXPECT_THROW(command->SetCommand(std::string(4096, 'x')), InvalidArgumentException);
   EXPECT_EQ(command->GetLastError(), "command must be less than 4096 characters");

   command->SetCommand("/bin/sh");
   command->SetWorkingDirectory(noProgram);
   EXPECT_EQ(RunToEnd(*command),
             "Application Error - Unable to find working directory : " + noProgram);
   command->SetWorkingDirectory(".");

   ASSERT_TRUE(command->Invoke(false));
   // A second start is refused until WaitForExit() has seen the end of the first, and the running
   // child is not disturbed.
   EXPECT_FALSE(command->Invoke(false));
   EXPECT_EQ(command->GetLastError(),
             "Sequence Error  - Invoke() in process or WaitForExit() not called yet");
   // With 0 seconds the call only looks. The timeout changes nothing about the child, which can
   // still be asked about and killed.
   EXPECT_FALSE(command->WaitForExit(0));
   EXPECT_EQ(command->GetLastError(), "Timeout occured after 0 seconds");
   EXPECT_FALSE(command->IsDone());
   EXPECT_TRUE(command->Kill());
   EXPECT_EQ(WaitForStatus(*command), "exit code 1");
}

TEST(NativeSysCommand, TalksThroughPipes) {
   ScopedPool pool;
   Lib::ScratchDirectory directory;
   Ref<SysCommand> command = MakeShell("pwd; echo $NAME >&2; cat");
   command->SetEnvironment({"PATH=/usr/bin:/bin", "NAME=value"});
   command->SetWorkingDirectory(directory.Path());
   ASSERT_TRUE(command->Invoke(false)) << command->GetLastError();
   EXPECT_EQ(command->ReadLn(SysCommand::SC_STDOUT), directory.Path() + "\n");
   EXPECT_EQ(command->ReadLn(SysCommand::SC_STDERR), "value\n");
   EXPECT_THROW(command->Read(SysCommand::SC_STDOUT_STDERR, 1, true), InvalidArgumentException);

   command->SetBlockingState(SysCommand::SC_STDOUT, false);
   // The cat has had no input yet. Without blocking, an empty result means that nothing is there
   // now; only EndOfStream() tells whether more can come.
   EXPECT_EQ(command->Read(SysCommand::SC_STDOUT, 100, true), "");
   EXPECT_EQ(command->GetLastError(), "Nothing ready to read");
   EXPECT_FALSE(command->EndOfStream(SysCommand::SC_STDOUT));
   command->SetBlockingState(SysCommand::SC_STDOUT, true);

   std::string const more(300000, 'x');  // than a pipe holds
   // Writing needs a thread of its own: cat stops reading when its output pipe is full, so a
   // single thread would block in Write() and never get to the reading that frees it.
   std::thread writer([&] {
      EXPECT_TRUE(command->Write(more + std::string("abc\0def", 7)));
      command->CloseStream(SysCommand::SC_STDIN);
   });
   EXPECT_EQ(command->Read(SysCommand::SC_STDOUT, int(more.size()), true), more);
   // Asks for far more than is left, so it reads to the end of the stream. Of the last 7 bytes
   // only the 3 before the null byte are returned, but all are consumed.
   EXPECT_EQ(command->Read(SysCommand::SC_STDOUT, 0x3FFFFFFB, true), "abc");
   writer.join();
   EXPECT_TRUE(command->EndOfStream(SysCommand::SC_STDOUT));
   EXPECT_EQ(WaitForStatus(*command), "exit code 0");

   command->SetArguments({"-c", "echo one; echo two >&2"});
   ASSERT_TRUE(command->Invoke(true));
   Ref<Stream> output, errors;
   command->GetReadStream(SysCommand::SC_STDOUT, output);
   command->GetReadStream(SysCommand::SC_STDERR, errors);
   // Merged output has one pipe, and both names lead to the same stream. Reading either gives the
   // lines in the order in which they were written.
   EXPECT_EQ(output, errors);
   EXPECT_EQ(command->Read(SysCommand::SC_STDERR, 100, true), "one\ntwo\n");
}

// A host that runs without standard streams has their numbers to give away.
TEST(NativeSysCommand, GetsItsPipesRightWhenTheHostHasNoStandardStreams) {
   ScopedPool pool;
   int const saved[] = {dup(0), dup(1), dup(2)};
   // The next descriptors opened get the numbers 0 to 2, so the pipe ends may sit just where the
   // child needs its standard streams and must not overwrite each other.
   for (int i = 0; i < 3; ++i) close(i);
   Ref<SysCommand> command = MakeShell("read line; echo $line; echo error >&2; ls /proc/self/fd");
   bool const started = command->Invoke(false) && command->Write("input\n");
   std::string const output = command->Read(SysCommand::SC_STDOUT, 100, true);
   std::string const errors = command->Read(SysCommand::SC_STDERR, 100, true);
   // Comes before the checks, since a failed one prints to standard output.
   for (int i = 0; i < 3; ++i) {
      dup2(saved[i], i);
      close(saved[i]);
   }
   EXPECT_TRUE(started);
   // The copies from dup() are not marked close-on-exec, so a number above 3 would also show that
   // the child had inherited them.
   EXPECT_EQ(output, "input\n0\n1\n2\n3\n") << "3 is the directory";
   EXPECT_EQ(errors, "error\n");
}

TEST(NativeSysCommand, RunsAsTheUserThatTheThreadActsAs) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   ScopedPool pool;
   Ref<SysCommand> first = MakeShell("true");
   EXPECT_EQ(RunToEnd(*first), "exit code 0");
   std::thread([] {
      // The group goes first: without the effective user 0 the right to change it is lost. The -1
      // leaves the real and saved ids alone.
      ASSERT_EQ(Id_SetRESGid(-1, 1001, -1), 0);
      ASSERT_EQ(Id_SetRESUid(-1, 1000, -1), 0);
      Ref<SysCommand> command = MakeShell("grep -E '^(Uid|Gid)' /proc/self/status");
      EXPECT_EQ(RunToEnd(*command), "exit code 0");
      // The columns are the real, effective, saved and file system ids. All four must have
      // changed, though only the effective one was set, or the child could become root again.
      EXPECT_EQ(command->Read(SysCommand::SC_STDOUT, 100, true),
                "Uid:\t1000\t1000\t1000\t1000\nGid:\t1001\t1001\t1001\t1001\n");
   }).join();
}

// One thread waits, others read, write and look: none of them may hold up or corrupt another.
TEST(NativeSysCommand, ServesManyThreadsAtOnce) {
   ScopedPool pool;
   Ref<SysCommand> command = MakeShell("cat; sleep 1000");
   ASSERT_TRUE(command->Invoke(false));
   std::vector<std::thread> threads;
   for (auto stream : {SysCommand::SC_STDOUT, SysCommand::SC_STDERR}) {
      command->SetBlockingState(stream, false);
      threads.emplace_back([&, stream] {
         while (!command->EndOfStream(stream)) {
            command->Read(stream, 100, false);
            command->GetLastError();
            std::this_thread::yield();
         }
      });
   }
   threads.emplace_back([&] { EXPECT_EQ(WaitForStatus(*command), "exit code 1"); });
   for (int i = 0; i < 200; ++i) EXPECT_TRUE(command->Write("some text")) << command->ToString();
   // This ends cat but not the shell, whose sleep keeps the output pipes open. The readers see the
   // end of their streams only after the kill, which has to reach the sleep as well.
   command->CloseStream(SysCommand::SC_STDIN);
   EXPECT_TRUE(command->Kill());
   for (std::thread& thread : threads) thread.join();
}

TEST(NativeSysCommand, ShutdownEndsWaits) {
   ScopedPool pool;
   Ref<SysCommand> command = MakeShell("exec sleep 1000");
   ASSERT_TRUE(command->Invoke(false));
   std::thread waiter([&] {
      EXPECT_FALSE(command->WaitForExit(-1));
      EXPECT_EQ(command->GetLastError(),
                "System Error  - Unexpected shutdown down in reaper, "
                "ShutdownSigHandler request terminated reaper");
   });
   pool.End();
   waiter.join();
   command->Kill();
   // The reaper does not start again after a shutdown, so Invoke() itself fails.
   EXPECT_EQ(RunToEnd(*MakeShell("true")),
             "InitialzeReaper:ShutdownSigHandler request terminated reaper");
}

// Else a thread that asks until the child has ended never stops, nor does its application.
TEST(NativeSysCommand, TellsOfAnEndAfterTheShutdown) {
   struct Case {
      char const* name;
      bool (*ask)(SysCommand&);
      Ref<SysCommand> command = MakeShell("read line; exit 3");
   };
   // Static, because a lambda that becomes a plain function pointer can't capture anything.
   static int exitCode;
   ScopedPool pool;
   Case const cases[] = {
      {"IsDone", [](SysCommand& command) { return command.IsDone(); }},
      {"GetStatus", [](SysCommand& command) { return command.GetStatus(exitCode); }},
      {"WaitForExit", [](SysCommand& command) { return command.WaitForExit(1); }}};
   for (Case const& one : cases) ASSERT_TRUE(one.command->Invoke(false)) << one.name;
   pool.End();
   for (auto const& [name, ask, command] : cases) {
      SCOPED_TRACE(name);
      // The child still waits for its line, so the answer must be no, even with the reaper gone.
      // Closing the input then lets it exit with 3.
      EXPECT_FALSE(ask(*command));
      command->CloseStream(SysCommand::SC_STDIN);
      // Gives the answer up to 1000 times 10 ms, about ten seconds, to change.
      for (int i = 0; i < 1000 && !ask(*command); ++i)
         std::this_thread::sleep_for(std::chrono::milliseconds(10));
      EXPECT_EQ(WaitForStatus(*command), "exit code 3");
   }
}

// A host program can reach an HTTP server through a command, for instance.
TEST(NativeSysCommand, ProlongsNobodysPatience) {
   ScopedPool pool;
   Ref<SysCommand> const silent = MakeShell("exec sleep 1000");
   ASSERT_TRUE(silent->Invoke(false)) << silent->GetLastError();
   std::promise<void> reading;
   pool->ScheduleWorkItem([&] {
      Ref<Stream> output;
      silent->GetReadStream(SysCommand::SC_STDOUT, output);
      // Holds for this thread until the item returns. With the usual patience the read would go on
      // for a while after the request and delay the shutdown.
      ShutdownPatience const none(0);
      reading.set_value();
      char byte;
      EXPECT_THROW(output->Read(&byte, 1), CanceledException);
   });
   reading.get_future().wait();
   pool->RequestShutdown();
   EXPECT_TRUE(pool->WaitShutdown(10'000'000));
   pool.End();
   silent->Kill();
}

}
