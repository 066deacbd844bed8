#pragma once

#include <fcntl.h>

#include <optional>
#include <string>

#include "posix/descriptor.h"

namespace Tavrik::Lib {

// What a small file of the kernel holds, cut at `maxLength`. None, with errno set, when it can't be
// opened.
inline std::optional<std::string> ReadProcFile(char const* path, size_t maxLength) {
   System::Descriptor const file(open(path, O_RDONLY | O_CLOEXEC));
   if (!file.IsOpen()) return std::nullopt;
   std::string text(maxLength, '\0');
   ssize_t const length = TEMP_FAILURE_RETRY(read(file.Get(), text.data(), maxLength));
   text.resize(length > 0 ? length : 0);
   return text;
}

}
