/*
 * Tests file handles from the system factory on real files: what reads, writes and seeks return,
 * which exception class and text a failure gives, and when a lock is let go. Some result codes are
 * passed straight to FileHandleImpl::ThrowFileIOException, without a file that fails that way.
 */
#include <tavrik/system/fileHandle.h>

#include <gtest/gtest.h>

#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "lib/misc/scratchDirectory.h"
#include "system/file/fileHandleImpl.h"

namespace Tavrik::System {
namespace {

using Lib::ScratchDirectory;

Ref<FileHandle> HandleOf(std::string const& path) {
   Ref<FileHandle> handle;
   GetSystemFactory()->GetFileHandle(path, handle);
   return handle;
}

// Returns the text of the Error that `function` throws. The handler for Error has to stay ahead of
// the one for std::exception, which would catch it too. Another class or no exception gives a text
// of its own, so a mismatch shows up in the comparison.
template <class Error, class F>
std::string TextThrownBy(F function) {
   try {
      function();
   } catch (Error const& error) {
      return error.what();
   } catch (std::exception const& other) {
      return std::string("another class: ") + other.what();
   }
   return "nothing";
}

int constexpr kBoth = FileHandle::OpenAccessRead | FileHandle::OpenAccessWrite;

TEST(FileHandle, OnlyTheEndOfTheFileCutsARead) {
   ScratchDirectory const directory;
   Ref<FileHandle> const file = HandleOf(directory / "file");
   // Closing a handle that was never opened gives -1 and doesn't throw.
   EXPECT_EQ(file->Close(), -1);
   file->Open(FileHandle::CreateNew, kBoth);
   EXPECT_EQ(file->Write("0123456789", 10), 10u);
   // Ten bytes were written, so 7 back from the end is position 3, and "3456789" is left to read.
   EXPECT_EQ(file->Seek(-7, FileHandle::SeekFromEnd), 3);
   char buffer[100];
   EXPECT_EQ(file->Read(buffer, sizeof buffer), 7u);
   EXPECT_EQ(std::string(buffer, 7), "3456789");
   EXPECT_EQ(file->Read(buffer, sizeof buffer), 0u);
   EXPECT_TRUE(file->Truncate(5));
   EXPECT_EQ(file->GetSize(), 5);
   EXPECT_TRUE(file->Sync());
   EXPECT_EQ(file->Close(), 0);

   EXPECT_FALSE(file->IsValid());
   // Both get -1 for a closed file and turn it into an exception.
   EXPECT_THROW(file->GetSize(), SystemException);
   EXPECT_THROW(file->Seek(0, FileHandle::SeekFromStart), SystemException);
}

TEST(FileHandle, FailuresAreToldApart) {
   ScratchDirectory const directory;
   std::string const path = directory.Write("file", "text"), missing = directory / "missing";
   EXPECT_EQ(TextThrownBy<FileIONotFoundException>(
                [&] { HandleOf(missing)->Open(FileHandle::OpenExisting, 0); }),
             "FileIO error: Could not find file  : " + missing);
   EXPECT_EQ(TextThrownBy<FileIOAlreadyExistsException>(
                [&] { HandleOf(path)->Open(FileHandle::CreateNew, kBoth); }),
             "FileIO error : File already exists  : " + path);
   // A directory can't be opened for writing. This failure arrives as a plain system error, so the
   // text is the system's own and has no path in it.
   EXPECT_EQ(TextThrownBy<SystemException>(
                [&] { HandleOf(directory.Path())->Open(FileHandle::OpenExisting, kBoth); }),
             GetErrorMessage(EISDIR));

   // On Linux each write to /dev/full fails for lack of space, so no full disk is needed.
   Ref<FileHandle> const full = HandleOf("/dev/full");
   full->Open(FileHandle::OpenExisting, kBoth);
   EXPECT_EQ(TextThrownBy<FileIONoSpaceException>([&] { full->Write("x", 1); }),
             "FileIO error: No space left  : /dev/full");
   // A failed write leaves the handle open.
   EXPECT_TRUE(full->IsValid());

   EXPECT_EQ(TextThrownBy<FileIOPermissionDeniedException>(
                [] { FileHandleImpl::ThrowFileIOException(FileIONoPermission, "/x"); }),
             "FileIO error: Permission denied for file  : /x");
   for (FileIOResult result : {FileIOCancelled, FileIOTooLarge, FileIOQuotaExceeded}) {
      EXPECT_EQ(TextThrownBy<FileIOException>(
                   [result] { FileHandleImpl::ThrowFileIOException(result, "/x"); }),
                "Unkown file io error : /x");
   }
}

// An exception between Open and Close must leave neither a descriptor nor a lock behind.
TEST(FileHandle, LastReferenceReleasesTheLock) {
   ScratchDirectory const directory;
   std::string const path = directory.Write("file", "text");
   int constexpr kLocked = kBoth | FileHandle::OpenLocked;
   Ref<FileHandle> holder = HandleOf(path);
   holder->Open(FileHandle::OpenExisting, kLocked);
   EXPECT_EQ(TextThrownBy<FileIOLockFailedException>(
                [&] { HandleOf(path)->Open(FileHandle::OpenExisting, kLocked); }),
             "FileIO error : Failed to lock file  : " + path);

   holder->Open(FileHandle::OpenExisting, kLocked);
   // Close isn't called here. Dropping the only reference must let the lock go, or the next Open
   // would fail as the second handle did above.
   holder.Reset();
   HandleOf(path)->Open(FileHandle::OpenExisting, kLocked);
}

}
}
