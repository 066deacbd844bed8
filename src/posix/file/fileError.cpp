/*
 * Turns error numbers into the file layer's exceptions and rejects paths whose target a new file
 * must not replace.
 */
#include "posix/file/fileError.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

void ThrowFileErrnoException(std::string const& path, int error) {
   switch (error) {
      case EPERM:
      case EACCES:
         throw FileIOPermissionDeniedException(path);
      case ENOENT:
         throw FileIONotFoundException(path);
      case EEXIST:
         throw FileIOAlreadyExistsException(path);
      case ENOSPC:
         throw FileIONoSpaceException(path);
      case ENOLCK:
         throw FileIOLockFailedException(path);
      default:
         throw SystemException(error);
   }
}

void CheckReplaceable(std::string const& path) {
   struct stat status;
   // Any failure of lstat() passes, not just a missing name.
   if (lstat(path.c_str(), &status) != 0 || S_ISREG(status.st_mode)) return;
   // The links in /dev, such as /dev/stdout, are the whole host's too.
   bool const isOwnLink =
      S_ISLNK(status.st_mode) && std::filesystem::path(path).parent_path() != "/dev";
   // So a link in /tmp passes, while /dev/null, a directory and the link /dev/stdout throw.
   if (!isOwnLink) throw FileIOException("Not a file", path);
}

}
