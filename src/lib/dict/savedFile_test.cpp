#include "lib/dict/savedFile.h"

#include <grp.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <random>

#include <gtest/gtest.h>

#include <tavrik/lib/file.h>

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

char constexpr kList[] = "system.posix_acl_access";

// The owner and the user nobody may read and write; the group may do as given, others nothing.
std::string ListForNobody(uint32_t group) {
   uint32_t const none = -1;
   uint32_t const words[] = {2,    0x60001, none, 0x60002, kNobody, group << 16 | 4,
                             none, 0x60010, none, 0x20,    none};
   return {reinterpret_cast<char const*>(words), sizeof words};
}

std::string ListOf(std::string const& file) {
   char list[100];
   return {list, size_t(std::max<ssize_t>(getxattr(file.c_str(), kList, list, sizeof list), 0))};
}

bool BecomeNobody() {
   return setgroups(0, nullptr) == 0 && setegid(kNobody) == 0 && seteuid(kNobody) == 0;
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

// The mode alone would lock out those in the list and let the whole group in.
TEST(SavedFile, KeepsTheAccessList) {
   ScratchDirectory const directory;
   std::string const file = directory.Write("file", "old"), plain = directory.Write("plain", "old");
   std::string const list = ListForNobody(4);
   if (setxattr(file.c_str(), kList, list.data(), list.size(), 0) != 0) GTEST_SKIP() << "no lists";
   EXPECT_FALSE(SaveFile(file.c_str(), "new"));
   EXPECT_EQ(ListOf(file), list);
   EXPECT_TRUE(File_Replace(file.c_str(), directory.Write("next", "next").c_str()));
   EXPECT_EQ(ListOf(file), list);

   setxattr(directory.Path().c_str(), "system.posix_acl_default", list.data(), list.size(), 0);
   EXPECT_FALSE(SaveFile(plain.c_str(), "new"));
   EXPECT_EQ(ListOf(plain), "") << "the folder's list is for new files";

   chmod(directory.Path().c_str(), 0777);
   if (!BecomeNobody()) return;
   EXPECT_FALSE(SaveFile(file.c_str(), "by a guest"));
   seteuid(0);
   EXPECT_EQ(ListOf(file), ListForNobody(0)) << "the guest's group gains nothing";
}

// Overwriting is what a kill can interrupt: the second name would see it.
TEST(SavedFile, IsReplacedByWhoeverMayWriteIt) {
   ScratchDirectory const directory;
   std::string const file = directory.Write("file", "old");
   fs::create_hard_link(file, directory / "before");
   chmod(file.c_str(), 0676);
   chmod(directory.Path().c_str(), 0777);

   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   int const next = dup(0);
   close(next);
   rlimit const oneMore = {rlim_t(next + 1), limit.rlim_max};
   setrlimit(RLIMIT_NOFILE, &oneMore);
   auto const failure = SaveFile(file.c_str(), "short of descriptors");
   setrlimit(RLIMIT_NOFILE, &limit);
   ExpectFailure(failure, SaveStep::Open, EMFILE);

   if (!BecomeNobody()) GTEST_SKIP() << "needs root";
   EXPECT_FALSE(SaveFile(file.c_str(), "new"));
   seteuid(0);
   EXPECT_EQ(directory.Read("file"), "new");
   EXPECT_EQ(directory.Read("before"), "old");
   EXPECT_EQ(fs::status(file).permissions(), fs::perms(0666));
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
   chmod(file.c_str(), 0666);
   chmod(directory.Path().c_str(), 0777);
   for (int kills = 0; kills < 1000; ++kills) {
      chown(file.c_str(), geteuid(), getegid());
      pid_t const child = fork();
      if (child == 0) BecomeNobody();  // where that works, the saver is not the owner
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
   chmod(directory.Path().c_str(), 0755);
   chmod(file.c_str(), 0666);
   ASSERT_TRUE(BecomeNobody());
   ExpectFailure(SaveFile(file.c_str(), std::string(80'000, 'b')), SaveStep::Write, ENOSPC);
   EXPECT_EQ(directory.Read("file"), old);
   EXPECT_FALSE(SaveFile(file.c_str(), std::string(50'000, 'b')));
   seteuid(0);
   EXPECT_EQ(directory.Read("file"), std::string(50'000, 'b'));
   umount2(directory.Path().c_str(), MNT_DETACH);
}
