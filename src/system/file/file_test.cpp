/*
 * Tests File objects from the system factory, mostly on real files in a ScratchDirectory that each
 * test makes for itself: how paths are split, how entries are made, deleted, renamed and linked,
 * and what listings and searches find. FindTest builds one small tree in its constructor, and its
 * Find method reduces the results to names for comparison. Two tests change state of the whole
 * process, one the umask and one the working directory.
 */
#include <tavrik/system/file.h>

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include <gmock/gmock.h>

#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "lib/misc/scratchDirectory.h"

namespace Tavrik::System {
namespace {

using Lib::ScratchDirectory;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

Ref<File> FileAt(std::string const& path) {
   Ref<File> file;
   GetSystemFactory()->GetFile(path, file);
   return file;
}

std::vector<std::string> Names(auto const& files) {
   std::vector<std::string> names;
   for (Ref<File> const& file : files) names.push_back(file->GetFileName());
   return names;
}

TEST(File, SplitsNamesAtTheLastSlash) {
   struct Case {
      char const *path, *parent, *name, *extension;
   };
   // Splitting works on the text alone, so the paths under /no need not exist. "/etc" has an empty
   // parent, and a path that ends with a slash has an empty name, because all before that slash is
   // the parent.
   for (auto const& [path, parent, name, extension] :
        {Case{"/no/hosts", "/no", "hosts", ""}, Case{"/etc", "", "etc", ""}, Case{"/", "", "", ""},
         Case{"/no/log/", "/no/log", "", ""}, Case{"/no/a.tar.gz", "/no", "a.tar.gz", "gz"},
         Case{"/no/end.", "/no", "end.", ""}, Case{"/no/.rc", "/no", ".rc", "rc"},
         Case{"/no/app.d/run", "/no/app.d", "run", ""}}) {
      SCOPED_TRACE(path);
      EXPECT_EQ(FileAt(path)->GetParentDirectory(), parent);
      EXPECT_EQ(FileAt(path)->GetFileName(), name);
      EXPECT_EQ(FileAt(path)->GetFileExtension(), extension);
   }
   EXPECT_EQ(FileAt("/etc/init.d/..")->GetFileExtension(), "");
}

TEST(File, TellsWhatIsThere) {
   ScratchDirectory const directory;
   Ref<File> const file = FileAt(directory / "file");
   EXPECT_FALSE(file->Exists());
   // A missing file has the length -1 and a time one second before the epoch, while asking for its
   // owner or canonical path throws.
   EXPECT_EQ(file->GetLength(), -1);
   EXPECT_EQ(file->GetModificationTime().ToString(), DateTimeFromUtc(-1'000'000, true).ToString());
   EXPECT_THROW(file->GetOwner(), FileIONotFoundException);
   EXPECT_THROW(file->GetCanonicalPath(), SystemException);
   // The file isn't there yet, but its volume can be measured. Halving the free space keeps the
   // comparison loose.
   EXPECT_GT(file->GetVolumeCapacity(), file->GetVolumeFreeSpace() / 2);

   directory.Write("file", "text");
   EXPECT_TRUE(file->Exists());
   EXPECT_EQ(file->GetLength(), 4);
   // GetUtcTime is in microseconds, so it is brought down to seconds. The file's time may be up to
   // 99 seconds away from the clock.
   EXPECT_LT(std::abs(file->GetModificationTime().GetUtcTime() / 1'000'000 - time(nullptr)), 100);
   // Giving a file to another user takes root's rights. The id 54321 must have no user entry on
   // the machine, as its number is expected in place of a name.
   if (geteuid() == 0) {
      EXPECT_EQ(file->GetOwner(), "root");
      ASSERT_EQ(chown((directory / "file").c_str(), 54321, 0), 0);
      EXPECT_EQ(file->GetOwner(), "54321");
   }
}

TEST(File, DirectoriesAreMadeWithTheirParents) {
   ScratchDirectory const directory;
   // In both cases the parents are missing, so the calls that don't make them fail. The final
   // slash of the second path must not count as one more level.
   for (char const* path : {"a/b/c", "d/e/f/"}) {
      SCOPED_TRACE(path);
      Ref<File> const made = FileAt(directory / path);
      EXPECT_FALSE(made->CreateDirectory(false));
      EXPECT_FALSE(made->CreateSafeDirectory());
      EXPECT_TRUE(made->CreateDirectory(true));
      EXPECT_TRUE(made->IsDirectory());
      EXPECT_FALSE(made->CreateDirectory(true));
   }
   // Without a umask the mode checked below can come only from the 0700 that CreateSafeDirectory
   // asks for.
   umask(0);
   Ref<File> const safe = FileAt(directory / "safe");
   EXPECT_TRUE(safe->CreateSafeDirectory());
   struct stat status;
   ASSERT_EQ(stat(safe->GetAbsolutePath().c_str(), &status), 0);
   EXPECT_EQ(status.st_mode & 0777, 0700u);
}

TEST(File, DeletesOnlyWhatItIsAskedFor) {
   ScratchDirectory const directory;
   Ref<File> const file = FileAt(directory.Write("file", ""));
   Ref<File> const folder = FileAt(directory / "folder"),
                   inner = FileAt(directory / "folder/inner");
   ASSERT_TRUE(inner->CreateDirectory(true));
   // The wrong kind of entry throws, while a deletion that fails returns false.
   EXPECT_THROW(folder->Delete(), InvalidArgumentException);
   EXPECT_THROW(file->DeleteEmptyDirectory(), InvalidArgumentException);
   EXPECT_THROW(file->DeleteDirectoryTree(), InvalidArgumentException);
   // `folder` still holds `inner`, so it can't be deleted as an empty directory.
   EXPECT_FALSE(folder->DeleteEmptyDirectory());
   EXPECT_TRUE(inner->DeleteEmptyDirectory());
   EXPECT_TRUE(inner->CreateDirectory(false));
   EXPECT_TRUE(folder->DeleteDirectoryTree());
   EXPECT_TRUE(file->Delete());
   // The object outlives its file, and a second deletion finds nothing to delete.
   EXPECT_FALSE(file->Delete());
   EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}

TEST(File, RenamedObjectFollowsTheFile) {
   ScratchDirectory const directory;
   Ref<File> const file = FileAt(directory.Write("old", "text"));
   // The new parent directory is missing, so the rename fails and the object has to keep its old
   // name.
   EXPECT_FALSE(file->Rename(directory / "missing/new"));
   EXPECT_EQ(file->GetFileName(), "old");

   ASSERT_EQ(chdir(directory.Path().c_str()), 0);
   EXPECT_TRUE(file->Rename("new"));
   // The relative name is completed with the working directory, which the system reports with
   // links resolved. The expected path has to be canonical as well, in case the scratch directory
   // lies behind a link.
   EXPECT_EQ(file->GetAbsolutePath(), FileAt(directory / "new")->GetCanonicalPath());
   // The object was made from an absolute path, and the relative new name doesn't change this
   // answer.
   EXPECT_TRUE(file->IsAbsolutePath());
   EXPECT_FALSE(FileAt("new")->IsAbsolutePath());
   EXPECT_EQ(directory.Read("new"), "text");
}

TEST(File, LinksReplaceOnlyOnRequest) {
   ScratchDirectory const directory;
   Ref<File> const target = FileAt(directory.Write("target", "text"));
   std::string const taken = directory.Write("taken", "other");
   EXPECT_FALSE(target->CreateSymlink(taken, false));
   EXPECT_EQ(directory.Read("taken"), "other");
   EXPECT_TRUE(target->CreateSymlink(taken, true));
   EXPECT_TRUE(FileAt(taken)->IsSymLink());
   // Reading through the link gives the target's text in place of "other".
   EXPECT_EQ(directory.Read("taken"), "text");
   // Here a directory is missing and no name is taken, so `replace` makes no difference.
   EXPECT_FALSE(target->CreateSymlink(directory / "missing/link", true));
}

TEST(File, TemporaryFilesTakeTheFirstFreeNumber) {
   ScratchDirectory const directory;
   // With job0 taken, the next number is used and job1 is made as an empty file.
   directory.Write("job0", "");
   Ref<File> temporary;
   FileAt(directory / "job")->MakeTemp(temporary);
   EXPECT_EQ(temporary->GetAbsolutePath(), directory / "job1");
   EXPECT_EQ(temporary->GetLength(), 0);
   EXPECT_THROW(FileAt(directory / "missing/job")->MakeTemp(temporary), SystemException);

   GetSystemFactory()->GetTempDir(temporary);
   EXPECT_TRUE(temporary->IsDirectory());
}

TEST(File, ListsWhatTheDirectoryHolds) {
   ScratchDirectory const directory;
   directory.Write("a", "");
   directory.Write("b", "");
   // The list already has an entry, which must survive the call.
   RefDeque<File> files(1, FileAt("/before"));
   FileAt(directory.Path() + "/")->ListDirectory(files);
   EXPECT_THAT(Names(files), UnorderedElementsAre("before", "a", "b"));
   // A doubled slash would show here, since the parent of "dir//a" is "dir/".
   EXPECT_EQ(files.back()->GetParentDirectory(), directory.Path());
   FileAt(directory / "missing")->ListDirectory(files);
   // A directory that can't be listed neither throws nor adds anything.
   EXPECT_EQ(files.size(), 3u);

   std::vector<std::string> names;
   EXPECT_EQ(File::ListDirectory(directory.Path(), names), 2);
   // A plain file can't be listed, and the names from the call before stay.
   EXPECT_EQ(File::ListDirectory(directory / "a", names), -1);
   EXPECT_THAT(names, UnorderedElementsAre("a", "b"));

   Ref<File> child;
   FileAt("/")->GetChild("x", child);
   EXPECT_EQ(child->GetAbsolutePath(), "//x");
}

class FindTest : public testing::Test {
protected:
   FindTest() {
      // CreateDirectory(false) makes no parents, so "logs" has to come before "logs/old.d".
      for (char const* path : {"logs", "logs/old.d"}) FileAt(tree / path)->CreateDirectory(false);
      for (char const* path : {"a.log", "b.LOG", "c.txt", "logs/d.log", "logs/old.d/e.log"}) {
         tree.Write(path, "");
      }
      // The link's name fits "*.log" and it points to a directory, so the tests can tell whether
      // links are found and whether they are entered.
      FileAt(tree / "logs")->CreateSymlink(tree / "link.log", false);
      tree.Write(std::string(255, 'a'), "");
   }

   std::vector<std::string> Find(std::vector<std::string> const& patterns, int flags = 0) {
      RefVector<File> found;
      FileAt(tree.Path())->Find(patterns, flags, found);
      return Names(found);
   }

   ScratchDirectory const tree;
};

TEST_F(FindTest, WholeNamesMatch) {
   EXPECT_THAT(Find({"*.LOG"}), UnorderedElementsAre("a.log", "b.LOG", "link.log"));
   EXPECT_THAT(Find({"*.log"}, File::FindCaseSensitive), UnorderedElementsAre("a.log", "link.log"));
   // A pattern has to fit the whole name, so "c" and "log" find nothing. c.txt fits two of the
   // patterns and is still found once.
   EXPECT_THAT(Find({"c", "log", "?.{txt,log}", "c*"}),
               UnorderedElementsAre("a.log", "b.LOG", "c.txt"));
   // A link to a directory counts as a folder.
   EXPECT_THAT(Find({"*"}, File::FindOnlyFolders), UnorderedElementsAre("logs", "link.log"));
   EXPECT_THAT(Find({"[a-b]*l*g", "*i*k*"}), UnorderedElementsAre("a.log", "b.LOG", "link.log"));
}

// A name that the stars fit in millions of ways must not end the search.
TEST_F(FindTest, ManyStarsAreNoBurden) {
   EXPECT_THAT(Find({"*a*a*a*a*a*a*g"}), ElementsAre());
   EXPECT_THAT(Find({"*a*a*a*a*a*a*"}), ElementsAre(std::string(255, 'a')));
}

TEST_F(FindTest, EntersDirectoriesButNoLinks) {
   std::vector<std::string> const found = Find({"?.log"}, File::FindRecursive);
   // Had the link to "logs" been entered, d.log would be here twice.
   EXPECT_THAT(found, UnorderedElementsAre("a.log", "b.LOG", "d.log", "e.log"));
   // The order within one directory is left open, but a directory's own entries come before those
   // of its subdirectories.
   EXPECT_THAT(std::vector(found.end() - 2, found.end()), ElementsAre("d.log", "e.log"));
}

TEST_F(FindTest, SortsFoldersFirstAndDropsWhatHasGone) {
   // Find sorts these two along with its own match and drops the one that doesn't exist.
   RefVector<File> found = {FileAt(tree / "gone"), FileAt(tree / "c.txt")};
   FileAt(tree.Path())->Find({"logs"}, File::FindSortFolders, found);
   EXPECT_THAT(Names(found), ElementsAre("logs", "c.txt"));
}

TEST_F(FindTest, RefusesWhatCannotMatch) {
   // Refused are an empty list, an empty pattern, an open bracket or brace and a reversed range,
   // even if a good pattern such as "*" stands beside the bad one.
   for (std::vector<std::string> const& patterns :
        {std::vector<std::string>{}, {""}, {"*", "[a"}, {"{a"}, {"[z-a]"}}) {
      try {
         Find(patterns);
         ADD_FAILURE();
      } catch (InvalidArgumentException const& error) {
         EXPECT_STREQ(error.what(), "Invalid argument");
      }
   }
   RefVector<File> found;
   EXPECT_THROW(FileAt(tree / "a.log")->Find({"*"}, 0, found), InvalidArgumentException);
}

}
}
