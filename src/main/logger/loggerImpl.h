#pragma once

#include <tavrik/service/logManager.h>

#include "main/logger/loggerOutput.h"

namespace Tavrik::Service {

class LoggerImpl : public ObjectImpl, public virtual Logger {
public:
   // A root logger with an output of its own.
   LoggerImpl(RefVector<LogWriter> const& writers, LogManager* manager, std::string const& name,
              int traceHistorySize);
   // A sub-logger at its parent's level.
   LoggerImpl(LoggerImpl* parent, std::string const& name);
   ~LoggerImpl() override;

   std::string GetSubsystemName() override { return _name; }
   void CreateLogger(std::string const& name, Ref<Logger>& out) override;
   void CreateLogger(std::string const& name, LogLevel level, Ref<Logger>& out) override;

   void Begin(LogLevel level) override;
   void Write(char const* data, int length) override;
   void Write(std::string const& text) override;
   void End() override;

   // Closes a root logger's output; does nothing to a sub-logger.
   void Close() override;

   void Trace(void* address) override;
   void PrintTrace(Writer* out) override { _output->GetTraceHistory().Write(out); }
   void DumpTraceMem(Writer* out) override { _output->GetTraceHistory().DumpTraceMem(out); }

private:
   Ref<Logger> const _parent;
   Ref<LoggerOutput> const _output;
   Ref<LogManager> const _manager;
   std::string const _name;
};

}
