#pragma once

#include <string>
#include <vector>

#include <tavrik/formatter.h>
#include <tavrik/service/logger.h>

namespace Tavrik::PerfCounter {

// Takes warnings under a lock, and writes them at its own end: declare it before the guard. Where
// the calls of one thread nest, all lines wait for the end of the outermost log, because that call
// may hold a lock, too.
class WarningLog {
public:
   // Without a logger of its own, it writes to the process's default logger.
   explicit WarningLog(Ref<Service::Logger> const& logger = nullptr);
   WarningLog(WarningLog const&) = delete;
   WarningLog& operator=(WarningLog const&) = delete;
   ~WarningLog();

   template <class... Args>
   void Add(char const* format, Args const&... arguments) {
      _lines.push_back({_logger, MessageFormatter::ASPrint(format, arguments...)});
   }

private:
   struct Line {
      Ref<Service::Logger> logger;
      std::string text;
   };

   Ref<Service::Logger> const _logger;
   WarningLog* const _outer;
   std::vector<Line> _lines;
};

}
