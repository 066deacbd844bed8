#pragma once

#include <unistd.h>

#include "posix/descriptor.h"

namespace Tavrik::Lib {

// Before a write. A program that writes only to files, which have a position, keeps its SIGPIPE.
inline void SurviveBrokenPipe(int descriptor) {
   if (lseek(descriptor, 0, SEEK_CUR) == -1) System::IgnoreBrokenPipes();
}

}
