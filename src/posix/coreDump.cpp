#include <tavrik/system/coreDump.h>

#include <csignal>
#include <cstdlib>

#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Tavrik::System {

void GenerateCoreDump() {
   pid_t child = syscall(SYS_fork);
   if (child == 0) {
      raise(SIGABRT);
      _exit(-1);
   }
   if (child > 0) waitpid(child, nullptr, 0);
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
