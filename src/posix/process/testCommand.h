#pragma once

#include <dlfcn.h>

#include <string>

#include <tavrik/system/sysCommand.h>
#include <tavrik/system/systemFactory.h>

#include "posix/pool/testPool.h"

// For tests of child processes.
namespace Tavrik::System {

// A command that runs the script with the shell.
inline Ref<SysCommand> MakeShell(std::string const& script) {
   Ref<SysCommand> command;
   GetSystemFactory()->CreateSysCommand(command);
   command->SetCommand("/bin/sh");
   command->SetArguments({"-c", script});
   command->SetEnvironment({"PATH=/usr/bin:/bin"});
   return command;
}

// "exit code 3", or why not.
inline std::string WaitForStatus(SysCommand& command) {
   int code;
   if (!command.WaitForExit(60) || !command.GetStatus(code)) return command.GetLastError();
   return "exit code " + std::to_string(code);
}

inline std::string RunToEnd(SysCommand& command, bool mergeOutput = false) {
   return command.Invoke(mergeOutput) ? WaitForStatus(command) : command.GetLastError();
}

// The library's own function: a sanitizer puts another one in front.
template <class F>
F* FromLibrary(F*, char const* name) {
   void* const library = dlopen("libtavrik.so", RTLD_NOLOAD | RTLD_LAZY);
   return reinterpret_cast<F*>(dlsym(library, name));
}

}
