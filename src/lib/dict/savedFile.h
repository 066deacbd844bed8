#pragma once

#include <optional>
#include <string_view>

namespace Tavrik::Lib {

enum class SaveStep { Open, Write, Close };

struct SaveFailure {
   SaveStep step;
   int error;
};

// Gives a file a new content. Whatever interrupts this, the file then has either its old content or
// the new one, except where it can't be replaced by a file of the same owner and mode (a device, a
// mount point, a folder of somebody else's): such a file is overwritten. Links are followed.
std::optional<SaveFailure> SaveFile(char const* path, std::string_view content);

}
