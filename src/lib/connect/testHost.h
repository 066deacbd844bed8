#pragma once

#include <tavrik/lib/connect.h>
#include <tavrik/lib/log.h>

#include "lib/misc/scratchDirectory.h"
#include "main/logger/capturedLog.h"

namespace Tavrik::Connect {

// For tests: a run directory of the test's own, and what the procedural layer has logged.
class TestHost {
public:
   TestHost() { Cnx_SetRunDirectory(run.c_str()); }

   // Not while other threads log.
   std::string Logged() const { return TheLog().Lines().substr(_earlier); }

   Lib::ScratchDirectory const scratch;
   std::string const run = scratch / "run";

private:
   // That layer stays with the first logger that it meets.
   static Service::CapturedLog const& TheLog() {
      static auto const& log = *[] {
         auto const made = new Service::CapturedLog;
         Service::SetDefaultLogger(made->logger.Get());
         Log("Begin\n");
         return made;
      }();
      return log;
   }

   size_t const _earlier = TheLog().Lines().size();
};

}
