#pragma once

#include <tavrik/lib/dictionary.h>

// The defaults that all programs of the host share: the dictionary file /etc/zarvel/config, which
// each call reads anew. A reader always sees a whole file, but there is no lock: of two programs
// that set values at the same moment, one may lose its change. Drops the thread's pending messages
// when the file can't be loaded.
extern "C" {

// The default when the name or the file is missing, or the file can't be loaded.
TAVRIK_API Bool HostDef_GetBool(Bool defaultValue, char const* name);
// A new text, or null.
TAVRIK_API char* HostDef_GetString(char const* defaultValue, char const* name);
// Creates a missing file, and leaves one alone that can't be loaded.
TAVRIK_API Bool HostDef_SetBool(char const* name, Bool value);
TAVRIK_API Bool HostDef_SetString(char const* name, char const* value);
// With `save`, a changed dictionary first becomes the host's defaults; false when that failed.
TAVRIK_API Bool HostDef_FreeDictionary(Dictionary* dict, Bool save);
}
