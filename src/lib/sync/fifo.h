#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "posix/descriptor.h"

namespace Tavrik::Lib {

// Never blocks. Anybody may have put something else in the FIFO's place: that gives EEXIST.
inline System::Descriptor OpenFifo(std::string const& name, int flags) {
   System::Descriptor fifo(open(name.c_str(), flags | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
   struct stat status;
   if (fifo.IsOpen() && (fstat(fifo.Get(), &status) != 0 || !S_ISFIFO(status.st_mode))) {
      fifo.Reset();
      errno = EEXIST;
   }
   return fifo;
}

}
