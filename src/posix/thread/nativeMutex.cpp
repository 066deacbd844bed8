/*
 * Ends the process through the C library's `__assert_fail`, which glibc declares only without
 * NDEBUG.
 */
#undef NDEBUG
#include <tavrik/system/nativeMutex.h>

#include <cassert>

namespace Tavrik::System {

void PlatformAssertFailed(char const* expression, char const* file, int line) noexcept {
   __assert_fail(expression, file, line, "Tavrik");
}

}
