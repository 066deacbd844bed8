#pragma once

#include <string>

#include <tavrik/api.h>

// A broken invariant ends the process: the failed check is logged with a back trace, a core image
// is written and the process aborts. None of these functions returns or throws.

namespace Tavrik {

class Throwable;

extern TAVRIK_API char const assertPrefix[];          // "Assert Failed:"
extern TAVRIK_API char const notReachedPrefix[];      // "Not Reached:"
extern TAVRIK_API char const notImplementedPrefix[];  // "Not Implemented:"

// `expression` may be null; a `bug` number other than 0 is put in front of the text.
[[noreturn]] TAVRIK_API void RunTimeFailure(char const* prefix, char const* expression,
                                            char const* file, int line, int bug) noexcept;

[[noreturn]] TAVRIK_API void PanicExit(std::string const& message) noexcept;
[[noreturn]] TAVRIK_API void PanicExit(Throwable& error) noexcept;

}

// The text is what the log shows; it stays the same when the expression is written differently.
#define TAVRIK_ASSERT_TEXT(condition, text) \
   (__builtin_expect(!!(condition), 1)      \
       ? void()                             \
       : ::Tavrik::RunTimeFailure(::Tavrik::assertPrefix, text, __FILE__, __LINE__, 0))
#define TAVRIK_ASSERT(condition) TAVRIK_ASSERT_TEXT(condition, #condition)
#define TAVRIK_NOT_REACHED() \
   ::Tavrik::RunTimeFailure(::Tavrik::notReachedPrefix, nullptr, __FILE__, __LINE__, 0)
#define TAVRIK_NOT_IMPLEMENTED() \
   ::Tavrik::RunTimeFailure(::Tavrik::notImplementedPrefix, nullptr, __FILE__, __LINE__, 0)
