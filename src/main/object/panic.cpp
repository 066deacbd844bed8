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

#include "main/logger/defaultLogger.h"
#include "main/logger/loggerOutput.h"
#include "posix/abortSignal.h"
#include "posix/backtracePosix.h"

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

// Ends the process when the panic itself gets stuck. A large core image is not cut short by that:
// another process writes it.
static void AbortSoon() {
   System::MakeAbortFatal();
   sigevent abort = {};
   abort.sigev_notify = SIGEV_SIGNAL;
   abort.sigev_signo = SIGABRT;
   itimerspec const limit = {.it_interval = {}, .it_value = {.tv_sec = 4, .tv_nsec = 0}};
   timer_t timer;
   if (timer_create(CLOCK_MONOTONIC, &abort, &timer) == 0) timer_settime(timer, 0, &limit, nullptr);
}

static void LogPanic(char const* message, Throwable const* error,
                     System::Backtrace& backtrace) try {
   if (error) error->Dump();
   std::string const text =
      std::string("\n\nPanic: ") + message + "\nBacktrace:\n" + backtrace.ToString();
   TAVRIK_LOG(Service::HoldDefaultLogger(), error, text.c_str());
} catch (...) {
   // The core image is still worth having.
}

// Standard error comes first: it works even when the log, its writer or its locks are what failed.
[[noreturn]] static void Panic(char const* message, Throwable const* error) noexcept {
   static thread_local bool panicking = false;
   AbortSoon();
   std::signal(SIGPIPE, SIG_IGN);
   TellStandardError("Panic: ", error ? error->what() : message);
   System::BacktracePosix backtrace;
   TellStandardError("Backtrace:", "");
   backtrace.WriteTo(STDERR_FILENO);
   if (!std::exchange(panicking, true)) {
      // The writer may hold a lock of its own.
      if (!Service::LoggerOutput::IsInsideWriter()) LogPanic(message, error, backtrace);
      try {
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
