#pragma once

#include <tavrik/lib/basicTypes.h>

extern "C" {

// The system's text for an error number, or for errno.
TAVRIK_API char const* Err_Errno2String(int errorNumber);
TAVRIK_API char const* Err_ErrString();
}
