// The procedural layer asks for its settings and for a few services of its host. Here every setting
// has its default, and the services have nothing to do.

#include <tavrik/lib/config.h>
#include <tavrik/lib/hostType.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"

namespace {

// Gives the caller a text of its own in place of the default it passed in. A null default stays
// null, so no setting can still be told from an empty one.
char* CopyOf(char const* text) {
   return text ? Tavrik::Lib::NewText(text) : nullptr;
}

}

Bool Config_GetBool(Bool defaultValue, char const* name) {
   return defaultValue;
}

Bool LocalConfig_GetBool(Bool defaultValue, char const* name) {
   return defaultValue;
}

int32_t Config_GetLong(int32_t defaultValue, char const* name) {
   return defaultValue;
}

// The name is not even formatted, so the further arguments go unread.
char* Config_GetString(char const* defaultValue, char const* nameFormat, ...) {
   return CopyOf(defaultValue);
}

void Preference_Init() {}

void Preference_Exit() {}

void Preference_IDontWantPoll() {}

Bool Preference_GetBool(Bool defaultValue, char const* name) {
   return defaultValue;
}

int32_t Preference_GetLong(int32_t defaultValue, char const* name) {
   return defaultValue;
}

char* Preference_GetString(char const* defaultValue, char const* name) {
   return CopyOf(defaultValue);
}

char* Preference_GetPathName(char const* defaultValue, char const* name) {
   return CopyOf(defaultValue);
}

// The value is dropped: a later Preference_GetBool still answers with the default its caller
// gives.
void Preference_SetBool(Bool value, char const* name) {}

// Null stands for no log file, so callers must check before using the name.
char const* Log_GetFileName() {
   return nullptr;
}

void Log_SetAlwaysKeep(Bool keep) {}

void Log_DisableThrottling() {}

Bool HostType_OSIsQUK() {
   return false;
}

Bool HostType_OSIsPureQUK() {
   return false;
}

Bool HostType_OSIsQUK64() {
   return false;
}

Bool IsWin95() {
   return false;
}
