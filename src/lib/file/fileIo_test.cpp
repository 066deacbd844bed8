#include <tavrik/lib/fileIo.h>

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <numeric>

#include <gtest/gtest.h>

#include "lib/misc/scratchDirectory.h"

using Tavrik::Lib::ScratchDirectory;

namespace {

class OpenFile : public FileIODescriptor {
public:
   OpenFile(std::string const& path, int flags, int action) {
      result = FileIO_Open(this, path.c_str(), flags, action);
   }
   ~OpenFile() {
      if (FileIO_IsValid(this)) FileIO_Close(this);
   }

   FileIOResult result;
};

int constexpr kBoth = FileIORead | FileIOWrite;

}

TEST(FileIo, OpenTellsWhyItFails) {
   ScratchDirectory directory;
   std::string const file = directory.Write("file", "text");
   chmod(directory.Path().c_str(), 0755);
   chmod(file.c_str(), 0600);
   if (geteuid() == 0) {
      ASSERT_EQ(syscall(SYS_setresuid, -1, 1000, -1), 0);
   } else {
      chmod(file.c_str(), 0);
   }
   EXPECT_EQ(OpenFile(file, FileIORead, FileIOOpenExisting).result, FileIONoPermission);
   EXPECT_EQ(OpenFile(directory / "no", FileIORead, FileIOOpenExisting).result, FileIONotFound);
   EXPECT_EQ(OpenFile(file, FileIOWrite, FileIOCreateNew).result, FileIOExists);
   EXPECT_EQ(OpenFile(file, FileIORead, 5).result, FileIOError);
   EXPECT_FALSE(FileIO_IsValid(std::make_unique<OpenFile>(file, FileIORead, 0).get()));

   if (getuid() != 0) return;
   OpenFile const privileged(file, FileIORead | FileIOPrivileged, FileIOOpenExisting);
   EXPECT_EQ(privileged.result, FileIOSuccess);
   EXPECT_EQ(geteuid(), 1000u);
   ASSERT_EQ(syscall(SYS_setresuid, -1, 0, -1), 0);
}

TEST(FileIo, ActionsDecideWhatBecomesOfTheContents) {
   ScratchDirectory directory;
   for (auto const& [action, expected] :
        {std::pair(FileIOOpenExisting, "text"), std::pair(FileIOEmptyExisting, ""),
         std::pair(FileIOOpenOrCreate, "text"), std::pair(FileIOCreateEmpty, "")}) {
      SCOPED_TRACE(action);
      std::string const path = directory.Write("file", "text");
      EXPECT_EQ(OpenFile(path, FileIOWrite, action).result, FileIOSuccess);
      EXPECT_EQ(directory.Read("file"), expected);
   }
   OpenFile const file(directory / "gone", kBoth | FileIODeleteAsap, FileIOCreateNew);
   EXPECT_NE(access((directory / "gone").c_str(), F_OK), 0);
   EXPECT_EQ(fcntl(file.posix, F_GETFD), FD_CLOEXEC);
}

TEST(FileIo, TransfersTellHowFarTheyCame) {
   ScratchDirectory directory;
   OpenFile file(directory.Write("file", std::string(60, 'x')), kBoth, FileIOOpenExisting);
   char buffer[100];
   size_t count;
   EXPECT_EQ(FileIO_Read(&file, buffer, sizeof buffer, &count), FileIOEndOfFile);
   EXPECT_EQ(count, 60u);

   OpenFile full("/dev/full", FileIOWrite, FileIOOpenExisting);
   EXPECT_EQ(FileIO_Write(&full, buffer, sizeof buffer, &count), FileIONoSpace);
   EXPECT_EQ(count, 0u);
   EXPECT_EQ(FileIO_Pwrite(&full, buffer, sizeof buffer, 0), FileIOError);
}

// Whatever the pieces: coalesced, handed over as they are, or more than the system takes at once.
TEST(FileIo, ScatteredTransfersKeepEveryByteInPlace) {
   ScratchDirectory directory;
   for (auto const& [count, size] :
        {std::pair(10, 100), {10, 20000}, {4, 100}, {1, 5}, {1030, 17000}}) {
      SCOPED_TRACE(count);
      size_t const total = size_t(count) * size;
      std::string out(total, '\0'), in(total + size, '\0');
      std::iota(out.begin(), out.end(), '\0');
      std::vector<iovec> from, to;
      for (int i = 0; i < count; ++i) {
         from.push_back({&out[size_t(i) * size], size_t(size)});
         to.push_back({&in[size_t(i) * size], size_t(size)});
      }
      OpenFile file(directory / "file", kBoth, FileIOCreateEmpty);
      size_t moved;
      EXPECT_EQ(FileIO_Writev(&file, from.data(), count, total, &moved), FileIOSuccess);
      EXPECT_EQ(FileIO_Pwritev(&file, from.data(), count, total, total), FileIOSuccess);
      EXPECT_EQ(FileIO_GetSize(&file), int64_t(2 * total));
      EXPECT_TRUE(FileIO_Truncate(&file, total));

      EXPECT_EQ(FileIO_Seek(&file, 0, FileIOSeekBegin), 0);
      EXPECT_EQ(FileIO_Readv(&file, to.data(), count, total, &moved), FileIOSuccess);
      EXPECT_EQ(moved, total);
      EXPECT_EQ(in.compare(0, total, out), 0);

      in.assign(in.size(), '\0');
      to.push_back({&in[total], size_t(size)});
      EXPECT_EQ(FileIO_Preadv(&file, to.data(), count + 1, 0, total + size), FileIOEndOfFile);
      EXPECT_EQ(in.compare(0, total, out), 0);
   }
}

TEST(FileIo, UnbufferedFilesTakeScatteredTransfers) {
   ScratchDirectory directory;
   OpenFile file(directory / "file", kBoth | FileIOUnbuffered, FileIOCreateNew);
   if (file.result != FileIOSuccess) GTEST_SKIP() << "the file system always buffers";
   alignas(4096) static char pages[2][4096];
   iovec const entries[] = {{pages[1], 4096}, {pages[0], 4096}};
   EXPECT_EQ(FileIO_Pwritev(&file, entries, 2, 0, sizeof pages), FileIOSuccess);
   EXPECT_EQ(FileIO_Preadv(&file, entries, 2, 0, sizeof pages), FileIOSuccess);
}

TEST(FileIo, APipeWithoutReaderIsAnError) {
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   close(ends[0]);
   FileIODescriptor file = FileIO_CreateFDPosix(ends[1], O_WRONLY);
   iovec const entry = {ends, 1};
   signal(SIGPIPE, SIG_DFL);
   EXPECT_EQ(FileIO_Write(&file, ends, 1, nullptr), FileIOError);
   signal(SIGPIPE, SIG_DFL);
   EXPECT_EQ(FileIO_Writev(&file, &entry, 1, 1, nullptr), FileIOError);
}

// The journal relies on it for every record.
TEST(FileIo, SyncReportsFailure) {
   ScratchDirectory directory;
   OpenFile file(directory / "file", kBoth, FileIOCreateNew);
   EXPECT_EQ(FileIO_Sync(&file), 0);
   FileIODescriptor closed = FileIO_CreateFDPosix(-1, O_RDWR);
   EXPECT_EQ(FileIO_Sync(&closed), -1);
}

TEST(FileIo, ResultsHaveTexts) {
   EXPECT_STREQ(FileIO_ErrorEnglish(FileIONoSpace), "There is no space left on the device.");
   EXPECT_STREQ(FileIO_MsgError(FileIOQuotaExceeded),
                "@&!*@*@(msg.fileio.dQuot)There is no space left on the device.");
   EXPECT_STREQ(FileIO_ErrorEnglish(FileIOResult(12)), "XXX Error message not implemented.");
}
