#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/system/systemFactory.h>

#include "app/service/appImpl.h"

namespace Tavrik::Service {

// The library's code runs without the lock. The library stays loaded even when its plug-in is
// refused: there may be timers and references that lead into it.
void AppImpl::LoadPlugin(std::string const& path, std::string const& entry, Ref<Plugin>& plugin) {
   Ref<System::SharedLibrary> library;
   System::GetSystemFactory()->GetSharedLibrary(path, library);
   library->Load();
   auto const createPlugin = reinterpret_cast<PluginEntry*>(library->GetEntryPoint(entry));
   Plugin* created = nullptr;
   createPlugin(nullptr, nullptr, &created);
   if (!created) {
      throw Exception(
         MessageFormatter::ASPrint("%1 in %2 gives no plug-in", entry, library->GetBinaryPath()));
   }
   Ref<Plugin> const loaded(created);
   created->DecRef();

   std::string const name = loaded->GetName();
   {
      System::Guard guard(*this);
      if (!_plugins.try_emplace(name, loaded, library).second) throw AlreadyExistsException();
   }
   plugin = loaded;
}

void AppImpl::LoadPlugins(bool required) {
   if (!Read("tavrik/loadPlugins", true)) return;
   bool const isDynamic = Read("tavrik/loadDynamicPlugins", true);
   std::vector<std::string> names;
   if (!_mainView->GetChildren("plugins", &names)) {
      if (required) throw Exception("Could not find any plugins in config file");
      return;
   }

   Ref<System::File> const baseDir = GetPluginBaseDir();
   RefVector<Plugin> plugins;
   for (unsigned position = 0; position < names.size(); ++position) {
      std::string const& name = names[position];
      TAVRIK_LOG(_appLogger, info, "Trying %1", name);
      if (!Read("plugins/" + name + "/enabled", true)) continue;
      std::string path;
      if (isDynamic) path = GetPluginPath(name, position, baseDir.Get());
      if (path.empty()) TAVRIK_LOG(_appLogger, verbose, "Plugin %1 statically linked", position);
      plugins.push_back(LoadListedPlugin(name, path));
      plugins.back()->Init();
   }
   for (auto const& plugin : plugins) plugin->Start();
}

// Where relative paths begin; null means the working directory.
Ref<System::File> AppImpl::GetPluginBaseDir() {
   std::string directory;
   if (_exeFile) {
      directory = _exeFile->GetParentDirectory();
      TAVRIK_LOG(_appLogger, verbose, "Executable directory: %1", directory);
   }
   _mainView->Get("tavrik/pluginBaseDir", &directory);
   Ref<System::File> baseDir;
   if (!directory.empty()) {
      System::GetSystemFactory()->GetFile(directory, baseDir);
      TAVRIK_LOG(_appLogger, verbose, "Plugin base directory: %1", directory);
   }
   return baseDir;
}

// Empty for a plug-in that is part of the program.
std::string AppImpl::GetPluginPath(std::string const& name, unsigned position,
                                   System::File* baseDir) {
   std::string path = Read("plugins/" + name + "/path", std::string());
   if (path.empty()) return path;
   TAVRIK_LOG(_appLogger, verbose, "Plugin %1 path: %2", position, path);
   Ref<System::File> file;
   if (baseDir && !path.starts_with('/'))
      baseDir->GetChild(path, file);
   else
      System::GetSystemFactory()->GetFile(path, file);
   path = file->GetAbsolutePath();
   TAVRIK_LOG(_appLogger, verbose, "Plugin %1 absolute path: %2", position, path);
   return path;
}

Ref<Plugin> AppImpl::LoadListedPlugin(std::string const& name, std::string const& path) {
   static constexpr char kCommonEntry[] = "TavrikPluginEntry";
   std::string entry = name + "PluginEntry";
   if (entry[0] >= 'a' && entry[0] <= 'z') entry[0] -= 'a' - 'A';
   entry = Read("plugins/" + name + "/entry", entry);

   Ref<Plugin> plugin;
   try {
      LoadPlugin(path, entry, plugin);
   } catch (NotFoundException const&) {
      if (path.empty()) {
         TAVRIK_LOG(_appLogger, error, "Plugin %1 has no path, and the program exports no %2", name,
                    entry);
         throw;
      }
      TAVRIK_LOG(_appLogger, verbose, "NotFound, reload: Plugin %1 absolute path: %2", kCommonEntry,
                 path);
      try {
         LoadPlugin(path, kCommonEntry, plugin);
      } catch (NotFoundException const&) {
         TAVRIK_LOG(_appLogger, error, "%1 exports neither %2 nor %3", path, entry, kCommonEntry);
         throw;
      }
   }
   return plugin;
}

}
