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
// the new one, except where it can't be replaced (a device, a mount point, a folder of somebody
// else's): such a file is overwritten. Links are followed. The permissions stay, and so do owner
// and group as far as the caller may give a file to them.
std::optional<SaveFailure> SaveFile(char const* path, std::string_view content);

}
