/*
 * Builds each log line in a buffer of the calling thread and hands it to the shared output in one
 * piece when it ends. Begin opens a line, the Write calls add to it and End delivers it, so they
 * must come in this order on one thread. A root logger owns the output; sub-loggers share it and
 * keep their parent alive. The free functions wrap the sequence so that logging never throws at
 * the caller.
 */
#include "main/logger/loggerImpl.h"

#include <cstring>

#include <tavrik/system/thread.h>

#include "main/logger/bufferedWriters.h"

namespace Tavrik::Service {

LoggerImpl::LoggerImpl(RefVector<LogWriter> const& writers, LogManager* manager,
                       std::string const& name, int traceHistorySize)
   : _output(MakeRef<LoggerOutput>(writers, traceHistorySize)), _manager(manager), _name(name) {}

LoggerImpl::LoggerImpl(LoggerImpl* parent, std::string const& name)
   : _parent(parent), _output(parent->_output), _manager(parent->_manager), _name(name) {
   // A copy: later changes to the parent's level don't reach this logger.
   SetLevel(parent->GetLevel());
}

LoggerImpl::~LoggerImpl() {
   LoggerImpl::Close();
   if (_manager) _manager->UnregisterLogger(this, _name);
}

void LoggerImpl::CreateLogger(std::string const& name, Ref<Logger>& out) {
   CreateLogger(name, none, out);
}

void LoggerImpl::CreateLogger(std::string const& name, LogLevel level, Ref<Logger>& out) {
   auto logger = MakeRef<LoggerImpl>(this, name);
   // Here none means "not given" and keeps the level copied from the parent.
   if (level != none) logger->SetLevel(level);
   if (_manager) _manager->RegisterLogger(logger.Get(), name);
   out = logger;
}

void LoggerImpl::Begin(LogLevel level) {
   BufferedWriters::OfThisThread().Open(level, _name);
}

void LoggerImpl::Write(char const* data, int length) {
   BufferedWriters::OfThisThread().Top().Write(data, length);
}

void LoggerImpl::Write(std::string const& text) {
   BufferedWriters::OfThisThread().Top().Write(text);
}

void LoggerImpl::End() {
   BufferedWriters& lines = BufferedWriters::OfThisThread();
   TlsBufferedLogWriter& line = lines.Top();
   // A writer may end this logger.
   Ref<LoggerOutput> const output = _output;
   // The line stays open meanwhile: a writer that logs must not reuse it.
   output->Write(line.GetLevel(), line.End());
   lines.CloseTop();
}

void LoggerImpl::Close() {
   // The output serves the whole family, so only the root may close it.
   if (!_parent) _output->Close();
}

void LoggerImpl::Trace(void* address) {
   _output->GetTraceHistory().AddInstTrace(System::GetThreadId(), address);
}

void CreateLogger(RefVector<LogWriter> const& writers, std::string const& name, LogManager* manager,
                  Ref<Logger>& out) {
   constexpr int kTraceHistorySize = 1024;
   auto logger = MakeRef<LoggerImpl>(writers, manager, name, kTraceHistorySize);
   if (manager) manager->RegisterLogger(logger.Get(), name);
   out = logger;
}

void CreateLogger(Writer* writer, std::string const& name, LogManager* manager, Ref<Logger>& out) {
   Ref<LogWriter> logWriter;
   // "trivia" lets each level through, which leaves the choice to the loggers.
   CreateLogWriter("trivia", writer, "continue", logWriter);
   CreateLogger({logWriter}, name, manager, out);
}

// Whatever happens to the text, the line is ended.
template <class F>
static void WriteLine(Logger* logger, Logger::LogLevel level, F writeText) {
   if (!logger) return;
   try {
      logger->Begin(level);
   } catch (...) {
      // No line was opened, and End would finish whatever line this thread had open before.
      return;
   }
   try {
      writeText();
   } catch (...) {
   }
   try {
      logger->End();
   } catch (...) {
   }
}

void LogInternal(Logger* logger, Logger::LogLevel level, char const* text) {
   // The text isn't treated as a format, so a "%1" in it is printed as it stands.
   WriteLine(logger, level, [&] { logger->Write(text, int(std::strlen(text))); });
}

void LogArguments(Logger* logger, Logger::LogLevel level, char const* format,
                  std::initializer_list<PrintFormatter> arguments) {
   WriteLine(logger, level, [&] { MessageFormatter::PrintArguments(logger, format, arguments); });
}

}
