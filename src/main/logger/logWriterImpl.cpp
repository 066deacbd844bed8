/*
 * Stands between a logger and a byte writer: lets through the levels it was configured for and
 * decides what a throwing writer leads to. CreateLogWriter turns two configuration strings into a
 * level and an action, which then stay fixed. No exception of the writer leaves Write; it ends in
 * HandleFailure, which carries on, raises SIGTRAP or aborts.
 */
#include <csignal>

#include <tavrik/exception.h>
#include <tavrik/service/logWriter.h>
#include <tavrik/system/coreDump.h>

#include "main/logger/logLevel.h"

namespace Tavrik::Service {

enum class FailureAction { Continue, Break, Abort };

class LogWriterImpl : public ObjectImpl, public virtual LogWriter {
public:
   LogWriterImpl(FailureAction failureAction, Writer* writer, Logger::LogLevel level)
      : _failureAction(failureAction), _writer(writer), _level(level) {}

   void Write(Logger::LogLevel level, char const* data, unsigned int length) override {
      if (!IsLevel(level)) return;
      try {
         _writer->Write(data, int(length));
      } catch (...) {
         HandleFailure();
      }
   }

   void Close() override { _writer->Close(); }

private:
   // A higher number means more detail: with _level at 4, a line of level 4 passes and one of 5 is
   // dropped.
   bool IsLevel(Logger::LogLevel level) const { return level <= _level; }

   void HandleFailure() {
      if (_failureAction == FailureAction::Break) std::raise(SIGTRAP);
      if (_failureAction != FailureAction::Abort) return;
      // Close may throw as well, and the abort has to follow all the same.
      try {
         Close();
      } catch (...) {
      }
      System::AbortProcess();
   }

   FailureAction const _failureAction;
   Ref<Writer> const _writer;
   Logger::LogLevel const _level;
};

static FailureAction ParseFailureAction(std::string const& name) {
   if (name == "continue") return FailureAction::Continue;
   if (name == "abort") return FailureAction::Abort;
   if (name == "break") return FailureAction::Break;
   throw InvalidArgumentException("Bad failure action string");
}

void CreateLogWriter(std::string const& levelName, Writer* writer, std::string const& failureAction,
                     Ref<LogWriter>& out) {
   // Parsed before the level, so if both names are bad this one is reported.
   FailureAction const action = ParseFailureAction(failureAction);
   Logger::LogLevel level;
   if (!FindLevel(levelName, level)) {
      throw InvalidArgumentException("Bad log level in configuration.");
   }
   out = MakeRef<LogWriterImpl>(action, writer, level);
}

}
