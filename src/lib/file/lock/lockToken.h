#pragma once

#include <cstdint>

namespace Tavrik::Lib {

// Locks of open files. The token stands for the lock file itself: when it is released, the path may
// lead elsewhere.

// 0 when the file could not be locked.
uint32_t TakeLock(char const* path, bool readOnly);
// Keeps errno. A token of 0 stands for nothing. False when others still see the lock. For a
// reader's the next lock, of any file, tries again.
bool ReleaseLock(uint32_t token);

}
