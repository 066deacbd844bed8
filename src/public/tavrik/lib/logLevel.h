/*
 * Offers, with C linkage, lookups and a setter that name a log level by module and name, beside
 * paired calls for extensions.
 */
#pragma once

#include <tavrik/lib/basicTypes.h>

// Log levels by module: accepted, never in effect.
extern "C" {

extern TAVRIK_API char* logLevelPtr;

TAVRIK_API int LogLevel_LookUpOffset(char const* module, char const* name);
TAVRIK_API char* LogLevel_LookUpVar(char const* module, char const* name);
TAVRIK_API int LogLevel_Set(char const* module, char const* name, int value);
TAVRIK_API int LogLevel_ExtensionCreate();
TAVRIK_API void LogLevel_ExtensionDestroy();
// Reports no result, unlike LogLevel_ExtensionCreate.
TAVRIK_API void LogLevel_UserExtensionCreate();
TAVRIK_API void LogLevel_UserExtensionDestroy();
}
