// A management agent: it works for its thread pool until SIGINT or SIGTERM asks it to stop.

#include <csignal>
#include <iostream>
#include <thread>

#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/threadPool.h>

using namespace Tavrik;

int main(int argc, char** argv) {
   if (argc != 2) {
      std::cerr << "Usage: " << argv[0] << " <configFile>\n";
      return 2;
   }

   // Blocked before any thread starts, so that all threads inherit it. Stopping takes locks, which
   // a signal handler must not do: a thread waits for the signals instead.
   sigset_t stopSignals;
   sigemptyset(&stopSignals);
   sigaddset(&stopSignals, SIGINT);
   sigaddset(&stopSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &stopSignals, nullptr);

   Ref<Writer> console;
   System::GetSystemFactory()->CreateConsoleWriter(console);
   Ref<Service::Logger> logger;
   Service::CreateLogger(console.Get(), "agent", nullptr, logger);
   Service::SetDefaultLogger(logger.Get());

   Ref<System::ThreadPool> pool;
   System::GetSystemFactory()->CreateThreadPool(nullptr, pool);
   pool->EnlistThisThread();
   std::thread stopper([&] {
      int signal = 0;
      sigwait(&stopSignals, &signal);
      TAVRIK_LOG(logger, info, "Stopping on signal %1", signal);
      pool->RequestShutdown();
   });

   TAVRIK_LOG(logger, info, "Running; Ctrl-C stops the agent");
   while (pool->ThreadRun()) {}

   stopper.join();
   pool->WaitShutdown(-1);
   pool->DelistThisThread();
}
