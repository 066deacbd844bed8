#pragma once

#include <tavrik/object.h>
#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// The process's application object.
class TAVRIK_API App : public virtual Object {
public:
   virtual Logger* GetAppLogger() = 0;
};

// Throws NotInitializedException before an application was started.
TAVRIK_API App* GetApp();

}
