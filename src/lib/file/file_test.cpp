#include <tavrik/lib/file.h>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>

#include <gtest/gtest.h>

#include "lib/misc/callFilter.h"
#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"

using Tavrik::Lib::HeapText;
using Tavrik::Lib::ScratchDirectory;

namespace fs = std::filesystem;

TEST(FilePath, SplitsAtTheLastSlash) {
   for (auto const& [path, directory, name, base] :
        std::vector<std::array<std::string, 4>>{{"/a/b", "/a/", "/a", "b"},
                                                {"/f", "/", "", "f"},
                                                {"a", "", "", "a"},
                                                {"/", "/", "", ""},
                                                {"/a//", "/a//", "/a/", ""}}) {
      SCOPED_TRACE(path);
      char *split, *splitBase, *pathName, *pathBase;
      File_SplitName(path.c_str(), nullptr, &split, &splitBase);
      File_GetPathName(path.c_str(), &pathName, &pathBase);
      HeapText const owned[] = {HeapText(split), HeapText(splitBase), HeapText(pathName),
                                HeapText(pathBase)};
      EXPECT_EQ(split, directory);
      EXPECT_EQ(pathName, name);
      EXPECT_EQ(splitBase, base);
      EXPECT_EQ(pathBase, base);
   }
}

TEST(FilePath, ReplacesOnlyTheGivenExtensions) {
   auto replace = [](char const* path, char const* extension) {
      return std::string(HeapText(File_ReplaceExtension(path, ".bak", 2, ".old", extension)).get());
   };
   EXPECT_EQ(replace("a.txt", ".txt"), "a.bak");
   EXPECT_EQ(replace("a.txt", ".doc"), "a.txt.bak");
   EXPECT_EQ(replace("a", ".txt"), "a.bak");
}

TEST(FilePath, FullPathsStartAtTheCurrentDirectory) {
   ScratchDirectory directory;
   directory.Write("real", "");
   fs::create_symlink("real", directory / "link");
   ASSERT_EQ(chdir(directory.Path().c_str()), 0);
   auto full = [](char const* path) { return std::string(HeapText(File_FullPath(path)).get()); };
   EXPECT_EQ(full("/x/../y"), "/x/../y");
   EXPECT_EQ(full("link"), directory / "real");
   EXPECT_EQ(full("missing"), directory / "missing");
   EXPECT_EQ(full(nullptr), directory.Path());
}

TEST(FilePath, SearchesDirectoriesInOrder) {
   ScratchDirectory directory;
   for (char const* name : {"here", "sub", "other"}) fs::create_directory(directory / name);
   std::string const inSub = directory.Write("sub/a", "");
   std::string const inOther = directory.Write("other/a", "");
   std::string const direct = directory.Write("here/b", "");
   std::string const here = directory / "here";
   auto find = [&](std::string const& file, std::string const& searchPath) {
      char* found = nullptr;
      File_FindFileInSearchPath(file.c_str(), searchPath.c_str(), here.c_str(), &found);
      return fs::path(HeapText(found) ? found : "").lexically_normal().string();
   };
   EXPECT_EQ(find("b", ""), direct);
   EXPECT_EQ(find("x/a", ".;../sub;" + directory / "other"), inSub);
   EXPECT_EQ(find("/gone/a", directory / "other" + ";../sub"), inOther);
   EXPECT_EQ(find("c", ".;../sub"), "");
}

TEST(File, TemporaryFilesTakeTheFirstFreeNumber) {
   ScratchDirectory directory;
   directory.Write("f0", "");
   directory.Write("f1", "");
   char* path;
   int const descriptor = File_MakeTemp((directory / "f").c_str(), &path);
   ASSERT_NE(descriptor, -1);
   EXPECT_EQ(std::string(HeapText(path).get()), directory / "f2");
   struct stat status;
   fstat(descriptor, &status);
   EXPECT_EQ(status.st_mode & 0777, 0600u);
   close(descriptor);
}

TEST(File, UnlinkTakesTheFileBehindALink) {
   ScratchDirectory directory;
   directory.Write("x", "");
   fs::create_symlink("x", directory / "link");
   EXPECT_EQ(File_Unlink((directory / "link").c_str()), 0);
   EXPECT_TRUE(fs::is_empty(directory.Path()));
   EXPECT_EQ(File_Unlink((directory / "link").c_str()), -1);
   EXPECT_EQ(File_UnlinkIfExists((directory / "link").c_str()), 0);
}

// However deep: neither descriptors nor stack may run out. What links point to stays.
TEST(File, DeletesTreesWithoutFollowingLinks) {
   ScratchDirectory directory, outside;
   outside.Write("kept", "text");
   std::string const tree = directory / "tree";
   int current = open(directory.Path().c_str(), O_RDONLY | O_DIRECTORY);
   for (int depth = 0; depth < 100; ++depth) {
      char const* const name = depth == 0 ? "tree" : "a-sub-directory";
      ASSERT_EQ(mkdirat(current, name, 0700), 0);
      int const next = openat(current, name, O_RDONLY | O_DIRECTORY);
      close(current);
      current = next;
      ASSERT_EQ(symlinkat(outside.Path().c_str(), current, "link"), 0);
      ASSERT_EQ(mkdirat(current, "empty", 0700), 0);
      close(openat(current, "file", O_CREAT | O_WRONLY, 0400));
   }
   close(current);
   rlimit const few = {20, 20};
   setrlimit(RLIMIT_NOFILE, &few);

   EXPECT_TRUE(File_DeleteDirectoryTree(tree.c_str()));
   EXPECT_FALSE(fs::exists(tree));
   EXPECT_TRUE(File_DeleteDirectoryTree(tree.c_str()));
   EXPECT_EQ(outside.Read("kept"), "text");

   fs::create_directory_symlink(outside.Path(), tree);
   for (char const* end : {"", "/", "//"})
      EXPECT_FALSE(File_DeleteDirectoryTree((tree + end).c_str()));
   EXPECT_EQ(outside.Read("kept"), "text");
}

TEST(File, RenamesAcrossFileSystems) {
   ScratchDirectory directory;
   std::string const memory = "/dev/shm/tavrik_test." + std::to_string(getpid());
   struct stat here, there;
   if (stat("/dev/shm", &there) != 0 || stat(directory.Path().c_str(), &here) != 0 ||
       here.st_dev == there.st_dev) {
      GTEST_SKIP() << "needs two file systems";
   }
   uid_t const owner = geteuid() == 0 ? 1000 : geteuid();
   std::string const file = directory.Write("file", "text");
   ASSERT_EQ(chown(file.c_str(), owner, -1), 0);
   chmod(file.c_str(), 04640);
   EXPECT_TRUE(File_Rename(file.c_str(), memory.c_str()));
   EXPECT_FALSE(fs::exists(file));
   ASSERT_EQ(stat(memory.c_str(), &there), 0);
   EXPECT_EQ(there.st_uid, owner);
   EXPECT_EQ(there.st_mode & 07777, 0640u);
   fs::create_symlink(memory, file);

   directory.Write("back", "old");
   signal(SIGXFSZ, SIG_IGN);
   rlimit limit = {2, RLIM_INFINITY};
   setrlimit(RLIMIT_FSIZE, &limit);
   bool const moved = File_Rename(memory.c_str(), (directory / "back").c_str());
   limit.rlim_cur = RLIM_INFINITY;
   setrlimit(RLIMIT_FSIZE, &limit);
   EXPECT_FALSE(moved);
   EXPECT_EQ(directory.Read("back"), "old");
   EXPECT_EQ(std::distance(fs::directory_iterator(directory.Path()), {}), 2);

   ASSERT_EQ(chown((directory / "back").c_str(), owner, -1), 0);
   chmod((directory / "back").c_str(), 04750);
   EXPECT_TRUE(File_Rename(memory.c_str(), (directory / "back").c_str()));
   ASSERT_EQ(stat((directory / "back").c_str(), &here), 0);
   EXPECT_EQ(here.st_uid, owner);
   EXPECT_EQ(here.st_mode & 07777, 0750u);
   EXPECT_EQ(directory.Read("back"), "text");
   EXPECT_FALSE(File_Rename(memory.c_str(), (directory / "back").c_str()));
   EXPECT_EQ(directory.Read("back"), "text");
}

TEST(NativeFile, RenamingWithoutRoomKeepsBothFiles) {
   ScratchDirectory directory;
   std::string const from = directory.Write("from", "new"), to = directory.Write("to", "old");
   if (!Tavrik::Lib::FilterCall(SYS_rename, SECCOMP_RET_ERRNO | ENOSPC))
      GTEST_SKIP() << "needs filters of system calls";
   EXPECT_FALSE(File_Rename(from.c_str(), to.c_str()));
   EXPECT_EQ(directory.Read("from") + directory.Read("to"), "newold");
}

TEST(File, CopyingOntoItselfLosesNothing) {
   ScratchDirectory directory;
   std::string const file = directory.Write("file", "text");
   fs::create_hard_link(file, directory / "other");
   EXPECT_FALSE(
      File_CopyFromNameToName(file.c_str(), (directory / "other").c_str(), FileOverwrite));
   EXPECT_EQ(directory.Read("file"), "text");
}

TEST(File, AnExistingFileIsOverwrittenOnlyOnRequest) {
   ScratchDirectory directory;
   std::string const old = directory.Write("old", "old"), fresh = directory.Write("new", "new");
   EXPECT_FALSE(File_CopyFromNameToName(fresh.c_str(), old.c_str(), FileCancel));
   EXPECT_EQ(directory.Read("old"), "old");
   EXPECT_TRUE(File_CopyFromNameToName(fresh.c_str(), old.c_str(), FileOverwrite));
   EXPECT_EQ(directory.Read("old"), "new");
}

TEST(File, ReplacementKeepsThePermissions) {
   ScratchDirectory directory;
   std::string const old = directory.Write("old", "old"), fresh = directory.Write("new", "new");
   chmod(old.c_str(), 0640);
   EXPECT_TRUE(File_Replace(old.c_str(), fresh.c_str()));
   EXPECT_EQ(directory.Read("old"), "new");
   EXPECT_EQ(fs::status(old).permissions(), fs::perms(0640));
}

// A socket, for instance, takes the place of its predecessor without a moment between.
TEST(File, ReplacementsThatAreNoFilesKeepThePermissionsToo) {
   ScratchDirectory const directory;
   std::string const old = directory / "old", fresh = directory / "new";
   ASSERT_TRUE(mkfifo(old.c_str(), 0600) == 0 && mkfifo(fresh.c_str(), 0644) == 0);
   EXPECT_TRUE(File_Replace(old.c_str(), fresh.c_str()));
   EXPECT_EQ(fs::status(old).permissions(), fs::perms(0600));

   fs::remove(old);
   fs::create_symlink("/dev/null", old);
   directory.Write("new", "new");
   EXPECT_TRUE(File_Replace(old.c_str(), fresh.c_str()));
   EXPECT_EQ(fs::status(old).permissions() & fs::perms(0022), fs::perms())
      << "others may write to the device alone";
}

TEST(File, AReplacementDoesNotRunAsItsNewOwner) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   ScratchDirectory directory;
   for (auto const& [owner, mode] : {std::pair(0, 06755), std::pair(1000, 0755)}) {
      std::string const old = directory.Write("old", "old"), fresh = directory.Write("new", "new");
      ASSERT_EQ(chown(old.c_str(), owner, -1), 0);
      chmod(old.c_str(), 06755);
      EXPECT_TRUE(File_Replace(old.c_str(), fresh.c_str()));
      EXPECT_EQ(fs::status(old).permissions(), fs::perms(mode));
   }
}

TEST(File, DirectoriesAreWritableForWhomTheirModeSays) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   ScratchDirectory directory;
   std::string const path = directory / "sub";
   fs::create_directory(path);
   chmod(directory.Path().c_str(), 0755);
   ASSERT_EQ(syscall(SYS_setgroups, 0, nullptr), 0);
   ASSERT_EQ(syscall(SYS_setresgid, -1, 2000, -1), 0);
   auto writable = [&](mode_t mode, uid_t owner, gid_t group) {
      EXPECT_EQ(chown(path.c_str(), owner, group), 0);
      chmod(path.c_str(), mode);
      EXPECT_EQ(syscall(SYS_setresuid, -1, 1000, -1), 0);
      bool const result = File_IsWritableDir(path.c_str());
      EXPECT_EQ(syscall(SYS_setresuid, -1, 0, -1), 0);
      return result;
   };
   EXPECT_FALSE(writable(0755, 0, 0));
   EXPECT_TRUE(writable(0755, 1000, 0));
   EXPECT_FALSE(writable(0677, 1000, 0));
   EXPECT_TRUE(writable(0730, 0, 2000));
   EXPECT_FALSE(writable(0707, 0, 2000));
   EXPECT_TRUE(writable(0703, 0, 0));
}
