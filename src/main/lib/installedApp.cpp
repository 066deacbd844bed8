#include "main/lib/installedApp.h"

#include <tavrik/exception.h>

namespace Tavrik::Service {

static std::atomic<App*> sApp;

App* InstalledApp() {
   return sApp.load(std::memory_order_acquire);
}

bool InstallApp(App* app) {
   app->IncRef();
   App* installed = nullptr;
   if (sApp.compare_exchange_strong(installed, app)) return true;
   app->DecRef();
   return false;
}

App* GetApp() {
   if (App* app = InstalledApp()) return app;
   throw NotInitializedException();
}

}
