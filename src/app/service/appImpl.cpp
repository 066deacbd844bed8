/*
 * Keeps the application's named objects and takes the application through its end. Stop refuses
 * further outstanding work and has the thread pool shut down, at once when nothing is under way,
 * else from a dedicated thread that waits for that work. Run returns when ThreadRun gives false,
 * and Exit waits for the plug-ins and the pool before it lets the parts go. Registered objects
 * outlive Exit and go in the clean-up at the end of the process. The lock covers just the maps and
 * references, so that waits and calls into the parts run without it.
 */
#include "app/service/appImpl.h"

#include <algorithm>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/impersonate/impersonateManager.h>
#include <tavrik/system/clock.h>

#include "main/logger/unhandledException.h"
#include "posix/pool/clientWait.h"
#include "posix/pool/threadPool.h"
#include "system/outstandingWork.h"
#include "system/time/deadline.h"

namespace Tavrik::Service {

using System::Guard;
using System::OutstandingWork;

// In microseconds, so kLookAgain is 1'000'000 / 100 = 10'000, a hundredth of a second.
static constexpr int64_t kSecond = 1'000'000;
static constexpr int64_t kLookAgain = kSecond / 100;

// The application whose Exit has left no work behind; it is cleaned up when the process ends.
static AppImpl* sExited = nullptr;
static Finally const sCleanUp([] {
   if (sExited) sExited->ReleaseObjects();
});

void AppImpl::RegisterObject(std::string const& name, Object* object) {
   Guard guard(*this);
   if (!_objects.try_emplace(name, object).second) throw AlreadyExistsException();
}

bool AppImpl::UnregisterObject(std::string const& name) {
   // Declared before the guard and so destroyed after it: the object's destructor runs without the
   // lock and may call RegisterObject.
   RefMap<std::string, Object>::node_type removed;
   Guard guard(*this);
   removed = _objects.extract(name);
   return !removed.empty();
}

bool AppImpl::LookupObject(std::string const& name, Ref<Object>& object) {
   // Takes over what the caller held, so that a miss leaves `object` null and the old reference
   // goes after the lock.
   Ref<Object> previous;
   previous.Swap(object);
   Guard guard(*this);
   auto const found = _objects.find(name);
   if (found == _objects.end()) return false;
   object = found->second;
   return true;
}

Ref<ChannelManager> AppImpl::GetChannels() {
   // This reference keeps the manager alive through the caller's use of it, even if Exit empties
   // the member meanwhile.
   Ref<ChannelManager> const channels = Hold(_channelManager);
   if (!channels) throw InvalidStateException();
   return channels;
}

void AppImpl::CreateChannelReader(std::string const& name,
                                  Functor<void, ChannelReader*, Object*> const& callback, bool tree,
                                  Ref<ChannelReader>& reader) {
   GetChannels()->CreateChannelReader(name, callback, tree, reader);
}

void AppImpl::CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer) {
   GetChannels()->CreateChannelWriter(name, writer);
}

std::string AppImpl::ToString() {
   Ref<ChannelManager> const channels = Hold(_channelManager);
   return ObjectImpl::ToString() + "\nChannel Manager:\n" +
          (channels ? channels->ToString() : std::string());
}

void AppImpl::Run() {
   while (_threadPool && _threadPool->ThreadRun()) {
   }
}

void AppImpl::Stop() {
   Ref<System::ThreadPool> const pool = Hold(_threadPool);
   // The pool is checked first, so a call without one does not use up the flag. Of several callers
   // only the first goes on.
   if (!pool || _isStopping.exchange(true)) return;
   OutstandingWork::RefuseMore();
   try {
      int const seconds = GetShutdownWaitSeconds();
      auto* const ours = dynamic_cast<System::ThreadPoolPosix*>(pool.Get());
      if (ours) ours->SetWorkDeadline(System::DeadlineAfter(seconds * kSecond));
      // The dedicated thread then asks for the shutdown. If it cannot be created, the exception
      // leads to the request below, without a wait.
      if (OutstandingWork::GetCount() > 0) return ShutDownAfterOutstandingWork(*pool, seconds);
   } catch (std::exception const& error) {
      TAVRIK_LOG(_appLogger, warning, "Cannot wait for the requests under way: %1", &error);
   }
   pool->RequestShutdown();
}

// A thread of its own keeps the time: all others, that of Run too, may be busy with that work.
void AppImpl::ShutDownAfterOutstandingWork(System::ThreadPool& pool, int seconds) {
   // A setting of 15 gives now + 15'000'000. A negative one puts the deadline into the past, but
   // the loop then ignores it and goes on until no work is left.
   int64_t const deadline = System::GetMonotonicTime() + seconds * kSecond;
   auto const shutDown = [seconds, deadline, logger = _appLogger] {
      while (OutstandingWork::GetCount() > 0 &&
             (seconds < 0 || System::GetMonotonicTime() < deadline))
         System::GetThisThread()->Sleep(kLookAgain);
      if (int const left = OutstandingWork::GetCount()) {
         TAVRIK_LOG(logger, warning, "Cutting off %1 requests that are unanswered after %2 seconds",
                    left, seconds);
         System::ClientWait::GiveUpAll();
      }
      System::GetThreadPool()->RequestShutdown();
   };
   Ref<System::Thread> thread;
   pool.CreateDedicatedThread(shutDown, thread);
   if (auto* const ours = dynamic_cast<System::ThreadPoolPosix*>(&pool)) ours->DismissLentThreads();
}

void AppImpl::Exit() {
   if (!_threadPool) return;
   int const seconds = GetShutdownWaitSeconds();
   // Plug-ins have no time limit, and AwaitPool starts its clock only after them.
   AwaitPlugins();
   // On failure the members stay filled and Exit can be called again. After ReleaseParts the pool
   // is null, and a further call returns at once.
   if (AwaitPool(seconds * kSecond)) return ReleaseParts();
   // The work uses the application's parts without a lock.
   TAVRIK_LOG(_appLogger, warning,
              "Work is still running after %1 seconds; it keeps the application", seconds);
}

// Outstanding work may use up all the time. The workers still get a moment to leave.
bool AppImpl::AwaitPool(int64_t microseconds) {
   int64_t const start = System::GetMonotonicTime();
   while (_isStopping && !_threadPool->IsShuttingDown()) System::GetThisThread()->Sleep(kLookAgain);
   int64_t const left = microseconds - (System::GetMonotonicTime() - start);
   // Of 15 seconds with 14.8 used up, 0.2 are left, but the workers get 1. With 0 the result is 0,
   // and -1 second stays -1'000'000 whatever has passed.
   return _threadPool->WaitShutdown(std::max(left, std::min(microseconds, kSecond)));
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
   // A copy, so that the lock is free while the plug-ins take their time.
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
   // Reports fall due after 15, 30, 45 seconds and so on, counted from here and not from the last
   // report.
   int64_t nextReport = System::GetMonotonicTime() + 15 * kSecond;
   while (!plugin.WaitShutdown(kSecond)) {
      if (System::GetMonotonicTime() < nextReport) continue;
      TAVRIK_LOG(_appLogger, warning, "Still waiting for plug-in %1 to finish", name);
      nextReport += 15 * kSecond;
   }
}

// The destructors of plug-ins, messages and the like may still ask for the thread pool. The
// settings stay for dedicated threads, which may go on for as long as the process.
void AppImpl::ReleaseParts() {
   PluginMap plugins;
   {
      Guard guard(*this);
      plugins.swap(_plugins);
   }
   // Done without the lock and before the channels, the logger and the pool go, as destructors may
   // use them.
   plugins.clear();
   Replace(_channelManager, {});
   _appLogger.Reset();
   if (_logManager) _logManager->ClearRegistry();
   _threadPool->DelistThisThread();
   Replace(_threadPool, {});
   if (std::exchange(_impersonationStarted, false)) Impersonate::Shutdown();
   sExited = this;
}

// The application itself stays: destructors and dedicated threads may still ask for it.
void AppImpl::ReleaseObjects() {
   // Outlives the guard, so destructors run without the lock. What they register goes into the
   // emptied map and is not released here.
   RefMap<std::string, Object> objects;
   Guard guard(*this);
   objects.swap(_objects);
}

}
