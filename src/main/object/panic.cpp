#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/backtrace.h>
#include <tavrik/system/coreDump.h>
#include <tavrik/system/systemFactory.h>

#include <cstdio>
#include <cstring>

#include <unistd.h>

namespace Tavrik::Service {
// Until the library has loggers.
[[gnu::weak]] Logger* GetDefaultLogger();
}

namespace Tavrik {

char const assertPrefix[] = "Assert Failed:";
char const notReachedPrefix[] = "Not Reached:";
char const notImplementedPrefix[] = "Not Implemented:";

static void WriteToStandardError(char const* text, size_t length) {
   while (length > 0) {
      ssize_t written = write(STDERR_FILENO, text, length);
      if (written <= 0) return;
      text += written;
      length -= written;
   }
}

static thread_local bool sPanicking = false;

[[noreturn]] static void PanicWithText(char const* message) noexcept {
   char line[4096];
   std::snprintf(line, sizeof line, "Panic: %s\n", message);
   WriteToStandardError(line, std::strlen(line));
   if (std::exchange(sPanicking, true)) System::AbortProcess();
   try {
      Ref<System::Backtrace> backtrace;
      System::GetSystemFactory()->CreateBacktrace(backtrace);
      Ref<Service::Logger> logger(&Service::GetDefaultLogger ? Service::GetDefaultLogger()
                                                             : nullptr);
      std::string text =
         std::string("\n\nPanic: ") + message + "\nBacktrace:\n" + backtrace->ToString();
      TAVRIK_LOG(logger, error, text.c_str());
   } catch (...) {
   }
   System::GenerateCoreDump();
   System::AbortProcess();
}

void RunTimeFailure(char const* prefix, char const* expression, char const* file, int line,
                    int bug) noexcept {
   char text[4000];
   int length = 0;
   if (bug) length = std::snprintf(text, sizeof text, "Bug %d: ", bug);
   char const* quote = expression ? "\"" : "";
   std::snprintf(text + length, sizeof text - length, "%s %s%s%s%s@ %s:%d", prefix, quote,
                 expression ? expression : "", quote, expression ? " " : "", file, line);
   PanicWithText(text);
}

void PanicExit(std::string const& message) noexcept {
   PanicWithText(message.c_str());
}

void PanicExit(Throwable& error) noexcept {
   try {
      error.Dump();
   } catch (...) {
   }
   PanicWithText("");
}

}
