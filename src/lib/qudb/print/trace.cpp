/*
 * Appends formatted lines to a trace file of the process, or to stderr when no file can be had.
 * The first QudbTraceLog opens it through OpenTrace and OpenOwnFile, and later calls share the
 * stream. QudbTraceLogCmd adds the direction and the connection's path to a message.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include <tavrik/lib/log.h>
#include <tavrik/lib/util.h>

#include "lib/qudb/database/connection.h"
#include "posix/descriptor.h"

namespace {

// The name is easy to foresee, and the directory everybody's: nothing is emptied before it is known
// to be a file of our own.
FILE* OpenOwnFile(char const* name) {
   // Without O_TRUNC, since the checks must come before anything is lost. O_NOFOLLOW turns down a
   // link as the last part of the name, and the link count below a second hard link.
   Tavrik::System::Descriptor file(open(name, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
   struct stat status;
   bool const isOurs = file.IsOpen() && fstat(file.Get(), &status) == 0 &&
                       S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                       status.st_nlink == 1;
   // The mode given to open counts only for a new file; one that was there gets it here.
   if (!isOurs || fchmod(file.Get(), 0600) != 0 || ftruncate(file.Get(), 0) != 0) return nullptr;
   FILE* const stream = fdopen(file.Get(), "w+");
   // The stream owns the descriptor from here on, and closing it twice would hit a stranger's.
   if (stream) file.Release();
   return stream;
}

FILE* OpenTrace() {
   char const* const variable = std::getenv("TMPDIR");
   std::string_view const directory = variable ? variable : "/tmp/";
   std::string const prefix = std::string(directory) + (directory.ends_with('/') ? "" : "/");
   char name[4096];
   int const length =
      std::snprintf(name, sizeof name, "%squdb-%d.log", prefix.c_str(), Util_GetCurrentThreadId());
   // snprintf returns the length it needed, so a name that was cut is never opened.
   if (FILE* const stream = length < int(sizeof name) ? OpenOwnFile(name) : nullptr) {
      Warning("QUDB Log file: %s\n", name);
      return stream;
   }
   Warning("Failed to open QUDB Log file: %s\n", name);
   return stderr;
}

}

void QudbTraceLog(char const* format, ...) {
   static FILE* const trace = OpenTrace();
   va_list arguments;
   va_start(arguments, format);
   std::vfprintf(trace, format, arguments);
   va_end(arguments);
   std::fflush(trace);
}

void QudbTraceLogCmd(QudbCnx const* connection, Bool sent, char const* message) {
   QudbTraceLog("%c %s %s \n", sent ? '>' : '<', message, connection->path);
}
