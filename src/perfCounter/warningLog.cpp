#include "perfCounter/warningLog.h"

#include "main/logger/defaultLogger.h"

namespace Tavrik::PerfCounter {

WarningLog::~WarningLog() {
   if (_lines.empty()) return;
   if (!_logger) _logger = Service::HoldDefaultLogger();
   for (std::string const& line : _lines) TAVRIK_LOG(_logger, warning, line.c_str());
}

}
