#include "app/service/appImpl.h"

#include <tavrik/exception.h>
#include <tavrik/impersonate/impersonateManager.h>
#include <tavrik/system/clock.h>

#include "main/logger/unhandledException.h"

namespace Tavrik::Service {

using System::Guard;

void AppImpl::RegisterObject(std::string const& name, Object* object) {
   Guard guard(*this);
   if (!_objects.try_emplace(name, object).second) throw AlreadyExistsException();
}

bool AppImpl::UnregisterObject(std::string const& name) {
   RefMap<std::string, Object>::node_type removed;
   Guard guard(*this);
   removed = _objects.extract(name);
   return !removed.empty();
}

bool AppImpl::LookupObject(std::string const& name, Ref<Object>& object) {
   Ref<Object> previous;
   previous.Swap(object);
   Guard guard(*this);
   auto const found = _objects.find(name);
   if (found == _objects.end()) return false;
   object = found->second;
   return true;
}

void AppImpl::CreateChannelReader(std::string const& name,
                                  Functor<void, ChannelReader*, Object*> const& callback, bool tree,
                                  Ref<ChannelReader>& reader) {
   _channelManager->CreateChannelReader(name, callback, tree, reader);
}

void AppImpl::CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer) {
   _channelManager->CreateChannelWriter(name, writer);
}

std::string AppImpl::ToString() {
   return ObjectImpl::ToString() + "\nChannel Manager:\n" +
          (_channelManager ? _channelManager->ToString() : std::string());
}

void AppImpl::Run() {
   while (_threadPool && _threadPool->ThreadRun()) {
   }
}

void AppImpl::SetThreadPool(Ref<System::ThreadPool> pool) {
   Guard guard(*this);
   _threadPool.Swap(pool);
}

void AppImpl::Stop() {
   Ref<System::ThreadPool> pool;
   {
      Guard guard(*this);
      pool = _threadPool;
   }
   if (pool) pool->RequestShutdown();
}

void AppImpl::Exit() {
   if (!_threadPool) return;
   int const seconds = GetShutdownWaitSeconds();
   AwaitPlugins();
   if (_threadPool->WaitShutdown(int64_t{1'000'000} * seconds)) return ReleaseParts();
   // The work uses the application's parts without a lock.
   TAVRIK_LOG(_appLogger, warning,
              "Work is still running after %1 seconds; it keeps the application", seconds);
}

int AppImpl::GetShutdownWaitSeconds() {
   int seconds = 15;
   try {
      _mainView->Get("app/shutdownWaitTimeInSecs", &seconds);
   } catch (Exception const& error) {
      TAVRIK_LOG(_appLogger, warning, "app/shutdownWaitTimeInSecs: %1", error.what());
   }
   return seconds;
}

void AppImpl::AwaitPlugins() {
   PluginMap plugins;
   GetPlugins(&plugins);
   for (auto const& [name, loaded] : plugins) {
      try {
         AwaitPlugin(name, *loaded.first);
      } catch (...) {  // the others still have to finish
         LogUnhandledException(_appLogger, "Waiting for plug-in " + name);
      }
   }
}

void AppImpl::AwaitPlugin(std::string const& name, Plugin& plugin) {
   constexpr int64_t kSecond = 1'000'000;
   int64_t nextReport = System::GetMonotonicTime() + 15 * kSecond;
   while (!plugin.WaitShutdown(kSecond)) {
      if (System::GetMonotonicTime() < nextReport) continue;
      TAVRIK_LOG(_appLogger, warning, "Still waiting for plug-in %1 to finish", name);
      nextReport += 15 * kSecond;
   }
}

// The destructors of plug-ins, messages and the like may still ask for the thread pool.
void AppImpl::ReleaseParts() {
   PluginMap plugins;
   {
      Guard guard(*this);
      plugins.swap(_plugins);
   }
   plugins.clear();
   _channelManager.Reset();
   _config.Reset();
   _appLogger.Reset();
   if (_logManager) _logManager->ClearRegistry();
   _threadPool->DelistThisThread();
   SetThreadPool(nullptr);
   if (std::exchange(_impersonationStarted, false)) Impersonate::Shutdown();
}

}
