// A management agent: it serves HTTP and HTTPS, its plug-ins work beside that, and SIGINT or
// SIGTERM stops it.

#include <malloc.h>

#include <csignal>
#include <iostream>
#include <thread>

#include <tavrik/service/app.h>

#include "routes.h"

using namespace Tavrik;

int main(int argc, char** argv) {
   // By itself malloc learns from the largest block so far how much it may keep, for each thread:
   // after a few large requests that makes hundreds of megabytes, for good. The price is that every
   // block above a megabyte comes fresh from the system.
   mallopt(M_MMAP_THRESHOLD, 1 << 20);
   mallopt(M_TRIM_THRESHOLD, 2 << 20);
   // Nor does it join small blocks when they are freed: the nodes of a large XML tree would stay.
   mallopt(M_MXFAST, 0);

   // Blocked before any thread starts, so that all threads inherit it. Stopping takes locks, which
   // a signal handler must not do: a thread waits for the signals instead.
   sigset_t stopSignals;
   sigemptyset(&stopSignals);
   sigaddset(&stopSignals, SIGINT);
   sigaddset(&stopSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &stopSignals, nullptr);

   RefVector<Soap::SoapSvc> services;
   RefVector<Http::ProxySvc> proxies;
   try {
      Service::InitApp(argc, argv, MakeRef<Service::AppInfo>("agent", "1.0.0", 1));
      services = ServeRoutes(proxies);
   } catch (std::exception const& error) {
      if (argc == 2) std::cerr << argv[1] << ": ";
      std::cerr << error.what() << '\n';
      return 1;
   }
   Service::App* const app = Service::GetApp();
   auto const stopListening = [=] {
      for (auto const& proxy : proxies) proxy->Stop();
      for (auto const& service : services) service->Stop();
   };
   std::thread([=] {
      int signal = 0;
      sigwait(&stopSignals, &signal);
      TAVRIK_LOG(Service::GetDefaultLogger(), info, "Stopping on signal %1", signal);
      // New clients are refused; answers under way go on until Exit returns.
      stopListening();
      app->Stop();
   }).detach();

   TAVRIK_LOG(app->GetAppLogger(), info, "Running; Ctrl-C stops the agent");
   app->Run();
   stopListening();  // a plug-in may have stopped the agent
   app->Exit();
   return app->GetExitStatus();
}
