#include <tavrik/lib/logLevel.h>

namespace {

char logLevelState[264];

}

char* logLevelPtr = logLevelState + 4;

int LogLevel_LookUpOffset(char const* module, char const* name) {
   return 0;
}

char* LogLevel_LookUpVar(char const* module, char const* name) {
   int offset = LogLevel_LookUpOffset(module, name);
   return offset < 0 ? nullptr : logLevelPtr + offset;
}

int LogLevel_Set(char const* module, char const* name, int value) {
   return -1;
}

int LogLevel_ExtensionCreate() {
   return 0;
}

void LogLevel_ExtensionDestroy() {}

void LogLevel_UserExtensionCreate() {}

void LogLevel_UserExtensionDestroy() {}
