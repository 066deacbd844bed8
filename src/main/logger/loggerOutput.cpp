#include "main/logger/loggerOutput.h"

#include <tavrik/system/guard.h>

namespace Tavrik::Service {

using System::Guard;

static thread_local constinit int sWriterCalls = 0;

bool LoggerOutput::IsInsideWriter() {
   return sWriterCalls > 0;
}

void LoggerOutput::Write(Logger::LogLevel level, std::string_view lines) {
   Guard guard(_mutex);
   ForEachWriter(
      [&](LogWriter& writer) { writer.Write(level, lines.data(), unsigned(lines.size())); });
}

void LoggerOutput::Close() {
   RefVector<LogWriter> released;
   Guard guard(_mutex);
   CloseNoLock();
   released.swap(_writers);
}

void LoggerOutput::CloseNoLock() {
   ForEachWriter([](LogWriter& writer) { writer.Close(); });
}

template <class F>
void LoggerOutput::ForEachWriter(F const& call) {
   // A writer may close the logger that called it, and the list is then empty.
   for (size_t i = 0; i < _writers.size(); ++i) {
      Ref<LogWriter> const writer = _writers[i];
      ++sWriterCalls;
      try {
         call(*writer);
      } catch (...) {
         // The other writers still have their turn.
      }
      --sWriterCalls;
   }
}

}
