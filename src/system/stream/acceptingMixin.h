#pragma once

#include <exception>

#include <tavrik/object.h>

#include "system/log/lineLimit.h"

namespace Tavrik::System {

// For services, which would be deaf without an outstanding accept. Called on workers, with no lock
// held.
class AcceptingMixin : public virtual Object {
protected:
   // Starts the next accept. What can't be started now is reported and tried again by a timer,
   // until the pool shuts down.
   void ContinueAccepting();
   // Has at most one failure a second logged, whatever clients do.
   void ReportAcceptFailure(std::exception const& error);

private:
   // Calls AsyncAccept, unless the service has stopped.
   virtual void StartAccept() = 0;
   virtual void LogAcceptFailure(std::exception const& error) = 0;

   LineLimit _failureLines;
};

}
