#pragma once

#include <string>

#include <tavrik/writer.h>

namespace Tavrik {

class TAVRIK_API BufferedWriter : public virtual Writer {
public:
   virtual void Flush() = 0;
};

// Passes whole messages to the system log, each at the writer's one priority. Text without a
// newline waits for more. Not for two threads at once.
class TAVRIK_API SyslogWriter : public virtual BufferedWriter {
public:
   virtual int GetLogPriority() = 0;
   virtual void SetLogPriority(int priority) = 0;
};

// Opens the system log for the process. False when it is open already or the facility is unknown.
// An empty identity means the program's name.
TAVRIK_API bool InitSyslog(std::string const& ident, std::string const& facility);
TAVRIK_API void DestroySyslog();
TAVRIK_API void CreateSyslogWriter(Ref<SyslogWriter>& out);

}
