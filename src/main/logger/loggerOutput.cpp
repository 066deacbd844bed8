#include "main/logger/loggerOutput.h"

#include <tavrik/system/guard.h>

namespace Tavrik::Service {

using System::Guard;

void LoggerOutput::Write(Logger::LogLevel level, std::string_view lines) {
   Guard guard(_mutex);
   for (Ref<LogWriter> const& writer : _writers) {
      try {
         writer->Write(level, lines.data(), unsigned(lines.size()));
      } catch (...) {
         // The other writers still get the line.
      }
   }
}

void LoggerOutput::Close() {
   RefVector<LogWriter> released;
   Guard guard(_mutex);
   CloseNoLock();
   released.swap(_writers);
}

void LoggerOutput::CloseNoLock() {
   for (Ref<LogWriter> const& writer : _writers) {
      try {
         writer->Close();
      } catch (...) {
         // The other writers are still closed.
      }
   }
}

}
