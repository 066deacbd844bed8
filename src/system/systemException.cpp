/*
 * Turns a system error number into UTF-8 text. An ASCII description goes out unchanged; another is
 * converted from the current code set, and "Unknown error" with the number takes its place when
 * that fails or yields more than 2047 bytes.
 */
#include <tavrik/system/systemException.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include <tavrik/lib/codeSet.h>
#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"

namespace Tavrik::System {

std::string GetErrorMessage(int error) {
   constexpr size_t kMaxLength = 2047;
   char buffer[kMaxLength + 1];
   // The text may lie outside the buffer, so only the returned pointer counts.
   std::string_view const description = strerror_r(error, buffer, sizeof buffer);

   // Most descriptions are the same in every code set, and a converter is costly to open.
   auto isAscii = [](char c) { return static_cast<signed char>(c) >= 0; };
   if (std::all_of(description.begin(), description.end(), isAscii))
      return std::string(description);

   char* converted = nullptr;
   size_t length = 0;
   bool const complete =
      CodeSet_CurrentToUtf8(description.data(), description.size(), &converted, &length);
   Lib::HeapText const text(converted);
   if (complete && length <= kMaxLength) return std::string(converted, length);
   Str_Snprintf(buffer, sizeof buffer, "Unknown error %d (0x%x)\n", error, error);
   return buffer;
}

void ThrowSystemMemoryException() { throw SystemException(ENOMEM); }

}
