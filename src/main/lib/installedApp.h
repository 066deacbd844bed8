#pragma once

#include <tavrik/service/app.h>

namespace Tavrik::Service {

// Makes `app` the process's application; false when there is one already. The reference that this
// takes is never dropped.
bool InstallApp(App* app);

// Null before an application was started.
App* InstalledApp();

}
