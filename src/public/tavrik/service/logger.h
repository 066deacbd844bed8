#pragma once

#include <atomic>
#include <string>
#include <vector>

#include <tavrik/formatter.h>
#include <tavrik/writer.h>

namespace Tavrik::Service {

// A named source of log lines. Loggers form families: a root logger owns the output, and the
// sub-loggers made from it share that output and differ in name and level. Lines of one family
// never mix. A line is Begin, any number of Writes, and End, on one thread; at most three lines may
// be open on a thread at once. Log sites use TAVRIK_LOG.
class TAVRIK_API Logger : public virtual Writer {
public:
   // A higher value is more detailed.
   enum LogLevel : int { none, quiet, panic, error, warning, info, verbose, trivia };

   using Writer::Write;

   virtual std::string GetSubsystemName() = 0;
   // The new logger starts at this one's level.
   virtual void CreateLogger(std::string const& name, Ref<Logger>& out) = 0;
   // A level of `none` keeps this one's level.
   virtual void CreateLogger(std::string const& name, LogLevel level, Ref<Logger>& out) = 0;
   // Does not test the logger's level.
   virtual void Begin(LogLevel level) = 0;
   virtual void Write(std::string const& text) = 0;
   virtual void End() = 0;

   // The family's history of code addresses, for reading after a crash.
   virtual void Trace(void* address) = 0;
   virtual void PrintTrace(Writer* out) = 0;
   virtual void DumpTraceMem(Writer* out) = 0;

   bool IsEnabled(LogLevel wanted) const {
      return wanted <= _level.load(std::memory_order_relaxed);
   }
   LogLevel GetLevel() const { return _level.load(std::memory_order_relaxed); }
   void SetLevel(LogLevel level) { _level.store(level, std::memory_order_relaxed); }
   std::string GetLevelByName() const;
   // False, and nothing changes, when there is no such level.
   bool SetLevelByName(std::string const& name);

private:
   std::atomic<LogLevel> _level = info;
};

static_assert(sizeof(Logger::LogLevel) == 4);

// The process's default logger, borrowed: valid until it is replaced. Throws
// NotInitializedException when there is none.
TAVRIK_API Logger* GetDefaultLogger();
// May be null. The logger it replaces loses one reference.
TAVRIK_API void SetDefaultLogger(Logger* logger);

// Write one line without testing the level. They never throw; a null logger writes nothing.
TAVRIK_API void LogInternal(Logger* logger, Logger::LogLevel level, char const* text);
TAVRIK_API void LogArguments(Logger* logger, Logger::LogLevel level, char const* format,
                             std::initializer_list<PrintFormatter> arguments);

template <class... Args>
   requires(sizeof...(Args) >= 1 && sizeof...(Args) <= 9)
void LogInternal(Logger* logger, Logger::LogLevel level, char const* format,
                 Args const&... arguments) {
   LogArguments(logger, level, format, {PrintFormatter(arguments)...});
}

namespace Detail {
inline Logger* AsLogger(Logger* logger) { return logger; }
inline Logger* AsLogger(Ref<Logger> const& logger) { return logger.Get(); }
}

}

// TAVRIK_LOG(_logger, warning, "No answer from %1", name): the arguments are evaluated only when
// the logger's level admits the line. The logger may be a temporary Ref.
#define TAVRIK_LOG(logger, level, ...)                                                   \
   do {                                                                                  \
      auto&& tavrikHeld_ = (logger);                                                     \
      ::Tavrik::Service::Logger* const tavrikLogger_ =                                   \
         ::Tavrik::Service::Detail::AsLogger(tavrikHeld_);                               \
      if (tavrikLogger_ && tavrikLogger_->IsEnabled(::Tavrik::Service::Logger::level))   \
         ::Tavrik::Service::LogInternal(tavrikLogger_, ::Tavrik::Service::Logger::level, \
                                        __VA_ARGS__);                                    \
   } while (false)
