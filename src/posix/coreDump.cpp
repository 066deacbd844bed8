#include <tavrik/system/coreDump.h>

#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

#include <tavrik/service/logger.h>
#include <tavrik/system/backtrace.h>
#include <tavrik/system/systemFactory.h>

#include "main/lib/installedApp.h"
#include "main/logger/loggerOutput.h"
#include "posix/abortSignal.h"

namespace Tavrik::System {

// Dies of SIGABRT with the memory that the process had at the fork. The other threads are not here:
// their locks stay locked, and a handler of the host program's could wait for one.
[[noreturn]] static void DieWithCoreImage() {
   MakeAbortFatal();
   kill(getpid(), SIGABRT);
   _exit(-1);
}

static void LogBacktrace(Service::Logger* logger) {
   Ref<Backtrace> backtrace;
   GetSystemFactory()->CreateBacktrace(backtrace);
   std::string const text = "Backtrace: \n" + backtrace->ToString();
   TAVRIK_LOG(logger, error, text.c_str());
}

void GenerateCoreDump() {
   Service::App* const app = Service::InstalledApp();
   bool const mayLog = app && !Service::LoggerOutput::IsInsideWriter();
   Ref<Service::Logger> logger(mayLog ? app->GetAppLogger() : nullptr);

   // Not the C library's fork: its handlers take locks that a panicking thread may hold.
   pid_t const child = syscall(SYS_fork);
   if (child == 0) DieWithCoreImage();
   if (child < 0) {
      std::string const text =
         "Failed to generate core dump: Fork failed: " + std::to_string(errno);
      TAVRIK_LOG(logger, error, text.c_str());
      return;
   }
   LogBacktrace(logger.Get());
   // Not waitpid(), which is the library's own and takes a lock that this thread may hold.
   while (wait4(child, nullptr, 0, nullptr) < 0) {
      if (errno == EINTR) continue;
      if (errno == ECHILD) return;  // the reaper was faster
      std::string const text = "Failed to wait: " + std::to_string(errno);
      TAVRIK_LOG(logger, error, text.c_str());
      return;
   }
}

void AbortProcess() {
   std::abort();
}

void SetCoreDumpMaxFiles(int) {}
void SetCoreDumpCompression(CompressionType) {}
void SetCoreDumpParameters(int) {}
bool SetCoreDumpDirectory(std::string const&) {
   return false;
}

}
