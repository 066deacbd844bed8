/*
 * These tests take and release locks on one file in a scratch directory, from threads and from
 * forked processes, and check both the results and the lock files left beside it. A lock call
 * gives 1 when it gets in, 0 when someone else holds the lock and -1 on an error. Start runs a
 * rival in a child process, and Result waits for it and turns its exit status back into a number.
 * Many tests also plant lock files by hand, with records of living, dead or foreign processes. The
 * soak tests at the end let processes die with the lock in their hands and look for two holders at
 * once.
 */
#include <tavrik/lib/fileLock.h>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/lib/file.h>

#include "lib/misc/scratchDirectory.h"

using Tavrik::Lib::ScratchDirectory;

namespace fs = std::filesystem;

namespace {

bool constexpr kReader = true, kWriter = false;

// The child leaves by _exit, so it neither runs the remaining tests nor destroys its copy of the
// fixture, which the parent still uses. Only the low eight bits of the result get through: -1
// arrives as 255.
pid_t Start(std::function<int()> const& work) {
   pid_t const child = fork();
   if (child == 0) _exit(work());
   return child;
}

// Blocks until the child has ended. An exit status comes back as 0 to 255 and a deadly signal as
// its negative number, so a child killed by SIGKILL gives -9.
int Result(pid_t child) {
   int status = 0;
   waitpid(child, &status, 0);
   return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

// Waiting for the child matters: until it is reaped, a finished process still answers kill(0) and
// would pass for a living holder.
pid_t DeadProcess() {
   pid_t const child = Start([] { return 0; });
   Result(child);
   return child;
}

// Pads the number to ten columns as LockRecord::ToLine does. With the default rest a record takes
// 11 bytes; with " otherhost\n" it names a holder on another host.
std::string Record(int process, std::string const& rest = "\n") {
   char number[16];
   std::snprintf(number, sizeof number, "%10d", process);
   return number + rest;
}

class FileLockTest : public testing::Test {
protected:
   // What another process gets, which keeps nothing.
   int LockElsewhere(bool readOnly) {
      // The child must release its own lock before it exits, or its lock file would stay and
      // disturb the next check. An error of -1 shows up here as 255.
      return Result(Start([=, this] {
         int const result = FileLock_Lock(path.c_str(), readOnly);
         if (result == 1) FileLock_Unlock(path.c_str(), readOnly);
         return result;
      }));
   }

   // Besides the file itself.
   int CountLockFiles() const {
      return int(std::distance(fs::directory_iterator(directory.Path()), {})) - 1;
   }

   // Must stay ahead of path, whose initializer writes the file into this directory.
   ScratchDirectory directory;
   std::string const path = directory.Write("file", "");
};

}

TEST_F(FileLockTest, WritersExcludeAllOthers) {
   EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 0);
   EXPECT_EQ(LockElsewhere(kReader), 0);
   // A second writer is refused even within the holding process, while a reader is let in there.
   // That reader leaves the writer's record as it was.
   EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 0);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 1);
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
   EXPECT_EQ(directory.Read("file.WRITELOCK"), Record(getpid()));

   EXPECT_EQ(FileLock_Unlock(path.c_str(), kWriter), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 1);
   EXPECT_EQ(CountLockFiles(), 0);
}

// All write the same process id into their records.
TEST_F(FileLockTest, ThreadsExcludeOneAnother) {
   int counter = 0;
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         for (int n = 0; n < 20; ++n) {
            while (FileLock_Lock(path.c_str(), kWriter) != 1) std::this_thread::yield();
            // A plain int on purpose: only the lock keeps the threads apart, so two holders at
            // once could lose an increment and miss the 80 that 4 threads with 20 rounds each must
            // reach.
            ++counter;
            EXPECT_EQ(FileLock_Unlock(path.c_str(), kWriter), 1);
         }
      });
   }
   for (std::thread& thread : threads) thread.join();
   EXPECT_EQ(counter, 80);
}

TEST_F(FileLockTest, ReadersShareAndLeaveOneByOne) {
   // Releasing a lock that nobody holds gives 0, not an error.
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 0);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 1);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 1);
   EXPECT_EQ(LockElsewhere(kReader), 1);
   // Each lock adds a record, even for the same process, and each release takes away one. A writer
   // therefore stays out until the second release.
   EXPECT_EQ(directory.Read("file.READLOCK"), Record(getpid()) + Record(getpid()));
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 0);
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 1);
   EXPECT_EQ(CountLockFiles(), 0);
}

// A restarted process may get the same id again: always, in a container.
TEST_F(FileLockTest, WhatDeadProcessesLeftGivesWay) {
   char scratch[32];
   // The scratch name that CreateByLink would use for this process, such as file.t00042 for
   // process 42. A leftover there must not stop the new lock.
   std::snprintf(scratch, sizeof scratch, "file.t%05d", getpid());
   // Besides a dead process, these are our own id without a lock of ours behind it, an id no
   // holder can have, text without a number, and an empty file.
   for (std::string const& record : {Record(DeadProcess()), Record(getpid()), Record(0),
                                     std::string("garbled\n"), std::string()}) {
      for (bool readOnly : {kReader, kWriter}) {
         SCOPED_TRACE(record);
         for (auto name : {"file.MULTILOCK", "file.WRITELOCK", "file.READLOCK", "file.TMP"}) {
            directory.Write(name, record);
         }
         directory.Write(scratch, record);
         testing::internal::CaptureStderr();
         EXPECT_EQ(FileLock_Lock(path.c_str(), readOnly), 1);
         EXPECT_THAT(testing::internal::GetCapturedStderr(),
                     testing::HasSubstr("Found a previous instance of lock file '" + path +
                                        ".WRITELOCK'. It will be removed automatically."));
         EXPECT_EQ(FileLock_Unlock(path.c_str(), readOnly), 1);
         EXPECT_FALSE(fs::exists(directory / "file.WRITELOCK"));
         EXPECT_FALSE(fs::exists(directory / "file.READLOCK"));
      }
   }
}

TEST_F(FileLockTest, RecordsOfOthersStay) {
   // The parent is alive, and a process on another host can't be probed, so both count as holders.
   for (std::string const& record : {Record(getppid()), Record(1, " otherhost\n")}) {
      SCOPED_TRACE(record);
      directory.Write("file.WRITELOCK", record);
      EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 0);
      EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 0);
      EXPECT_EQ(directory.Read("file.WRITELOCK"), record);
      fs::remove(directory / "file.WRITELOCK");

      // The living record keeps writers out but lets a reader join. Once that reader has left,
      // only the living record remains: the dead one was dropped along the way.
      directory.Write("file.READLOCK", record + Record(DeadProcess()));
      EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 0);
      EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 1);
      EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
      EXPECT_EQ(directory.Read("file.READLOCK"), record);
      fs::remove(directory / "file.READLOCK");
   }
}

// Who gets in must be able to get out again.
TEST_F(FileLockTest, AFullListTakesNoMoreReaders) {
   // Stops at 181 records, since 180 times 11 bytes is 1980 and one more makes 1991. Another
   // reader then gets an error and the list stays untouched.
   std::string full;
   while (full.size() < 1990) full += Record(getppid());
   directory.Write("file.READLOCK", full);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), -1);
   EXPECT_EQ(directory.Read("file.READLOCK"), full);

   // A list of 2002 bytes is longer than the one that refused a reader, yet leaving must still
   // work.
   directory.Write("file.READLOCK", full + Record(getpid()));
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
   EXPECT_EQ(directory.Read("file.READLOCK"), full);
}

TEST_F(FileLockTest, AFileIsReleasedWhereItWasLocked) {
   ASSERT_EQ(chdir(directory.Path().c_str()), 0);
   FileIODescriptor file;
   int constexpr kFlags = FileIOWrite | FileIOLocked;
   ASSERT_EQ(FileIO_Open(&file, "new", kFlags, FileIOCreateNew), FileIOSuccess);
   ASSERT_EQ(FileLock_Lock("file", kReader), 1);
   // These are the file "new" and the two lock files, new.WRITELOCK and file.READLOCK.
   EXPECT_EQ(CountLockFiles(), 3);
   FileIODescriptor second;
   EXPECT_EQ(FileIO_Open(&second, "new", kFlags, FileIOOpenExisting), FileIOLockFailed);
   EXPECT_FALSE(FileIO_IsValid(&second));

   // From here on the relative names point into another directory, so the releases succeed only if
   // they go by the place where the locks were taken.
   ASSERT_EQ(chdir("/"), 0);
   EXPECT_EQ(FileIO_Close(&file), 0);
   EXPECT_EQ(FileLock_Unlock("file", kReader), 1);
   EXPECT_EQ(CountLockFiles(), 1);
}

// Even leaving takes room on the disk.
TEST_F(FileLockTest, AReleaseThatFailedIsReportedAndRepeated) {
   FileIODescriptor file;
   ASSERT_EQ(FileIO_Open(&file, path.c_str(), FileIORead | FileIOLocked, FileIOOpenExisting),
             FileIOSuccess);
   // Without this, the write beyond the size limit would kill the process instead of failing with
   // an error.
   signal(SIGXFSZ, SIG_IGN);
   // Only the soft limit drops to 0. The hard limit stays open so that the soft one can be raised
   // again.
   rlimit limit = {0, RLIM_INFINITY};
   setrlimit(RLIMIT_FSIZE, &limit);
   int const closed = FileIO_Close(&file);
   limit.rlim_cur = RLIM_INFINITY;
   setrlimit(RLIMIT_FSIZE, &limit);
   EXPECT_EQ(closed, -1);
   // The record of the failed release still stands and keeps writers out. Taking a lock on an
   // unrelated file then gets that release done.
   EXPECT_EQ(LockElsewhere(kWriter), 0);
   EXPECT_EQ(FileLock_Lock((directory / "another").c_str(), kWriter), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 1);
}

TEST_F(FileLockTest, AWriterLearnsThatItsLockIsStillThere) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   chmod(directory.Path().c_str(), 0755);
   FileIODescriptor file;
   ASSERT_EQ(FileIO_Open(&file, path.c_str(), FileIOWrite | FileIOLocked, FileIOOpenExisting),
             FileIOSuccess);
   // Changes only the effective user, so that root can be regained below. User 1000 can't remove a
   // lock file from a root directory with mode 0755.
   ASSERT_EQ(seteuid(1000), 0);
   // The error is saved at once, because the next seteuid could change it.
   int const closed = FileIO_Close(&file), error = errno;
   ASSERT_EQ(seteuid(0), 0);
   EXPECT_EQ(closed, -1);
   EXPECT_EQ(error, ENOLCK);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 1);
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kWriter), 1);
}

TEST_F(FileLockTest, AReaderThatMeetsALeavingWriterMayTryAgain) {
   pid_t const writer = Start([&] {
      // Only what shows a writer. It would else hold up readers before they look for one.
      constexpr char kSuffix[] = ".WRITELOCK";
      while (true) {
         if (FileLock_LockGeneric(path.c_str(), kSuffix, path.c_str(), true, false) != 1) continue;
         usleep(100);  // so that readers come before it leaves
         FileLock_UnlockGeneric(path.c_str(), kSuffix, false);
      }
      // Never reached, but without it the lambda would return nothing and could not be passed to
      // Start.
      return 0;
   });
   int result = 0;
   // Being refused with 0 is fine here. Only -1 ends the loop early, as it would mean that a lock
   // file vanishing halfway was taken for an error.
   for (int attempt = 0; attempt < 3000 && result != -1; ++attempt) {
      result = FileLock_Lock(path.c_str(), kReader);
      if (result == 1) FileLock_Unlock(path.c_str(), kReader);
   }
   EXPECT_NE(result, -1);
   // The writer loops forever, so it has to be killed, and reaped before the directory goes away.
   kill(writer, SIGKILL);
   Result(writer);
}

TEST_F(FileLockTest, AForkedChildReleasesNothing) {
   FileIODescriptor file;
   ASSERT_EQ(FileIO_Open(&file, path.c_str(), FileIOWrite | FileIOLocked, FileIOOpenExisting),
             FileIOSuccess);
   // The child inherits the open file through fork, but the lock belongs to the parent. Its close
   // must leave the lock in place.
   Result(Start([&] { return FileIO_Close(&file); }));
   EXPECT_EQ(LockElsewhere(kWriter), 0);
   FileIO_Close(&file);
}

TEST_F(FileLockTest, AdvisoryLocksLastUntilTheyAreReleased) {
   FileLock_Init(true, 0, 0);
   EXPECT_EQ(FileLock_Lock(path.c_str(), kReader), 1);
   EXPECT_EQ(LockElsewhere(kReader), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 0);
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), 1);
   EXPECT_EQ(LockElsewhere(kWriter), 1);
   // Advisory locks report a release without a lock as an error, where lock files give 0.
   EXPECT_EQ(FileLock_Unlock(path.c_str(), kReader), -1);
}

TEST_F(FileLockTest, AdvisoryLocksGuardAFileThatEachHolderReplaces) {
   int constexpr kProcesses = 4, kSteps = 1000;
   FileLock_Init(true, 0, 0);
   directory.Write("file", "0");
   std::vector<pid_t> counting;
   for (int process = 0; process < kProcesses; ++process) {
      counting.push_back(Start([&] {
         std::string const own = std::to_string(getpid());
         for (int step = 0; step < kSteps; ++step) {
            while (FileLock_Lock(path.c_str(), kWriter) != 1) usleep(10);
            directory.Write(own, std::to_string(std::stoi(directory.Read("file")) + 1));
            // The rename puts a new inode under the name. A waiter that gets its advisory lock on
            // the replaced file must not count as the holder, or increments would be lost and the
            // sum fall short of 4000.
            fs::rename(directory / own, path);
            FileLock_Unlock(path.c_str(), kWriter);
         }
         return 0;
      }));
   }
   for (pid_t each : counting) EXPECT_EQ(Result(each), 0);
   EXPECT_EQ(directory.Read("file"), std::to_string(kProcesses * kSteps));
}

TEST_F(FileLockTest, ReadersNeedNoLockWhereNobodyWrites) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   chmod(directory.Path().c_str(), 0755);
   // User 1000 can't create lock files in this directory, so writing fails with -1 while reading
   // is granted. The exit codes 1 to 4 tell which step went wrong.
   EXPECT_EQ(Result(Start([&] {
                if (setuid(1000) != 0) return 1;
                if (FileLock_Lock(path.c_str(), kWriter) != -1) return 2;
                if (FileLock_Lock(path.c_str(), kReader) != 1) return 3;
                return FileLock_Unlock(path.c_str(), kReader) == 1 ? 0 : 4;
             })),
             0);
}

// The holder is this process, which is root's.
TEST_F(FileLockTest, NobodyTakesTheLockOfAnotherUser) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   chmod(directory.Path().c_str(), 0777);
   std::string const warning =
      "FILEIO: Failed to kill(0) process " + std::to_string(getpid()) + " (";
   struct Case {
      char const* name;
      bool heldAs;
      uid_t savedUser;
      int result;
   };
   // With root as saved user, the child can regain root to probe the holder and finds it alive:
   // busy. Without it, the probe of a writer fails and gives an error with a warning, while a
   // reader that can't be probed simply counts as holding.
   for (Case const& each : {Case{"may become root", kWriter, 0, 0},
                            Case{"may not signal the writer", kWriter, 1000, -1},
                            Case{"may not signal the reader", kReader, 1000, 0}}) {
      SCOPED_TRACE(each.name);
      ASSERT_EQ(FileLock_Lock(path.c_str(), each.heldAs), 1);
      testing::internal::CaptureStderr();
      // The cast turns the exit status 255 back into -1.
      int const result = int8_t(Result(Start([&] {
         if (setresuid(1000, 1000, each.savedUser) != 0) return 2;
         int const locked = FileLock_Lock(path.c_str(), kWriter);
         // Root rights taken for the probe must be given up again before the call returns, else
         // the child reports 3.
         return geteuid() == 1000 ? locked : 3;
      })));
      std::string const said = testing::internal::GetCapturedStderr();
      EXPECT_EQ(result, each.result);
      EXPECT_EQ(said.find(warning) != said.npos, each.result == -1) << said;
      EXPECT_EQ(FileLock_Unlock(path.c_str(), each.heldAs), 1);
   }
}

TEST_F(FileLockTest, CleaningTakesOnlyTheScratchFilesOfDeadProcesses) {
   std::string const dead = Record(DeadProcess());
   // Only a qualifies: b has a living holder, c has five digits instead of six, and d belongs to
   // another host. Of the eight planted files, a and its lock file go, which leaves six.
   for (auto const& [name, record] :
        {std::pair("a.TMPREDO_123456", dead), std::pair("b.TMPREDO_123456", Record(getppid())),
         std::pair("c.TMPREDO_12345", dead),
         std::pair("d.TMPREDO_123456", Record(1, " otherhost\n"))}) {
      directory.Write(name, "");
      directory.Write(std::string(name) + ".WRITELOCK", record);
   }
   FileLock_CleanTempRedoDir(directory.Path().c_str());
   EXPECT_FALSE(fs::exists(directory / "a.TMPREDO_123456"));
   EXPECT_EQ(CountLockFiles(), 6);
}

// The same fixture under its own suite name, by which a test filter can pick the long tests or
// leave them out.
class SoakFileLockTest : public FileLockTest {};

TEST_F(SoakFileLockTest, NoIncrementIsLost) {
   int constexpr kProcesses = 8, kIncrements = 200;
   directory.Write("file", "0");
   auto lock = [this] {
      while (FileLock_Lock(path.c_str(), kWriter) != 1) usleep(1000);
   };
   std::vector<pid_t> workers;
   for (int i = 0; i < kProcesses; ++i) {
      workers.push_back(Start([&] {
         for (int n = 0; n < kIncrements; ++n) {
            lock();
            // Reading and writing back are separate steps, so two holders at once could lose an
            // increment of the expected 8 times 200, which is 1600.
            directory.Write("file", std::to_string(std::stoi(directory.Read("file")) + 1));
            if (FileLock_Unlock(path.c_str(), kWriter) != 1) return 1;
         }
         return 0;
      }));
      // Dies with the lock in its hands.
      Result(Start([&] {
         lock();
         return raise(SIGKILL);
      }));
   }
   for (pid_t worker : workers) EXPECT_EQ(Result(worker), 0);
   EXPECT_EQ(directory.Read("file"), std::to_string(kProcesses * kIncrements));
}

// Processes die at any moment, also between two steps of a lock or unlock: never may two hold it.
TEST_F(SoakFileLockTest, ADeathAnywhereLetsInOnlyOne) {
   auto work = [this] {
      std::string const self = std::to_string(getpid());
      while (true) {
         if (FileLock_Lock(path.c_str(), kWriter) != 1) continue;
         std::string const holder = directory.Read("file");
         // A holder that left its id behind must be dead. If it is alive, two processes are inside
         // together, and the worker ends with 1.
         if (!holder.empty() && kill(std::stoi(holder), 0) == 0) return 1;
         directory.Write("file", self);
         usleep(500);
         directory.Write("file", "");
         if (FileLock_Unlock(path.c_str(), kWriter) != 1) return 2;
      }
   };
   int constexpr kDeaths = 1000;
   std::vector<pid_t> workers(8);
   for (pid_t& worker : workers) worker = Start(work);
   for (int death = 0; death < kDeaths; ++death) {
      // Spreads the kills over 0 to 4999 microseconds, the same way in every run: 0 for the first,
      // 2919 for the second, 838 for the third.
      usleep(death * 7919 % 5000);
      pid_t& worker = workers[death % workers.size()];
      kill(worker, SIGKILL);
      // Any other result means that the worker had already ended by itself, after meeting a second
      // holder or failing to unlock.
      ASSERT_EQ(Result(worker), -SIGKILL);
      worker = Start(work);
   }
   for (pid_t worker : workers) {
      kill(worker, SIGKILL);
      EXPECT_EQ(Result(worker), -SIGKILL);
   }
   EXPECT_EQ(FileLock_Lock(path.c_str(), kWriter), 1);
}
