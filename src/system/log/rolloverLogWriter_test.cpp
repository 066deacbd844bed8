/*
 * The tests let writers roll through small files in directories of their own and then read back
 * what these hold. Some take away rights, room, files or links in between, and check that the
 * writer goes on and says what is missing. Where they lack the rights for that, they skip
 * themselves. Others write from many threads at once, with a writer each or one for all, and count
 * the lines or follow their numbers.
 */
#include <sched.h>
#include <sys/mount.h>

#include <barrier>
#include <map>
#include <sstream>
#include <thread>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>

#include "posix/systemFactoryImpl.h"
#include "posix/user/impersonatorPosix.h"
#include "system/log/testLogDirectory.h"

namespace Tavrik::System {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

char constexpr kFooter[] = "Writer rotated...";

Ref<Writer> MakeWriter(std::string const& directory, int64_t maxBytes, int files,
                       bool compress = false) {
   Ref<Writer> writer;
   GetSystemFactory()->CreateRolloverLogWriter(directory, "agent", maxBytes, files, compress,
                                               writer);
   return writer;
}

void Write(Ref<Writer> const& writer, std::string const& text) {
   writer->Write(text.data(), int(text.size()));
}

std::string RemoveHeader(std::string const& text) {
   EXPECT_THAT(text, StartsWith("Section for "));
   return text.substr(text.find('\n') + 1);
}

// Looks from the end, since a roll that failed leaves the same words in the middle of a file.
std::string RemoveFooter(std::string const& text) {
   EXPECT_THAT(text, EndsWith(kFooter));
   return text.substr(0, text.rfind(kFooter));
}

TEST(RolloverLogWriter, DividesOnlyWhatNoFileCouldHold) {
   struct Case {
      std::vector<int> writes;
      std::vector<size_t> files;
   };
   // 60 and 40 fill the first file exactly, the empty write doesn't roll, and 1 byte more does.
   // After 60, only 40 are left, so 50 go whole into the second file. 250 fit nowhere: the first
   // file stays without a line and three others take 100, 100 and 50.
   for (auto const& [writes, files] : {Case{{60, 40, 0, 1}, {100, 1}}, Case{{60, 50}, {60, 50}},
                                       Case{{250}, {0, 100, 100, 50}}}) {
      LogDirectory const directory;
      Ref<Writer> const writer = MakeWriter(directory.Path(), 100, -1);
      for (int length : writes) Write(writer, std::string(length, 'x'));
      writer->Close();
      Write(writer, "ignored");
      std::vector<size_t> sizes;
      for (size_t i = 1; i <= files.size(); ++i) {
         std::string text = RemoveHeader(directory.Read("agent-" + std::to_string(i) + ".log"));
         sizes.push_back((i < files.size() ? RemoveFooter(text) : text).size());
      }
      EXPECT_EQ(sizes, files);
      EXPECT_EQ(directory.Names().size(), files.size() + 1);
   }
}

TEST(RolloverLogWriter, RefusesFilesThatHoldNothing) {
   LogDirectory const directory;
   // One file is refused before there is a roller, 0 bytes before the roller is asked for a file,
   // so the directory stays empty.
   EXPECT_THROW(MakeWriter(directory.Path(), 100, 1), InvalidArgumentException);
   EXPECT_THROW(MakeWriter(directory.Path(), 0, 2), InvalidArgumentException);
   EXPECT_THAT(directory.Names(), ElementsAre());
}

TEST(RolloverLogWriter, OldFileGoesOnWhileThereIsNoNextOne) {
   LogDirectory const directory;
   // Takes the number 1, so that the writer begins with agent-2.log and its roll has an old file
   // to delete, which the guest may not.
   directory.Write("agent-1.log", "");
   Ref<Writer> const writer = MakeWriter(directory.Path(), 20, 2, true);
   if (!BecomeGuestIn(directory.Path())) GTEST_SKIP() << "needs root's rights";
   Write(writer, "the first line\n");
   // 15 of 20 bytes are used and 16 more don't fit. The roll fails, the line still goes into the
   // old file's new portion, and only then comes the exception.
   EXPECT_THROW(Write(writer, "the second line\n"), FileIOException);
   BecomeRoot();
   Write(writer, "the third line\n");
   writer->Close();

   std::string const text = RemoveFooter(RemoveHeader(directory.Uncompress("agent-2.log.gz")));
   EXPECT_THAT(text, StartsWith("the first line\nWriter rotated...Failed to roll: "));
   EXPECT_THAT(text, EndsWith("(Failed to delete file : " + directory / "agent-1.log.gz" +
                              ")\nthe second line\n"));
   EXPECT_EQ(RemoveHeader(directory.Read("agent.log")), "the third line\n");
}

TEST(RolloverLogWriter, RollsAsTheProcessWhileItsThreadActsAsAUser) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root's rights";
   // With 0700 the user himself could make no file there, with 0777 the files would be his.
   for (mode_t mode : {0700, 0777}) {
      LogDirectory const directory;
      chmod(directory.Path().c_str(), mode);
      Ref<Writer> const writer = MakeWriter(directory.Path(), 10'000, -1, true);
      auto const impersonator = MakeRef<ImpersonatorPosix>();
      impersonator->Impersonate("nobody", nullptr);
      auto const user = std::pair(geteuid(), getegid());
      // At 61 bytes each, 163 lines go into a file, so the thread rolls 18 times and must get its
      // user and group back each time.
      for (int i = 0; i < 3000; ++i) Write(writer, std::string(59, '-') + "@\n");
      EXPECT_EQ(std::pair(geteuid(), getegid()), user);
      impersonator->RevertToSelf();

      for (std::string const& name : directory.Names()) {
         struct stat status;
         ASSERT_EQ(lstat((directory / name).c_str(), &status), 0);
         EXPECT_TRUE(status.st_uid == 0 && status.st_gid == 0) << name;
      }
      EXPECT_EQ(std::ranges::count(directory.ReadAll(), '@'), 3000);
   }
}

// A file system of the thread's own.
class SmallDisk : public LogDirectory {
public:
   SmallDisk() {
      // The mounts are made private first, or the small disk could show outside this thread's
      // namespace. When a step fails, those after it are left out.
      isMounted = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("none", Path().c_str(), "tmpfs", 0, "size=256k") == 0;
   }
   ~SmallDisk() {
      if (isMounted) umount2(Path().c_str(), MNT_DETACH);
   }

   bool isMounted;
};

TEST(RolloverLogWriter, LinesComeBackWhenTheDiskHasRoom) {
   SmallDisk const disk;
   if (!disk.isMounted) GTEST_SKIP() << "needs the right to mount";
   Ref<Writer> const writer = MakeWriter(disk.Path(), 50'000, 3);
   std::string const line = std::string(999, 'x') + "\n";
   // Leaves about 110 kB: two files of 50 lines and the start of a third, where the disk is full.
   // Failed lines don't count against its size, so it doesn't roll and the whole gap belongs to
   // agent-3.log.
   disk.Write("other", std::string(150'000, 'x'));
   int failures = 0;
   for (int i = 0; i < 500; ++i) {
      try {
         Write(writer, line);
      } catch (FileIOException const&) {
         ++failures;
      }
   }
   EXPECT_GT(failures, 0);
   std::filesystem::remove(disk / "other");
   Write(writer, line);
   Write(writer, "the end\n");
   // The failed write may have left part of a line, hence the newline in front. Each failed line
   // counts with all its 1000 bytes.
   EXPECT_THAT(disk.Read("agent.log"),
               EndsWith("\n" + std::to_string(failures * line.size()) +
                        " bytes are missing here: FileIO error: No space left  : " +
                        disk / "agent-3.log" + "\n" + line + "the end\n"));
}

// Otherwise the removed file would grow, unseen, until the disk is full.
TEST(RolloverLogWriter, RemovedFilesAreMadeAgain) {
   LogDirectory const parent;
   std::string const directory = parent / "logs";
   std::filesystem::create_directory(directory);
   Ref<Writer> const writer = MakeWriter(directory, 1'000'000, 2);
   Write(writer, "a line\n");
   std::filesystem::remove_all(directory);
   // The writer looks once a second at most, and lines until then go to the removed file. The loop
   // ends with the first line that makes a new one, so agent-2.log holds just that.
   while (!std::filesystem::exists(directory + "/agent.log")) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      Write(writer, "the last line\n");
   }
   EXPECT_EQ(RemoveHeader(parent.Read("logs/agent-2.log")), "the last line\n");
}

// As a host program may have it.
struct HostsFactory : SystemFactoryImpl {};

// At a restart the old process may roll once more. Then somebody else takes the new one's name.
TEST(RolloverLogWriter, GoesOnWhenAnotherProcessTakesItsFile) {
   SetSystemFactory(MakeRef<HostsFactory>().Get());
   Finally const restore([] { SetSystemFactory(nullptr); });
   LogDirectory const directory;
   // The old one has agent-1.log, the other agent-2.log. 100 bytes fill the first exactly, so the
   // next line takes the old one to agent-3.log.
   Ref<Writer> const old = MakeWriter(directory.Path(), 100, 9),
                     writer = MakeWriter(directory.Path(), 1'000'000, 9);
   Write(old, std::string(99, 'x') + "\n");
   Write(old, "the old one's last\n");
   Write(writer, "a line\n");
   EXPECT_EQ(RemoveHeader(directory.Read("agent-3.log")), "the old one's last\n");
   EXPECT_EQ(RemoveHeader(directory.Read("agent-2.log")), "a line\n");

   // The link still leads to agent-3.log, so only the roller can tell that this file has lost its
   // name.
   std::filesystem::remove(directory / "agent-2.log");
   directory.Write("agent-2.log", "");
   while (!std::filesystem::exists(directory / "agent-4.log")) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      Write(writer, "the last line\n");
   }
   EXPECT_EQ(RemoveHeader(directory.Read("agent-4.log")), "the last line\n");
}

// As where a container has the directory under another path: both agents would roll every second.
TEST(RolloverLogWriter, AnotherProcesssLinkMayLeadNowhere) {
   LogDirectory const directory;
   Ref<Writer> const writer = MakeWriter(directory.Path(), 1000, 9);
   std::filesystem::remove(directory / "agent.log");
   std::filesystem::create_symlink("/elsewhere/agent-2.log", directory / "agent.log");
   // Longer than the second between two looks, so the write does look. A check that followed the
   // link would find nothing and roll to agent-2.log.
   std::this_thread::sleep_for(std::chrono::milliseconds(1100));
   Write(writer, "a line\n");
   EXPECT_EQ(RemoveHeader(directory.Read("agent-1.log")), "a line\n");
}

void LogFromManyAgents() {
   int constexpr kAgents = 10, kLines = 200;
   LogDirectory const directory;
   {
      std::barrier start(kAgents);
      std::vector<std::jthread> agents;
      for (int agent = 0; agent < kAgents; ++agent) {
         // The number of lines is worked out here, since `agent` may have changed by the time the
         // thread runs.
         agents.emplace_back([&, lines = agent == 0 ? 50 * kLines : kLines] {
            start.arrive_and_wait();
            Ref<Writer> const writer = MakeWriter(directory.Path(), 5000, -1, true);
            for (int i = 0; i < lines; ++i) Write(writer, std::string(59, '-') + "@\n");
         });
      }
   }
   EXPECT_EQ(std::ranges::count(directory.ReadAll(), '@'), (50 + kAgents - 1) * kLines);
}

TEST(RolloverLogWriter, AgentsOfOneNameLoseNoLines) {
   LogFromManyAgents();
   SetSystemFactory(MakeRef<HostsFactory>().Get());
   Finally const restore([] { SetSystemFactory(nullptr); });
   LogFromManyAgents();
}

TEST(RolloverLogWriter, OldFileDoesNotGrowForEver) {
   LogDirectory const directory;
   directory.Write("agent-1.log", "");
   Ref<Writer> const writer = MakeWriter(directory.Path(), 1000, 2);
   if (!BecomeGuestIn(directory.Path())) GTEST_SKIP() << "needs root's rights";
   std::string const line = std::string(99, 'x') + "\n";
   auto writeTimes = [&](int times) {
      for (; times > 0; --times) {
         try {
            Write(writer, line);
         } catch (Exception const&) {
         }
      }
   };
   // The first 100 lines fill ten portions of 1000 bytes. After that the file takes nothing, and
   // the other 900 lines make the 90'000 missing bytes.
   writeTimes(1000);
   BecomeRoot();
   EXPECT_LT(std::filesystem::file_size(directory / "agent-2.log"), 20'000u);
   writeTimes(11);  // the next try comes after a file's size
   EXPECT_THAT(RemoveHeader(directory.Read("agent-3.log")),
               StartsWith("90000 bytes are missing here: "));
}

// Many threads log; afterwards the files that were kept hold every line of their time, whole.
void LogFromManyThreads(int linesPerThread, int64_t fileSize) {
   int constexpr kThreads = 16, kFiles = 5;
   LogDirectory const directory;
   {
      Ref<Service::Logger> logger;
      Service::CreateLogger(MakeWriter(directory.Path(), fileSize, kFiles, true).Get(), "Test",
                            nullptr, logger);
      std::vector<std::jthread> threads;
      for (int thread = 0; thread < kThreads; ++thread) {
         threads.emplace_back([=] {
            for (int i = 0; i < linesPerThread; ++i) {
               TAVRIK_LOG(logger, info, "%1 %2 some text that makes the line longer", thread, i);
            }
         });
      }
   }

   // Sorted by number, for by name agent-10 would come before agent-9. The link has no number and
   // is skipped.
   std::map<int, std::string> files;
   for (std::string const& name : directory.Names()) {
      int index;
      if (sscanf(name.c_str(), "agent-%d", &index) != 1) continue;
      bool const isCompressed = name.ends_with(".gz");
      std::string const text = isCompressed ? directory.Uncompress(name) : directory.Read(name);
      // The compressed files have been rolled and end with a footer, the newest doesn't. As a
      // footer has no newline, it would stick to the next file's first line.
      files[index] = isCompressed ? RemoveFooter(RemoveHeader(text)) : RemoveHeader(text);
   }
   EXPECT_EQ(files.size(), size_t(kFiles));
   std::string kept;
   for (auto const& [index, text] : files) kept += text;

   // It is -1 until the thread's first line that was kept. Older files are gone, so that line may
   // have any number, but from there on none may be missing.
   std::vector<int> next(kThreads, -1);
   std::istringstream lines(kept);
   for (std::string line; std::getline(lines, line);) {
      int thread = -1, number = -1, length = 0;
      // %n is reached only if the whole format fits, so a line that was cut or mixed with another
      // shows in `length`.
      std::sscanf(line.c_str(), "[%*[^]]] %d %d some text that makes the line longer%n", &thread,
                  &number, &length);
      ASSERT_EQ(size_t(length), line.size()) << line;
      if (next[thread] != -1) {
         ASSERT_EQ(number, next[thread]) << line;
      }
      next[thread] = number + 1;
   }
   // The last line of all is some thread's last, so at least one has come to the end. Others may
   // have finished in files that are gone.
   EXPECT_EQ(*std::max_element(next.begin(), next.end()), linesPerThread);
}

TEST(RolloverLogWriter, KeepsEveryLineOfManyThreads) {
   LogFromManyThreads(500, 50'000);
}

TEST(SoakRolloverLogWriter, KeepsEveryLineOfManyThreads) {
   LogFromManyThreads(130'000, 1 << 20);  // 200 MiB
}

}
}
