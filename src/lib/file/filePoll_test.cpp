#include <tavrik/lib/filePoll.h>

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "lib/misc/scratchDirectory.h"

using Tavrik::Lib::ScratchDirectory;

namespace {

// The host program's timer: one at a time.
struct Timer {
   File_PollTimerFunc function = nullptr;
   unsigned delay = 0;
   unsigned argument = 0;
} sTimer;

void SetTimer(File_PollTimerFunc function, unsigned delay, unsigned argument) {
   EXPECT_EQ(sTimer.function, nullptr);
   sTimer = {function, delay, argument};
}

void RemoveTimer(File_PollTimerFunc function, unsigned argument) {
   if (!sTimer.function) return;
   EXPECT_EQ(sTimer.function, function);
   EXPECT_EQ(sTimer.argument, argument);
   sTimer = {};
}

void Expire() {
   Timer const expired = std::exchange(sTimer, {});
   ASSERT_NE(expired.function, nullptr);
   expired.function(expired.argument);
}

struct Report {
   std::string path;
   int error;
   bool operator==(Report const&) const = default;
};

void Note(char const* path, int error, void* clientData) {
   static_cast<std::vector<Report>*>(clientData)->push_back({path, error});
}

class FilePollTest : public testing::Test {
protected:
   FilePollTest() { File_PollInit(SetTimer, RemoveTimer); }
   ~FilePollTest() override {
      File_PollExit();
      EXPECT_EQ(sTimer.function, nullptr);
   }

   void Touch(std::string const& path, int seconds) {
      using namespace std::chrono_literals;
      std::filesystem::last_write_time(
         path, std::filesystem::last_write_time(path) + std::chrono::seconds(seconds));
   }

   ScratchDirectory directory;
   std::string const path = directory.Write("file", "text");
   std::vector<Report> reports;
};

}

TEST_F(FilePollTest, ReportsEachChangeOnce) {
   File_PollAddFile(path.c_str(), 10, Note, &reports, true);
   Expire();
   EXPECT_TRUE(reports.empty());
   Touch(path, 5);
   Expire();
   Expire();
   std::filesystem::remove(path);
   Expire();
   Expire();
   EXPECT_EQ(reports, (std::vector<Report>{{path, 0}, {path, ENOENT}}));
}

TEST_F(FilePollTest, TheNextFileDueSetsTheTimer) {
   std::string const other = directory.Write("other", "");
   File_PollAddFile(path.c_str(), 10, Note, &reports, false);
   File_PollAddFile(other.c_str(), 4, Note, &reports, true);
   Touch(path, 5);
   for (unsigned delay : {4, 4, 2}) {
      EXPECT_EQ(sTimer.delay, delay);
      EXPECT_TRUE(reports.empty());
      Expire();
   }
   EXPECT_EQ(reports, std::vector<Report>({{path, 0}}));
   EXPECT_FALSE(File_PollRemoveFile(path.c_str(), 10, Note));
   EXPECT_EQ(sTimer.delay, 2u);
   File_PollAddFile(path.c_str(), 0, Note, &reports, true);
   EXPECT_TRUE(File_PollRemoveFile(path.c_str(), 0, Note));
   EXPECT_EQ(sTimer.delay, 2u) << "a period of 0 stops the timer only while it is there";
   EXPECT_TRUE(File_PollRemoveFile(other.c_str(), 4, Note));
   EXPECT_EQ(sTimer.function, nullptr);
}

TEST_F(FilePollTest, WatchesTheDirectoriesAbove) {
   std::filesystem::create_directory(directory / "sub");
   std::string const file = directory.Write("sub/file", "");
   File_PollAddDirFile(file.c_str(), 1, Note, &reports, true);
   directory.Write("new", "");
   Expire();
   EXPECT_TRUE(reports.empty());
   chmod(directory.Path().c_str(), 0750);
   chmod((directory / "sub").c_str(), 0750);
   Expire();
   Expire();
   EXPECT_EQ(reports, std::vector<Report>({{file, 0}}));
}

// What a callback has removed must neither be called nor touched again.
TEST_F(FilePollTest, CallbacksMayRemoveFiles) {
   static std::string const first = directory.Write("a", ""), second = directory.Write("b", "");
   static int calls = 0;
   File_PollCallback const removeBoth = [](char const*, int, void* clientData) {
      ++calls;
      auto const self = *static_cast<File_PollCallback*>(clientData);
      EXPECT_TRUE(File_PollRemoveFile(first.c_str(), 1, self));
      EXPECT_TRUE(File_PollRemoveFile(second.c_str(), 1, self));
   };
   for (auto& file : {first, second}) {
      File_PollAddFile(file.c_str(), 1, removeBoth, const_cast<File_PollCallback*>(&removeBoth),
                       true);
      Touch(file, 5);
   }
   Expire();
   EXPECT_EQ(calls, 1);
   EXPECT_EQ(sTimer.function, nullptr);
}
