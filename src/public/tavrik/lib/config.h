#pragma once

#include <tavrik/lib/basicTypes.h>

// The settings of the procedural layer: every one has the default that its reader names. Texts are
// new, or null.
extern "C" {

TAVRIK_API Bool Config_GetBool(Bool defaultValue, char const* name);
TAVRIK_API Bool LocalConfig_GetBool(Bool defaultValue, char const* name);
TAVRIK_API int32_t Config_GetLong(int32_t defaultValue, char const* name);
TAVRIK_API char* Config_GetString(char const* defaultValue, char const* nameFormat, ...)
   TAVRIK_PRINTF(2, 3);

TAVRIK_API void Preference_Init();
TAVRIK_API void Preference_Exit();
TAVRIK_API void Preference_IDontWantPoll();
TAVRIK_API Bool Preference_GetBool(Bool defaultValue, char const* name);
TAVRIK_API int32_t Preference_GetLong(int32_t defaultValue, char const* name);
TAVRIK_API char* Preference_GetString(char const* defaultValue, char const* name);
TAVRIK_API char* Preference_GetPathName(char const* defaultValue, char const* name);
TAVRIK_API void Preference_SetBool(Bool value, char const* name);
}
