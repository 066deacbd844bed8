/*
 * Sends written text to the system log and manages the process-wide connection to it. The writer
 * gathers pieces until a line break or the size limit, then passes the buffer on as one entry.
 * InitSyslog and DestroySyslog open and close the connection, with a flag that admits one opening
 * at a time.
 */
#include <syslog.h>

#include <algorithm>

#include <tavrik/atomic.h>
#include <tavrik/service/syslog.h>

namespace Tavrik {

class SyslogWriterImpl : public ObjectImpl, public virtual SyslogWriter {
public:
   void Write(char const* data, int length) override {
      if (!data) return;
      _buffer.append(data, length);
      constexpr size_t kLimit = 1024;
      // The limit triggers a flush but cuts nothing: a piece of 5000 bytes goes out whole, and
      // "a\nb" takes the "b" along.
      if (_buffer.size() >= kLimit || _buffer.find('\n') != _buffer.npos) Flush();
   }

   void Flush() override {
      if (_buffer.empty()) return;
      ::syslog(_priority, "%s", _buffer.c_str());
      _buffer.clear();
   }

   void Close() override { Flush(); }
   int GetLogPriority() override { return _priority; }
   void SetLogPriority(int priority) override { _priority = priority; }

private:
   std::string _buffer;
   int _priority = LOG_INFO;
};

void CreateSyslogWriter(Ref<SyslogWriter>& out) {
   out = MakeRef<SyslogWriterImpl>();
}

static constexpr struct {
   char const* name;
   int value;
} kFacilities[] = {
   // The C library takes 0 for "no facility given" and stays with its default, the user facility.
   {"authpriv", LOG_AUTHPRIV}, {"kernel", LOG_KERN},   {"local0", LOG_LOCAL0},
   {"local1", LOG_LOCAL1},     {"local2", LOG_LOCAL2}, {"local3", LOG_LOCAL3},
   {"local4", LOG_LOCAL4},     {"local5", LOG_LOCAL5}, {"local6", LOG_LOCAL6},
   {"mail", LOG_MAIL},         {"user", LOG_USER},
};

static Atomic<int> sIsOpen;

// The platform keeps a pointer to the identity, so it is never destroyed.
static std::string& Identity() {
   static auto& identity = *new std::string;
   return identity;
}

bool InitSyslog(std::string const& ident, std::string const& facility) {
   auto const found = std::find_if(std::begin(kFacilities), std::end(kFacilities),
                                   [&](auto const& row) { return facility == row.name; });
   if (found == std::end(kFacilities)) return false;
   // Taken only after the facility is known, so a bad name doesn't block a later call.
   if (sIsOpen.Exchange(1)) return false;
   Identity() = ident;
   openlog(ident.empty() ? nullptr : Identity().c_str(), 0, found->value);
   return true;
}

void DestroySyslog() {
   if (!sIsOpen.Read()) return;
   // Closed before the flag is cleared, or a new InitSyslog could open a log that is then closed
   // here.
   closelog();
   sIsOpen.Exchange(0);
}

}
