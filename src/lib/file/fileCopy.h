#pragma once

#include <tavrik/lib/fileIo.h>

namespace Tavrik::Lib {

// Opens a file to copy it. A failure appends a message.
bool OpenToCopy(FileIODescriptor* file, char const* path);

}
