/*
 * Gives tests a real thread pool with a scratch configuration and a captured log, plus small tools
 * to hold work up, count descriptors and wait for an I/O result. ScopedPool starts the pool and
 * enlists the scope's thread; End, called by the test or else by the destructor, undoes both and
 * waits. Results reach the test's thread through promises, so an IoResult serves for one
 * operation.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <string>

#include <tavrik/system/systemException.h>

#include "main/logger/capturedLog.h"
#include "posix/pool/threadPool.h"

// For tests of the thread pool.
namespace Tavrik::System {

using Settings = std::map<std::string, std::string>;

// A configuration with nothing but these settings.
struct TestConfig {
   explicit TestConfig(Settings const& settings) {
      Service::CreateScratchConfig(config);
      config->GetMainView(view);
      for (auto const& [key, value] : settings) view->Set(key, value);
   }
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
};

// A pool that lasts as long as its scope. The scope's thread is enlisted.
class ScopedPool {
public:
   explicit ScopedPool(
      Settings const& settings = {}, std::function<bool()> mayStart = [] { return true; }) {
      // Has to come first: the pool's constructor makes its logger from the default one and throws
      // when there is none.
      Service::SetDefaultLogger(_log.logger.Get());
      _pool = Ref<Pool>(new Pool(TestConfig(settings).view.Get(), mayStart));
      _pool->Start();
      _pool->EnlistThisThread();
   }
   ~ScopedPool() {
      if (!_ended) End();
   }

   ThreadPoolPosix* Get() { return _pool.Get(); }
   ThreadPoolPosix* operator->() { return Get(); }

   // Returns the log.
   std::string End() {
      _ended = true;
      _pool->DelistThisThread();
      _pool->RequestShutdown();
      EXPECT_TRUE(_pool->WaitShutdown(-1));
      return _log.Lines();
   }

private:
   class Pool : public ThreadPoolPosix {
   public:
      Pool(Service::Config::View* view, std::function<bool()> const& mayStart)
         : ThreadPoolPosix(view), _mayStart(mayStart) {}

   protected:
      void StartThread(Functor<void> const& function) override {
         // Looks like a system that is out of threads, so a test can make the start of a worker or
         // of the poll thread fail.
         if (!_mayStart()) throw SystemException(EAGAIN);
         ThreadPoolPosix::StartThread(function);
      }

   private:
      std::function<bool()> _mayStart;
   };

   // Declared before _pool and so destroyed after it, as the pool holds a logger made from this
   // one.
   Service::CapturedLog _log;
   Ref<Pool> _pool;
   bool _ended = false;
};

// Holds items up until it is opened.
class Gate {
public:
   void Open() { _open.set_value(); }
   void Pass() { _opened.wait(); }

private:
   std::promise<void> _open;
   std::shared_future<void> const _opened = _open.get_future().share();
};

inline int CountDescriptors() {
   // The listing has a descriptor of its own, which is counted too: with 3 open, the result is 4.
   // Compare two counts.
   std::filesystem::directory_iterator const all("/proc/self/fd");
   return std::distance(begin(all), end(all));
}

struct SocketPair {
   SocketPair() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0); }
   ~SocketPair() {
      for (int end : ends) close(end);
   }
   int ends[2];
};

// What a read or write has come to, as text: "5 bytes" or the error.
class IoResult {
public:
   NormalIo::Completion GetCompletion() {
      // Holds a bare pointer to this object, which must therefore outlive the registration.
      return [this](int moved, void*, int, Exception* error) {
         _text.set_value(error ? error->what() : std::to_string(moved) + " bytes");
      };
   }
   SocketWatcher::Completion GetWatcher() {
      return [this](Exception* error) { _text.set_value(error ? error->what() : "ready"); };
   }
   std::string Get() { return _text.get_future().get(); }

private:
   std::promise<std::string> _text;
};

}
