/*
 * Runs the log roller and the compression behind it on real files. A typical test sets up names,
 * links, locks or rights, rotates, and compares the whole list of names with the expected one, so
 * that a file too many fails as much as one too few. Some tests change the system factory, the
 * file size limit or the user id for the whole process, and later tests depend on their putting it
 * back.
 */
#include <tavrik/system/fileRoller.h>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <random>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/system/compressFile.h>
#include <tavrik/system/systemFactory.h>

#include "posix/descriptor.h"
#include "posix/systemFactoryImpl.h"
#include "system/log/logFileLock.h"
#include "system/log/ownFileRoller.h"
#include "system/log/testLogDirectory.h"

namespace Tavrik::System {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;

// With the defaults the files are called agent-1.log, agent-2.log and so on, and there is neither
// compression nor a link.
Ref<FileRoller> MakeRoller(std::string const& directory, int maxFiles, unsigned flags = 0,
                           std::string const& prefix = "agent") {
   Ref<FileRoller> roller;
   GetSystemFactory()->CreateFileRoller(directory, prefix, "-", ".log", maxFiles, flags, roller);
   return roller;
}

void RotateAndWrite(FileRoller& roller, std::string const& text) {
   Ref<Writer> writer;
   roller.Rotate(writer);
   writer->Write(text.data(), int(text.size()));
}

TEST(CompressFile, ReplacesTheFileByAGzipFile) {
   LogDirectory const directory;
   // The sizes lie around the 48 KiB buffer of the compression: nothing, one byte, exactly one
   // buffer, and six full buffers with 5,088 bytes left over.
   for (size_t size : {0, 1, 49152, 300'000}) {
      SCOPED_TRACE(size);
      std::string text(size, 'x');
      for (size_t i = 0; i < size; ++i) text[i] = char(i * i >> 7);
      std::string const source = directory.Write("file", text);
      EXPECT_THAT(CompressFile(source, source + ".gz"),
                  testing::StartsWith("Compression of " + source + " to " + source + ".gz took "));
      EXPECT_THAT(directory.Names(), ElementsAre("file.gz"));
      EXPECT_EQ(directory.Uncompress("file.gz"), text);
   }
   EXPECT_EQ(CompressFile("/missing", directory / "new"),
             "Couldn't open source file /missing for compression: 6, giving up compression.\n");
   // The source is opened before the destination is touched, so the failed call has left no file
   // called "new".
   EXPECT_THAT(directory.Names(), ElementsAre("file.gz"));
}

// Whoever collects the logs reads them through their group.
TEST(CompressFile, KeepsOwnerAndMode) {
   LogDirectory const directory;
   std::string const source = directory.Write("file", "text");
   // Only root may give a file away, so only root tests a foreign owner. For anybody else the
   // chown changes nothing.
   uid_t const owner = geteuid() == 0 ? 1000 : geteuid();
   ASSERT_EQ(chown(source.c_str(), owner, -1), 0);
   chmod(source.c_str(), 0640);
   CompressFile(source, source + ".gz");
   struct stat status;
   ASSERT_EQ(stat((source + ".gz").c_str(), &status), 0);
   EXPECT_EQ(status.st_uid, owner);
   EXPECT_EQ(status.st_mode & 07777, 0640u);
}

TEST(CompressFile, KeepsAFileThatItCannotReplace) {
   LogDirectory const directory;
   std::string text(300'000, 'x');
   // Random bytes hardly shrink, so the compressed file is sure to pass the limit of 100,000
   // bytes. A text of nothing but x would fit.
   std::generate(text.begin(), text.end(), std::minstd_rand());
   std::string const source = directory.Write("file", text);
   // By default this signal ends a process that writes beyond the limit. When it is ignored, the
   // write fails with an error instead, which is what the test wants to see.
   signal(SIGXFSZ, SIG_IGN);
   rlimit limit;
   getrlimit(RLIMIT_FSIZE, &limit);
   // Lowers only the soft limit: a process without special rights could not raise the hard one
   // again.
   rlimit const low = {100'000, limit.rlim_max};
   ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &low), 0);
   std::string const report = CompressFile(source, source + ".gz");
   setrlimit(RLIMIT_FSIZE, &limit);
   EXPECT_EQ(report, "Failed to write to compressed file: 8, giving up on compression.");
   EXPECT_THAT(directory.Names(), ElementsAre("file"));
}

TEST(FileRoller, KeepsTheNewestFiles) {
   LogDirectory const directory;
   directory.Write("agent-3.log.gz", "");
   for (int i : {1, 2}) directory.Write("agent-" + std::to_string(i) + ".log", std::to_string(i));
   Ref<FileRoller> const roller = MakeRoller(directory.Path(), 3, 3);
   // Numbering goes on after 3, although that file is compressed. The first rotation deletes 1 and
   // compresses 2, the second deletes 2 and compresses 4, the third deletes 3 and compresses 5.
   for (char const* text : {"4", "5", "6"}) RotateAndWrite(*roller, text);
   EXPECT_THAT(directory.Names(),
               ElementsAre("agent-4.log.gz", "agent-5.log.gz", "agent-6.log", "agent.log"));
   EXPECT_EQ(directory.Uncompress("agent-4.log.gz"), "4");
   EXPECT_EQ(directory.Read("agent.log"), "6");

   int descriptor = -1;
   MakeRoller(directory.Path(), 1)->Rotate(descriptor);
   EXPECT_EQ(WriteAll(descriptor, "7", 1), 0);
   close(descriptor);
   // The link stays although its target, agent-6.log, is gone: without the dash and a number its
   // name is not one that the roller counts or deletes.
   EXPECT_THAT(directory.Names(), ElementsAre("agent-7.log", "agent.log"));
}

// Other people's files must neither count nor go.
TEST(FileRoller, KnowsItsOwnNames) {
   LogDirectory const directory;
   // Each name breaks one of the rules for an index: it needs the exact prefix and suffix around
   // it, consists of digits only, doesn't start with 0 and has at most seven digits. The date in
   // the last name has eight.
   std::vector<std::string> const others = {
      "agent-0.log", "agent-007.log", "AGENT-3.log",       "agent-3.log.bak",
      "agent-.log",  "agent-3xlog",   "agent-3.log.gz.gz", "my-agent-3.log",
      "agent-3",     "agent--3.log",  "agent- 3.log",      "agent-+3.log",
      "agent-3.LOG", "agent3.log",    "agent-3.gz",        "agent-20261227.log"};
   for (std::string const& name : others) directory.Write(name, "");
   directory.Write("agent-12.log.gz", "");
   directory.Write("agent-7.log", "");
   // Indices compare as numbers, not as text: 12 is above 7, so the next file is 13, and the limit
   // of one deletes both earlier ones.
   RotateAndWrite(*MakeRoller(directory.Path(), 1), "");
   std::vector<std::string> expected = others;
   expected.push_back("agent-13.log");
   EXPECT_THAT(directory.Names(), testing::UnorderedElementsAreArray(expected));
}

TEST(FileRoller, CopyWithAShortDateDeletesNoEarlierFile) {
   LogDirectory const directory;
   for (char const* name : {"agent-1.log", "agent-2.log", "agent-261227.log"})
      directory.Write(name, "");
   // Six digits pass for an index, so the new file gets 261228. The limit counts the numbers that
   // exist: the third from the top is 2, so only 1 goes. Subtracting the limit from the newest
   // number would have deleted 2 as well.
   RotateAndWrite(*MakeRoller(directory.Path(), 3), "");
   EXPECT_THAT(directory.Names(),
               ElementsAre("agent-2.log", "agent-261227.log", "agent-261228.log"));
}

TEST(FileRoller, EndsAtTheLastIndex) {
   LogDirectory const directory;
   directory.Write("agent-9999999.log", "");
   Ref<Writer> writer;
   try {
      // The next number would be 10,000,000, which is above the last index. The search for a free
      // number comes before any deletion, so the old file stays.
      MakeRoller(directory.Path(), 2)->Rotate(writer);
      ADD_FAILURE();
   } catch (FullException const& error) {
      EXPECT_STREQ(error.what(), "Container full: Reached maximum index: 9999999");
   }
   EXPECT_THAT(directory.Names(), ElementsAre("agent-9999999.log"));
}

TEST(FileRoller, RefusesWhatItCannotServe) {
   struct Case {
      char const* directory;
      int maxFiles;
      char const *prefix, *detail;
   };
   // The constructor refuses all of these, without any rotation. A limit of -1 is not among them,
   // since it stands for no limit.
   for (auto const& [directory, maxFiles, prefix, detail] :
        {Case{"/tmp", 0, "a", "Invalid value for the maximum number of files: 0"},
         Case{"/tmp", -2, "a", "Invalid value for the maximum number of files: -2"},
         Case{"/tmp", 2, "a+b",
              "'a+b' contains unexpected regex meta characters (it matches "
              "'[|()^$?*+{}[\\]\\\\]')"},
         Case{"/missing", 2, "a", "'/missing' is not a directory"}}) {
      try {
         MakeRoller(directory, maxFiles, 0, prefix);
         ADD_FAILURE() << detail;
      } catch (InvalidArgumentException const& error) {
         EXPECT_THAT(error.what(), HasSubstr(detail));
      }
   }
}

// Whoever may write to the directory must not reach files elsewhere through the log.
TEST(FileRoller, FollowsNoPlantedLinks) {
   // The two bits of the round choose the combination: rounds 1 and 3 use a relative path, rounds
   // 2 and 3 hard links instead of symbolic ones.
   for (int round = 0; round < 4; ++round) {
      SCOPED_TRACE(round);
      bool const isRelative = round & 1;
      auto const link = round & 2 ? ::link : symlink;
      LogDirectory const directory, other;
      std::string const target = other.Write("target", "precious");
      auto plant = [&](std::string const& name) {
         ASSERT_EQ(link(target.c_str(), (directory / name).c_str()), 0);
      };
      std::string const path =
         isRelative ? std::filesystem::relative(directory.Path()).string() : directory.Path();
      Ref<FileRoller> const roller = MakeRoller(path, 3, FileRoller::Compress);
      plant("agent-1.log");
      plant("agent-1.log.gz");
      RotateAndWrite(*roller, "first");
      // These names are where the roller would write next: it is about to compress agent-2.log to
      // the first, and the second has the number that follows. Since agent-3.log is there already,
      // the new file gets number 4.
      plant("agent-2.log.gz");
      plant("agent-3.log");
      int descriptor = -1;
      roller->Rotate(descriptor);
      EXPECT_EQ(WriteAll(descriptor, "second", 6), 0);
      close(descriptor);
      // Reads the first text only if the planted link was removed and a new file made in its
      // place.
      EXPECT_EQ(directory.Uncompress("agent-2.log.gz"), "first");
      plant("agent-2.log");
      RotateAndWrite(*roller, "third");
      EXPECT_EQ(other.Read("target"), "precious");
   }
}

// Whose files may be readable for fewer, or lie elsewhere.
TEST(FileRoller, LeavesItToAHostsOwnFactoryToMakeTheFile) {
   struct OwnFactory : SystemFactoryImpl {
      void CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) override {
         std::string const own = path + ending;
         // O_EXCL makes this fail if the roller has made the log file itself. It must hold the
         // number with agent-1.log.new instead.
         Descriptor const file(open(own.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600));
         EXPECT_TRUE(file.IsOpen());
         SystemFactoryImpl::CreateFileWriter(own, append, out);
      }
      std::string ending;
   };
   Ref<OwnFactory> const factory = MakeRef<OwnFactory>();
   SetSystemFactory(factory.Get());
   Finally const restore([] { SetSystemFactory(nullptr); });
   for (std::string const ending : {"", ".own"}) {
      SCOPED_TRACE(ending);
      factory->ending = ending;
      LogDirectory const directory;
      Ref<FileRoller> const roller = MakeRoller(directory.Path(), 2);
      for (char const* text : {"first", "second"}) {
         RotateAndWrite(*roller, text);
         // With ".own" there is no file at the roller's path, so it has none open and must not
         // report one as lost.
         EXPECT_FALSE(dynamic_cast<OwnFileRoller&>(*roller).HasLostItsFile());
      }
      // With ".own" the directory holds no name that the roller recognises, so the second number
      // can only come from the index that it remembers. The list also shows that no claim ending
      // in ".new" is left.
      EXPECT_THAT(directory.Names(), ElementsAre("agent-1.log" + ending, "agent-2.log" + ending));
      EXPECT_EQ(directory.Read("agent-2.log" + ending), "second");
      struct stat status;
      ASSERT_EQ(stat((directory / "agent-2.log" + ending).c_str(), &status), 0);
      // The mode is the one the factory chose; a writer that the roller makes itself asks for
      // 0644.
      EXPECT_EQ(status.st_mode & 0777, 0600u);
   }
}

TEST(FileRoller, LeavesAHostsOwnLockOnItsFile) {
   struct LockingFactory : SystemFactoryImpl {
      void CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) override {
         SystemFactoryImpl::CreateFileWriter(path, append, out);
         file.Reset(open(path.c_str(), O_WRONLY));
         // A lock of this kind belongs to the process and goes as soon as the process closes any
         // descriptor of the file. The roller therefore must not open the file and close it again
         // while the host writes.
         EXPECT_EQ(lockf(file.Get(), F_TLOCK, 0), 0);
      }
      // A member, because a local descriptor would drop the lock on return.
      Descriptor file;
   };
   SetSystemFactory(MakeRef<LockingFactory>().Get());
   Finally const restore([] { SetSystemFactory(nullptr); });
   LogDirectory const directory;
   Ref<FileRoller> const roller = MakeRoller(directory.Path(), 2);
   Ref<Writer> writer;
   roller->Rotate(writer);
   EXPECT_FALSE(LogFileLock::TakeOver(directory / "agent-1.log")) << "others would compress it";
   std::filesystem::remove(directory / "agent-1.log");
   // The roller still has the file open, but its path no longer leads there.
   EXPECT_TRUE(dynamic_cast<OwnFileRoller&>(*roller).HasLostItsFile());
}

TEST(FileRoller, GoesOnWithTheFileOfAHostThatWasKilledInTheMaking) {
   LogDirectory const directory;
   directory.Write("agent-1.log", "text");
   directory.Write("agent-1.log.new", "");
   Ref<FileRoller> const roller = MakeRoller(directory.Path(), 2, FileRoller::Compress);
   // Nobody has the claim locked, so the roller removes it and then compresses agent-1.log as
   // usual. That file also keeps its number, so the new one is 2.
   RotateAndWrite(*roller, "");
   EXPECT_THAT(directory.Names(), ElementsAre("agent-1.log.gz", "agent-2.log"));
}

// The links may have come after the roller's look.
TEST(CompressFile, LeavesWhatLinksLeadTo) {
   LogDirectory const directory, other;
   std::string const source = other.Write("source", "text"),
                     target = other.Write("target", "precious");
   std::filesystem::create_symlink(source, directory / "file");
   std::filesystem::create_symlink(target, directory / "file.gz");
   CompressFile(directory / "file", directory / "file.gz");
   // The text was read through the link "file", but unlinking takes away only the link and not the
   // source behind it.
   EXPECT_THAT(directory.Names(), ElementsAre("file.gz"));
   EXPECT_EQ(directory.Uncompress("file.gz"), "text");
   struct stat status;
   ASSERT_EQ(stat((directory / "file.gz").c_str(), &status), 0);
   EXPECT_EQ(status.st_mode & 0777, 0600u) << "nobody else may have had access";
   EXPECT_EQ(other.Read("source") + other.Read("target"), "textprecious");
}

// Whoever may write to the directory must not stop the log.
TEST(FileRoller, WaitsForNoPlantedPipe) {
   LogDirectory const directory;
   ASSERT_EQ(mkfifo((directory / "agent-1.log").c_str(), 0600), 0);
   // Opening a pipe for reading normally blocks until there is a writer, so a roller that did so
   // would hang here. The pipe's name uses up number 1, and the text goes to 2.
   RotateAndWrite(*MakeRoller(directory.Path(), 3, FileRoller::Compress), "text");
   EXPECT_EQ(directory.Read("agent-2.log"), "text");
}

TEST(CompressFile, LeavesAFileThatIsItsOwnDestination) {
   LogDirectory const directory;
   std::string const file = directory.Write("file", "text");
   // The "./" makes the two paths differ as text, so only a comparison of the files themselves can
   // tell that they are one.
   EXPECT_THAT(CompressFile(file, directory / "./file"), testing::HasSubstr("giving up"));
   EXPECT_EQ(directory.Read("file"), "text");
}

// The previous file must still be whole when there is no next one.
TEST(FileRoller, DeletesBeforeItCompresses) {
   LogDirectory const directory;
   for (char const* name : {"agent-1.log", "agent-2.log", "agent-3.log"})
      directory.Write(name, "text");
   Ref<FileRoller> const roller = MakeRoller(directory.Path(), 3, FileRoller::Compress);
   if (!BecomeGuestIn(directory.Path())) GTEST_SKIP() << "needs root's rights";
   Ref<Writer> writer;
   try {
      // Number 4 is made first, then deleting agent-1.log fails, before anything has been
      // compressed. The new file is withdrawn again, which is why the later rotation gets number 4
      // too.
      roller->Rotate(writer);
      ADD_FAILURE();
   } catch (FileIOException const& error) {
      EXPECT_EQ(error.what(), "Failed to delete file : " + directory / "agent-1.log");
   }
   BecomeRoot();
   EXPECT_EQ(directory.Read("agent-3.log"), "text");
   RotateAndWrite(*roller, "next");
   EXPECT_THAT(directory.Names(), ElementsAre("agent-2.log.gz", "agent-3.log.gz", "agent-4.log"));
}

// The child of a fork has the descriptor too: it must neither give the file away nor keep it.
TEST(FileRoller, LeavesAFileToItsProcessUntilItIsClosed) {
   LogDirectory const directory;
   Ref<Writer> writer;
   MakeRoller(directory.Path(), -1)->Rotate(writer);
   // A second roller in this process plays the other one. Its limit of one makes it delete every
   // earlier file that it can take over.
   auto const rollInAnotherProcess = [&] { RotateAndWrite(*MakeRoller(directory.Path(), 1), ""); };

   pid_t child = fork();
   if (child == 0) {
      writer->Close();
      // Leaves without the exit handlers that the child has inherited from the test program.
      _exit(0);
   }
   waitpid(child, nullptr, 0);
   rollInAnotherProcess();
   // The child's close must not have released the parent's file: agent-1.log survives a limit of
   // one.
   EXPECT_THAT(directory.Names(), ElementsAre("agent-1.log", "agent-2.log"));

   child = fork();
   // Keeps the inherited descriptor open while the parent closes its own. The file must count as
   // free all the same, so the next rotation deletes 1 and 2.
   if (child == 0) pause();
   writer->Close();
   rollInAnotherProcess();
   EXPECT_THAT(directory.Names(), ElementsAre("agent-3.log"));
   kill(child, SIGKILL);
}

// Some network directories show nobody what is locked. Older versions lock all of the file.
TEST(FileRoller, LocksAFileAgainstOtherAgentsButNotItsText) {
   LogDirectory const directory;
   Ref<Writer> writer;
   MakeRoller(directory.Path(), 1)->Rotate(writer);
   writer->Write("text", 4);
   Descriptor const other(open((directory / "agent-1.log").c_str(), O_RDWR));
   // A length of 0 reaches to the end of the file, however far it grows, so the second lock meets
   // one that lies beyond the text. The first covers bytes 0 to 3 only. Locks of this kind belong
   // to the open file, so they can conflict even within one process.
   struct flock text = {.l_type = F_RDLCK, .l_len = 4}, all = {.l_type = F_WRLCK};
   EXPECT_EQ(fcntl(other.Get(), F_OFD_SETLK, &text), 0);
   EXPECT_NE(fcntl(other.Get(), F_OFD_SETLK, &all), 0);
}

// Whoever collects the logs may copy a file and then cut it to nothing.
TEST(FileRoller, WriterGoesOnAtTheEndWhereverThatIs) {
   LogDirectory const directory;
   Ref<FileRoller> const roller = MakeRoller(directory.Path(), 2);
   Ref<Writer> writer;
   roller->Rotate(writer);
   writer->Write("first", 5);
   std::filesystem::resize_file(directory / "agent-1.log", 0);
   writer->Write("second", 6);
   // A writer that kept its old position would leave five zero bytes before "second".
   EXPECT_EQ(directory.Read("agent-1.log"), "second");

   int descriptor = -1;
   roller->Rotate(descriptor);
   EXPECT_EQ(WriteAll(descriptor, "text", 4), 0);
   // On Linux, pwrite ignores its offset and appends when the descriptor was opened for appending.
   // The result would then be "textT", so a host must get a descriptor without that mode.
   EXPECT_EQ(pwrite(descriptor, "T", 1, 0), 1);
   close(descriptor);
   EXPECT_EQ(directory.Read("agent-2.log"), "Text") << "a host may write anywhere in its file";
}

// The limit must hold whoever may read the files, and whose they are.
TEST(FileRoller, DeletesWhatOthersReadOrLeftBehind) {
   LogDirectory const directory;
   Descriptor const reader(open(directory.Write("agent-1.log", "").c_str(), O_RDONLY));
   struct flock lock = {.l_type = F_RDLCK};
   ASSERT_EQ(fcntl(reader.Get(), F_OFD_SETLK, &lock), 0);
   // Once the test runs as user 1000, it can't open this file, yet it may delete it: that takes
   // rights to the directory, which the chmod below grants.
   chmod(directory.Write("agent-2.log", "").c_str(), 0600);
   Ref<Writer> writer;
   MakeRoller(directory.Path(), -1)->Rotate(writer);
   chmod(directory.Path().c_str(), 0777);
   // Changes only the effective user id; the real and the saved one stay, which lets the process
   // become root again.
   if (Id_SetRESUid(-1, 1000, -1) != 0) GTEST_SKIP() << "needs root's rights";
   RotateAndWrite(*MakeRoller(directory.Path(), 1), "");
   BecomeRoot();
   // agent-3.log outlives the limit of one because its writer is still open.
   EXPECT_THAT(directory.Names(), ElementsAre("agent-3.log", "agent-4.log"));
}

}
}
