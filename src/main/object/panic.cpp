#include <sys/uio.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/backtrace.h>
#include <tavrik/system/coreDump.h>
#include <tavrik/system/systemFactory.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik {

char const assertPrefix[] = "Assert Failed:";
char const notReachedPrefix[] = "Not Reached:";
char const notImplementedPrefix[] = "Not Implemented:";

// Who panics may hold any lock, and the heap may be broken: nothing here allocates or locks.
static void TellStandardError(char const* title, char const* text) {
   auto piece = [](char const* part) { return iovec{const_cast<char*>(part), std::strlen(part)}; };
   iovec const pieces[] = {piece(title), piece(text), piece("\n")};
   if (writev(STDERR_FILENO, pieces, 3) < 0) return;  // nobody is left to be told
}

// Ends the process by SIGABRT when the panic itself gets stuck.
class AbortTimer {
public:
   AbortTimer() {
      sigevent abort = {};
      abort.sigev_notify = SIGEV_SIGNAL;
      abort.sigev_signo = SIGABRT;
      _exists = timer_create(CLOCK_MONOTONIC, &abort, &_timer) == 0;
   }

   void Set(int seconds) {
      itimerspec const limit = {.it_interval = {}, .it_value = {.tv_sec = seconds, .tv_nsec = 0}};
      if (_exists) timer_settime(_timer, 0, &limit, nullptr);
   }

private:
   timer_t _timer;
   bool _exists;
};

static void LogPanic(char const* message, Throwable const* error) {
   Ref<System::Backtrace> backtrace;
   System::GetSystemFactory()->CreateBacktrace(backtrace);
   std::string const frames = backtrace->ToString();
   try {
      if (error) error->Dump();
      Ref<Service::Logger> logger = Service::HoldDefaultLogger();
      if (logger) {
         std::string const text = std::string("\n\nPanic: ") + message + "\nBacktrace:\n" + frames;
         TAVRIK_LOG(logger, error, text.c_str());
         return;
      }
   } catch (...) {
   }
   TellStandardError("Backtrace:\n", frames.c_str());
}

// Standard error comes first: it works even when the log, its writer or its locks are what failed.
[[noreturn]] static void Panic(char const* message, Throwable const* error) noexcept {
   static thread_local bool panicking = false;
   AbortTimer timer;
   timer.Set(30);
   std::signal(SIGPIPE, SIG_IGN);
   TellStandardError("Panic: ", error ? error->what() : message);
   if (!std::exchange(panicking, true)) {
      try {
         LogPanic(message, error);
         timer.Set(600);  // a large image takes its time
         System::GenerateCoreDump();
      } catch (...) {
      }
   }
   System::AbortProcess();
}

void RunTimeFailure(char const* prefix, char const* expression, char const* file, int line,
                    int bug) noexcept {
   char text[4096];
   int const start = bug ? std::snprintf(text, sizeof text, "Bug %d: ", bug) : 0;
   std::snprintf(text + start, sizeof text - start,
                 expression ? "%s \"%s\" @ %s:%d" : "%s %s@ %s:%d", prefix,
                 expression ? expression : "", file, line);
   Panic(text, nullptr);
}

void PanicExit(std::string const& message) noexcept {
   Panic(message.c_str(), nullptr);
}

void PanicExit(Throwable& error) noexcept {
   Panic("", &error);
}

}
