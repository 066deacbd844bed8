#include "posix/file/fileError.h"

#include <cerrno>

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

}
