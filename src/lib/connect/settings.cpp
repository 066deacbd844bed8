#include "lib/connect/settings.h"

#include <unistd.h>

#include <climits>

#include <tavrik/lib/config.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "lib/connect/records.h"
#include "lib/misc/heapText.h"

using Tavrik::System::Guard;

namespace Tavrik::Connect {

namespace {

struct ProcessSettings {
   System::NativeMutex lock;
   OptionalText daemonLocation;
   Lib::Secret mungingKey;
   std::string runDirectory = "/var/run/zarvel";
};

ProcessSettings& TheSettings() {
   static auto& settings = *new ProcessSettings;
   return settings;
}

template <class T>
T Read(T ProcessSettings::*setting) {
   Guard guard(TheSettings().lock);
   return TheSettings().*setting;
}

std::string FindDaemon() {
   OptionalText path = Read(&ProcessSettings::daemonLocation);
   if (!path) path = CopyOf(Lib::HeapText(Preference_GetPathName(nullptr, "authd.fullpath")).get());
   if (path && path->size() < PATH_MAX && access(path->c_str(), X_OK) == 0) return *path;
   return "/usr/sbin/zarvel-authd";
}

}

std::string const& GetDaemonPath() {
   static auto const& path = *new std::string(FindDaemon());
   return path;
}

Lib::Secret GetMungingKey() {
   return Read(&ProcessSettings::mungingKey);
}

std::string GetRunDirectory() {
   return Read(&ProcessSettings::runDirectory);
}

}

using namespace Tavrik::Connect;

char const* Cnx_SetAuthdLocation(char const* path) {
   Guard guard(TheSettings().lock);
   OptionalText const& location = TheSettings().daemonLocation = CopyOf(path);
   return location ? location->c_str() : nullptr;
}

void Cnx_SetMungingKey(char const* key) {
   Guard guard(TheSettings().lock);
   TheSettings().mungingKey = Tavrik::Lib::Secret(key ? key : "");
}

void Cnx_SetRunDirectory(char const* path) {
   Guard guard(TheSettings().lock);
   TheSettings().runDirectory = path;
}
