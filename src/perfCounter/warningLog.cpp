/*
 * Links the warning logs of one thread through a thread-local pointer: an inner log hands its
 * lines outward, and the outermost writes them.
 */
#include "perfCounter/warningLog.h"

#include <iterator>
#include <utility>

#include "main/logger/defaultLogger.h"

namespace Tavrik::PerfCounter {

static thread_local constinit WarningLog* sInnermost = nullptr;

WarningLog::WarningLog(Ref<Service::Logger> const& logger)
   : _logger(logger), _outer(std::exchange(sInnermost, this)) {}

WarningLog::~WarningLog() {
   sInnermost = _outer;
   if (_outer) {
      std::move(_lines.begin(), _lines.end(), std::back_inserter(_outer->_lines));
      return;
   }
   for (Line const& line : _lines) {
      // Each line keeps the logger it was added with, even after moving outward.
      Ref<Service::Logger> logger = line.logger ? line.logger : Service::HoldDefaultLogger();
      TAVRIK_LOG(logger, warning, line.text.c_str());
   }
}

}
