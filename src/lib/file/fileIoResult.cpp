#include <cstring>
#include <iterator>

#include <tavrik/lib/fileIo.h>

#include "lib/misc/fatal.h"

char const* FileIO_MsgError(FileIOResult result) {
   static constexpr char const* kTexts[] = {
      "@&!*@*@(msg.fileio.success)Success.",
      "@&!*@*@(msg.fileio.cancel)The operation was cancelled by the user.",
      "@&!*@*@(msg.fileio.generic)Generic error.",
      "@&!*@*@(msg.fileio.exists)The file already exists.",
      "@&!*@*@(msg.fileio.lock)Failed to lock the file.",
      "@&!*@*@(msg.fileio.eof)Tried to read beyond the end of the file.",
      "@&!*@*@(msg.fileio.notfound)Could not find the file.",
      "@&!*@*@(msg.fileio.noPerm)Insufficient permissions to access the file.",
      "@&!*@*@(msg.fileio.fBig)The file is too large.",
      "@&!*@*@(msg.fileio.noSpc)There is no space left on the device.",
      "@&!*@*@(msg.fileio.dQuot)There is no space left on the device.",
   };
   static_assert(std::size(kTexts) == FileIOResultCount);
   if (result == FileIOResultCount) Tavrik::Lib::NotImplemented();
   auto const index = static_cast<unsigned>(result);
   if (index < std::size(kTexts)) return kTexts[index];
   return "@&!*@*@(msg.fileio.unknown)XXX Error message not implemented.";
}

char const* FileIO_ErrorEnglish(FileIOResult result) {
   return std::strchr(FileIO_MsgError(result), ')') + 1;
}
