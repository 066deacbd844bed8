#pragma once

#include <tavrik/lib/dictionary.h>

// The defaults that all programs of the host share, one dictionary file.
extern "C" {

TAVRIK_API Bool HostDef_GetBool(Bool defaultValue, char const* name);
// A new text, or null.
TAVRIK_API char* HostDef_GetString(char const* defaultValue, char const* name);
TAVRIK_API Bool HostDef_SetBool(char const* name, Bool value);
TAVRIK_API Bool HostDef_SetString(char const* name, char const* value);
// False when a save was needed and failed.
TAVRIK_API Bool HostDef_FreeDictionary(Dictionary* dict, Bool save);
}
