#include "lib/file/fileCopy.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/msg.h>

namespace {

char const kEndOfMessage[] = "@&!*@*@(msg.File.doubleEnter).\n\n";

void AppendReason(FileIOResult result) {
   Msg_Append(FileIO_MsgError(result));
   Msg_Append(kEndOfMessage);
}

bool Close(FileIODescriptor* file, char const* path, char const* failure) {
   if (FileIO_Close(file) == 0) return true;
   Msg_Append(failure, path, Err_ErrString());
   return false;
}

bool IsSame(FileIODescriptor const* file, char const* path) {
   struct stat open, named;
   return fstat(file->posix, &open) == 0 && stat(path, &named) == 0 &&
          open.st_dev == named.st_dev && open.st_ino == named.st_ino;
}

int AskWhetherToOverwrite(char const* path) {
   static constexpr char const* kButtons[] = {
      "@&!*@*@(button.file.create.retry)Retry",
      "@&!*@*@(button.file.create.overwrite)Overwrite",
      "@&!*@*@(button.cancel)Cancel",
      nullptr,
   };
   return Msg_Question(
      kButtons, FileCancel,
      "@&!*@*@(msg.File.CreatePrompt.question)The file '%s' already exists.\n"
      "To overwrite the content of the file, select Overwrite.\n"
      "To retry the operation after you have moved the file to another location, select Retry.\n"
      "To cancel the operation, select Cancel.\n",
      path);
}

}

bool Tavrik::Lib::OpenToCopy(FileIODescriptor* file, char const* path) {
   FileIOResult const result = FileIO_Open(file, path, FileIORead, FileIOOpenExisting);
   if (result == FileIOSuccess) return true;
   Msg_Append(
      "@&!*@*@(msg.File.CopyFromNameToName.open.failure)Unable to open the '%s' file for read "
      "access: ",
      path);
   AppendReason(result);
   return false;
}

FileIOResult File_CreatePrompt(FileIODescriptor* file, char const* path, int flags, int answer) {
   flags |= FileIOWrite;
   // A caller that always says "retry" waits this long for the file to go away.
   int constexpr kMaxTries = 100;
   useconds_t constexpr kPause = 100'000;
   for (int tries = 1;; ++tries) {
      FileIOResult const result = FileIO_Open(file, path, flags, FileIOCreateNew);
      if (result != FileIOExists) return result;
      switch (answer == FileAsk ? AskWhetherToOverwrite(path) : answer) {
         case FileRetry:
            if (answer == FileAsk) break;
            if (tries == kMaxTries) return FileIOExists;
            usleep(kPause);
            break;
         case FileOverwrite:
            return FileIO_Open(file, path, flags, FileIOCreateEmpty);
         default:
            return FileIOCancelled;
      }
   }
}

Bool File_CopyFromFdToFd(FileIODescriptor* source, FileIODescriptor* destination) {
   size_t constexpr kChunk = 64 * 1024;
   auto const buffer = std::make_unique<char[]>(kChunk);
   while (true) {
      size_t length;
      FileIOResult const read = FileIO_Read(source, buffer.get(), kChunk, &length);
      if (read != FileIOSuccess && read != FileIOEndOfFile) {
         Msg_Append("@&!*@*@(msg.File.CopyFromFdToFd.read.failure)Read error: ");
         AppendReason(read);
         return false;
      }
      FileIOResult const written = FileIO_Write(destination, buffer.get(), length, nullptr);
      if (written != FileIOSuccess) {
         Msg_Append("@&!*@*@(msg.File.CopyFromFdToFd.write.failure)Write error: ");
         AppendReason(written);
         return false;
      }
      if (read == FileIOEndOfFile) return true;
   }
}

Bool File_CopyFromFdToName(FileIODescriptor* source, char const* destination, int answer) {
   FileIODescriptor target;
   // Emptying the source before it is read would lose it.
   FileIOResult const result = IsSame(source, destination)
                                  ? FileIOExists
                                  : File_CreatePrompt(&target, destination, 0, answer);
   if (result == FileIOCancelled) return false;
   if (result != FileIOSuccess) {
      Msg_Append(
         "@&!*@*@(msg.File.CopyFromFdToName.create.failure)Unable to create a new '%s' file: ",
         destination);
      AppendReason(result);
      return false;
   }
   bool const copied = File_CopyFromFdToFd(source, &target);
   return Close(&target, destination,
                "@&!*@*@(msg.File.CopyFromFdToName.close.failure)Unable to close the '%s' file: "
                "%s.\n\n") &&
          copied;
}

Bool File_CopyFromNameToName(char const* source, char const* destination, int answer) {
   FileIODescriptor file;
   if (!Tavrik::Lib::OpenToCopy(&file, source)) return false;
   bool const copied = File_CopyFromFdToName(&file, destination, answer);
   return Close(&file, source,
                "@&!*@*@(msg.File.CopyFromNameToName.close.failure)Unable to close the '%s' file: "
                "%s.\n\n") &&
          copied;
}
