#pragma once

#include <cstdint>

namespace Tavrik::Lib {

// Locks of open files. The token stands for the lock file itself: when it is released, the path may
// lead elsewhere.

// 0 when the file could not be locked.
uint32_t LockFile(char const* path, bool readOnly);
// Keeps errno. A token of 0 stands for nothing.
void UnlockFile(uint32_t token);

}
