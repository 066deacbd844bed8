#pragma once

#include <string>
#include <vector>

#include <tavrik/formatter.h>
#include <tavrik/service/logger.h>

namespace Tavrik::PerfCounter {

// Takes warnings under a lock, and writes them at its own end: declare it before the guard.
class WarningLog {
public:
   // Without a logger of its own, it writes to the process's default logger.
   explicit WarningLog(Ref<Service::Logger> const& logger = nullptr) : _logger(logger) {}
   WarningLog(WarningLog const&) = delete;
   WarningLog& operator=(WarningLog const&) = delete;
   ~WarningLog();

   template <class... Args>
   void Add(char const* format, Args const&... arguments) {
      _lines.push_back(MessageFormatter::ASPrint(format, arguments...));
   }

private:
   Ref<Service::Logger> _logger;
   std::vector<std::string> _lines;
};

}
