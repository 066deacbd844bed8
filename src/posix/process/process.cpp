#include <tavrik/system/process.h>

#include <limits.h>
#include <unistd.h>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

void Init(Service::Config::View*) {}

void SetCurrentWorkingDirectory(std::string const& path) {
   if (chdir(path.c_str()) != 0) throw SystemException(SystemErrorCode());
}

std::string GetCurrentWorkingDirectory() {
   char path[PATH_MAX];
   if (!getcwd(path, sizeof(path))) throw SystemException(SystemErrorCode());
   return path;
}

}
