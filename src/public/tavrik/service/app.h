#pragma once

#include <tavrik/object.h>
#include <tavrik/service/config.h>
#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// The process's application object.
class TAVRIK_API App : public virtual Object {
public:
   // Borrowed; null while the application starts.
   virtual Logger* GetAppLogger() = 0;
   virtual Config* GetConfig() = 0;
   // Makes Run return. Any thread.
   virtual void Stop() = 0;
};

// Throws NotInitializedException before an application was started.
TAVRIK_API App* GetApp();

}
