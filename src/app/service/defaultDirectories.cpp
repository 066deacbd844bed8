/*
 * Joins a default directory and a file name. The directory comes from the settings, read anew at
 * each call, or is the built-in one when there are no settings or no such key.
 */
#include <tavrik/service/defaultDirectories.h>

#include <tavrik/exception.h>
#include <tavrik/service/app.h>

namespace Tavrik::Service {

namespace {

// Null while there are no settings yet.
Ref<Config::View> Settings() {
   Ref<Config::View> view;
   try {
      // An application can be there before its settings are, so both a null here and the exception
      // lead to a null view.
      if (Config* config = GetApp()->GetConfig()) config->GetMainView(view);
   } catch (NotInitializedException const&) {
   }
   return view;
}

std::string ReadDefaultDirectory(char const* key, std::string directory) {
   Ref<Config::View> const settings = Settings();
   if (settings) settings->Get(key, &directory);
   // A setting of "/srv/data" gives "/srv/data/x" for "x", as "/srv/data/" does.
   if (!directory.ends_with('/')) directory += '/';
   return directory;
}

}

std::string GetDefaultDataPath(std::string const& name) {
   return ReadDefaultDirectory("defaultDataPath", "/var/lib/zarvel/") + name;
}

std::string GetDefaultLogPath(std::string const& name) {
   return ReadDefaultDirectory("defaultLogPath", "/var/log/zarvel/") + name;
}

std::string GetDefaultInstallPath(std::string const& name) {
   return ReadDefaultDirectory("defaultInstallPath", "/usr/lib/zarvel/") + name;
}

std::string GetDefaultConfigPath(std::string const& name) {
   return ReadDefaultDirectory("defaultConfigPath", "/etc/zarvel/") + name;
}

}
