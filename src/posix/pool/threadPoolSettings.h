#pragma once

#include <array>
#include <cstdint>

#include <tavrik/service/config.h>
#include <tavrik/service/logger.h>

#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

struct ThreadPoolSettings {
   struct LabelInfo {
      int min;
      int max;
      int realMax =
         0;  // the most items that may run at once: room is left for the other group's min
   };

   // Absent settings keep their defaults. Throws NumberFormatException for a value that does not
   // convert, and InvalidArgumentException for limits with which some items could never run.
   ThreadPoolSettings(Service::Config::View& config, Service::Logger* logger);

   LabelInfo const& operator[](ThreadLabel label) const { return labelInfo[int(label)]; }

   std::array<LabelInfo, kThreadLabelCount> labelInfo = {{{2, 200}, {2, 10}, {0, 1, 1}}};
   int maxThreads = 25;
   int numKeepAliveThreads = 8;
   int threadCheckTimeSecs = 600;
   long long threadStackSizeKb = 256;
   bool catchWorkItemExceptions = true;
   bool generateExceptionOnWorkItem = false;
   bool generateExceptionOnIoHandler = false;
   int maxFdsPerThread = -1;
   bool stressPartialWrites = false;

private:
   void ClampStackSize(Service::Logger* logger);
   void LimitGroups();
};

}
