#pragma once

#include <cerrno>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

// For completions, which must tell of a failure even when there is no memory for an exception. All
// share them, so nobody may change them, and their back traces say nothing.
struct SpareErrors {
   // A pool asks for them when it starts: later there may be no memory.
   static SpareErrors& Get() {
      static auto& errors = *new SpareErrors;  // never destroyed: threads may outlive main
      return errors;
   }

   CanceledException canceled;
   TimeoutException timedOut;
   SystemException outOfMemory{ENOMEM};
};

}
