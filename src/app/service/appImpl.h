#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include <tavrik/service/app.h>
#include <tavrik/session.h>
#include <tavrik/system/file.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

#include "app/channel/channelManager.h"

namespace Tavrik::Service {

// Start-up fills the references and Exit empties them, both on the main thread. The object's own
// lock guards the plug-ins and the registered objects, and what other threads may ask for while
// Exit lets it go: the thread pool in Stop, and the channels.
class AppImpl : public System::LockableObjectImpl, public virtual App {
public:
   // Starts everything but the plug-ins.
   void Init(int argc, char** argv, AppInfo* info);
   // The file can be malformed: then everything starts all the same before the exception.
   void Init(std::string const& configFile, std::string const& logDir, std::string const& logName,
             Logger* logger, AppInfo* info);
   void Init(Ref<Config> const& config, Logger* logger, AppInfo* info);

   // Loads the plug-ins that the settings list, and starts them. No list at all is an error when it
   // is `required`.
   void LoadPlugins(bool required);

   // Empties the registry of objects.
   void ReleaseObjects();

   // The setting, or `value` when there is none.
   template <class T>
   T Read(std::string const& path, T value) {
      _mainView->Get(path, &value);
      return value;
   }

   Logger* GetAppLogger() override { return _appLogger.Get(); }
   LogManager* GetAppLogManager() override { return _logManager.Get(); }
   System::ThreadPool* GetThreadPool() override { return _threadPool.Get(); }
   Config* GetConfig() override { return _config.Get(); }
   SessionPool* GetSessionPool() override { return _sessionPool.Get(); }
   void LoadPlugin(std::string const& path, std::string const& entry, Ref<Plugin>& plugin) override;
   void GetPlugins(PluginMap* plugins) override { Copy(_plugins, plugins); }
   void RegisterObject(std::string const& name, Object* object) override;
   bool UnregisterObject(std::string const& name) override;
   bool LookupObject(std::string const& name, Ref<Object>& object) override;
   void GetObjects(RefMap<std::string, Object>* objects) override { Copy(_objects, objects); }
   void CreateChannelReader(std::string const& name,
                            Functor<void, ChannelReader*, Object*> const& callback, bool tree,
                            Ref<ChannelReader>& reader) override;
   void CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer) override;
   void Run() override;
   void SetExitStatus(int status) override { _exitStatus = status; }
   int GetExitStatus() override { return _exitStatus; }
   void Stop() override;
   void Exit() override;
   std::string ToString() override;

private:
   void CommonInit(std::string const& logDir, std::string const& logName, Logger* logger,
                   AppInfo* info);
   Ref<ChannelManager> GetChannels();
   void TrackReferences();
   void EnterWorkingDirectory();

   Ref<System::File> GetPluginBaseDir();
   std::string GetPluginPath(std::string const& name, unsigned position, System::File* baseDir);
   Ref<Plugin> LoadListedPlugin(std::string const& name, std::string const& path);

   int GetShutdownWaitSeconds();
   void ShutDownAfterOutstandingWork(System::ThreadPool& pool, int seconds);
   bool AwaitPool(int64_t microseconds);
   void AwaitPlugins();
   void AwaitPlugin(std::string const& name, Plugin& plugin);
   void ReleaseParts();

   template <class T>
   Ref<T> Hold(Ref<T> const& part) {
      System::Guard guard(*this);
      return part;
   }

   // What `part` held goes without the lock.
   template <class T>
   void Replace(Ref<T>& part, Ref<T> with) {
      System::Guard guard(*this);
      part.Swap(with);
   }

   // What `to` held goes without the lock.
   template <class Map>
   void Copy(Map const& from, Map* to) {
      Map copy;
      {
         System::Guard guard(*this);
         copy = from;
      }
      to->swap(copy);
   }

   Ref<System::ThreadPool> _threadPool;
   Ref<Logger> _appLogger;
   Ref<LogManager> _logManager;  // null when the host program brought its logger
   Ref<Config> _config;
   Ref<Config::View> _mainView;
   Ref<SessionPool> _sessionPool;
   PluginMap _plugins;
   RefMap<std::string, Object> _objects;
   Ref<ChannelManager> _channelManager;
   Ref<System::File> _exeFile;  // null unless the application was started with argv
   std::atomic<int> _exitStatus = 0;
   std::atomic<bool> _isStopping = false;
   bool _impersonationStarted = false;
};

}
