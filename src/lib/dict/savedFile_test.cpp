#include "lib/dict/savedFile.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <random>

#include <gtest/gtest.h>

#include "lib/misc/scratchDirectory.h"

using namespace Tavrik::Lib;
namespace fs = std::filesystem;

namespace {

int constexpr kNobody = 65534;

size_t CountFiles(std::string const& directory) {
   return std::distance(fs::directory_iterator(directory), {});
}

void ExpectFailure(std::optional<SaveFailure> const& failure, SaveStep step, int error) {
   ASSERT_TRUE(failure);
   EXPECT_EQ(failure->step, step);
   EXPECT_EQ(failure->error, error);
}

}

TEST(SavedFile, KeepsOwnerModeAndLinks) {
   ScratchDirectory const directory;
   std::string const file = directory.Write("file", "old");
   chmod(file.c_str(), 0640);
   bool const isRoot = geteuid() == 0;
   ASSERT_EQ(isRoot ? chown(file.c_str(), kNobody, kNobody) : 0, 0);
   struct stat before;
   struct stat after;
   stat(file.c_str(), &before);
   fs::create_directory(directory / "sub");
   fs::create_symlink("../file", directory / "sub/link");
   EXPECT_FALSE(SaveFile((directory / "sub/link").c_str(), "new"));
   EXPECT_EQ(directory.Read("file"), "new");
   EXPECT_TRUE(fs::is_symlink(directory / "sub/link"));
   stat(file.c_str(), &after);
   EXPECT_EQ(after.st_mode, before.st_mode);
   EXPECT_EQ(after.st_uid, before.st_uid);
   EXPECT_EQ(after.st_gid, before.st_gid);

   fs::create_symlink("made", directory / "dangling");
   umask(027);
   EXPECT_FALSE(SaveFile((directory / "dangling").c_str(), "x"));
   EXPECT_EQ(fs::status(directory / "made").permissions(), fs::perms(0640));
   EXPECT_EQ(CountFiles(directory.Path()), 4u);
}

TEST(SavedFile, FailuresKeepTheOldContent) {
   ScratchDirectory const directory;
   std::string const file = directory.Write("file", "old");
   signal(SIGXFSZ, SIG_IGN);
   rlimit const limit = {5, 5};
   setrlimit(RLIMIT_FSIZE, &limit);
   ExpectFailure(SaveFile(file.c_str(), "longer than allowed"), SaveStep::Write, EFBIG);
   ExpectFailure(SaveFile((directory / "new").c_str(), "longer than allowed"), SaveStep::Write,
                 EFBIG);
   EXPECT_EQ(directory.Read("file"), "old");
   EXPECT_EQ(CountFiles(directory.Path()), 1u);
   ExpectFailure(SaveFile((directory / "no/file").c_str(), "x"), SaveStep::Open, ENOENT);
   ExpectFailure(SaveFile(directory.Path().c_str(), "x"), SaveStep::Open, EISDIR);
   ExpectFailure(SaveFile("/dev/full", "x"), SaveStep::Write, ENOSPC);
}

// Who may write a file but not its folder still saves, and who may not write it doesn't.
TEST(SavedFile, RightsDecideAsTheyDoForWriting) {
   ScratchDirectory const directory;
   std::string const open = directory.Write("open", "old content");
   std::string const closed = directory.Write("closed", "old");
   chmod(open.c_str(), 0666);
   chmod(closed.c_str(), 0444);
   chmod(directory.Path().c_str(), 0555);
   ASSERT_EQ(geteuid() == 0 ? seteuid(kNobody) : 0, 0);
   EXPECT_FALSE(SaveFile(open.c_str(), "new"));
   ExpectFailure(SaveFile(closed.c_str(), "new"), SaveStep::Open, EACCES);
   seteuid(getuid());
   chmod(directory.Path().c_str(), 0755);
   EXPECT_EQ(directory.Read("open"), "new");
   EXPECT_EQ(directory.Read("closed"), "old");
}

// Such file systems are common: network ones, those of memory cards.
TEST(SavedFile, OverwritesWhereNoRoomCanBeReserved) {
   ScratchDirectory const directory;
   if (unshare(CLONE_NEWNS) != 0 ||
       mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
       mount("none", directory.Path().c_str(), "ramfs", 0, nullptr) != 0) {
      GTEST_SKIP() << "mounting is not allowed here";
   }
   std::string const file = directory.Write("file", "old content");
   chmod(file.c_str(), 0666);
   ASSERT_EQ(seteuid(kNobody), 0);
   EXPECT_FALSE(SaveFile(file.c_str(), "new"));
   seteuid(0);
   EXPECT_EQ(directory.Read("file"), "new");
   umount2(directory.Path().c_str(), MNT_DETACH);
}

TEST(SoakSavedFile, AKillLeavesTheOldOrTheNewContent) {
   ScratchDirectory const directory;
   std::string const contents[] = {std::string(200'000, 'a'), std::string(100'000, 'b')};
   std::string const file = directory.Write("file", contents[0]);
   std::minstd_rand random(1);
   int kills = 0;
   for (; kills < 1000; ++kills) {
      pid_t const child = fork();
      for (int i = 0; child == 0; ++i) SaveFile(file.c_str(), contents[i % 2]);
      usleep(random() % 3000);
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      std::string const content = directory.Read("file");
      ASSERT_TRUE(content == contents[0] || content == contents[1]) << content.size();
   }
}

TEST(SoakSavedFile, AFullDiskLeavesTheOldContent) {
   ScratchDirectory const directory;
   if (unshare(CLONE_NEWNS) != 0 ||
       mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
       mount("none", directory.Path().c_str(), "tmpfs", 0, "size=64k") != 0) {
      GTEST_SKIP() << "mounting is not allowed here";
   }
   std::string const old(30'000, 'a');
   std::string const file = directory.Write("file", old);
   for (int i = 0; i < 1000; ++i) {
      ExpectFailure(SaveFile(file.c_str(), std::string(50'000, 'b')), SaveStep::Write, ENOSPC);
      ASSERT_EQ(directory.Read("file"), old);
   }
   // In place, where nothing else can be done.
   std::string const full = directory.Write("full", std::string(20'000, 'c'));
   EXPECT_EQ(directory.Read("file"), old);
   umount2(directory.Path().c_str(), MNT_DETACH);
}
