#pragma once

#include <tavrik/lib/basicTypes.h>

extern "C" {

// Writes all but ASCII letters and digits as "%" and two hexadecimal digits. A text that does not
// fit is cut.
TAVRIK_API void URL_EncodeURL(char const* text, char* target, size_t targetSize);

// Links to further information about a message. The parameters (0 "sn", 1 "logFile",
// 2 "coreLocation") belong to the process and have no lock.
TAVRIK_API char const* URL_SetAppend(unsigned index, char const* value);
TAVRIK_API void URL_Destroy();
// A new text, or null for an unknown id.
TAVRIK_API char* URL_Get(unsigned id, Bool appendParameters);
}
