#pragma once

#include <string>

#include <tavrik/service/logManager.h>
#include <tavrik/service/logger.h>
#include <tavrik/writer.h>

namespace Tavrik::Service {

// A writer that takes the lines of its level and below. It is entered by one thread at a time:
// under its family's output lock.
class TAVRIK_API LogWriter : public virtual Object {
public:
   virtual void Write(Logger::LogLevel level, char const* data, unsigned int length) = 0;
   virtual void Close() = 0;
};

// What a failed write does to the process is one of "continue", "break" and "abort". A wrong action
// or level throws InvalidArgumentException.
TAVRIK_API void CreateLogWriter(std::string const& levelName, Writer* writer,
                                std::string const& failureAction, Ref<LogWriter>& out);

// Root loggers, at level info. The manager may be null.
TAVRIK_API void CreateLogger(RefVector<LogWriter> const& writers, std::string const& name,
                             LogManager* manager, Ref<Logger>& out);
TAVRIK_API void CreateLogger(Writer* writer, std::string const& name, LogManager* manager,
                             Ref<Logger>& out);

}
