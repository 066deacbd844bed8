/*
 * Opens a shared library, or the running program when the path is empty, and looks up symbols in
 * it. The path becomes a File at construction, and Load passes its absolute path to dlopen. Load
 * sets the handle that Unload gives back; destroying the object doesn't unload anything.
 */
#include <dlfcn.h>

#include <utility>

#include <tavrik/formatter.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/system/file.h>
#include <tavrik/system/sharedLibrary.h>
#include <tavrik/system/systemException.h>

#include "lib/misc/heapText.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

namespace {

std::string RunningProgram() {
   Lib::HeapText const path(Hostinfo_GetModulePath());
   if (!path) throw SystemException(0, "Readlink on /proc/self/exe failed");
   return path.get();
}

}

class SharedLibraryPosix : public virtual SharedLibrary, public ObjectImpl {
public:
   explicit SharedLibraryPosix(std::string const& path) : _isSelf(path.empty()) {
      GetSystemFactory()->GetFile(_isSelf ? RunningProgram() : path, _file);
   }

   std::string GetBinaryPath() override { return _file->GetAbsolutePath(); }
   void Load() override;
   void Unload() override;
   void* GetEntryPoint(std::string const& name) override;

private:
   void* _handle = nullptr;
   Ref<File> _file;
   bool const _isSelf;
};

void SharedLibraryPosix::Load() {
   std::string const path = GetBinaryPath();
   // Checked before dlopen, so that a missing file ends in a plain Exception with its path and not
   // in a SystemException.
   if (!_file->Exists()) {
      throw Exception(MessageFormatter::ASPrint("Failed to load linux shared library: %1", path));
   }
   // A null name makes dlopen return the program itself. RTLD_NOW lets unresolved symbols fail
   // here instead of at their first call.
   _handle = dlopen(_isSelf ? nullptr : path.c_str(), RTLD_NOW | RTLD_GLOBAL);
   if (!_handle) {
      throw SystemException(0, MessageFormatter::ASPrint("Failed to load %1: %2", path, dlerror()));
   }
}

void SharedLibraryPosix::Unload() {
   if (!_handle) throw NotInitializedException();
   if (dlclose(_handle) != 0) throw SystemException(0, "dlclose failed");
   // Cleared only after dlclose has succeeded, so a second Unload throws NotInitializedException.
   _handle = nullptr;
}

void* SharedLibraryPosix::GetEntryPoint(std::string const& name) {
   if (void* address = dlsym(_handle, name.c_str())) return address;
   throw NotFoundException();
}

void FactoryParts::MakeSharedLibrary(std::string const& path, Ref<SharedLibrary>& out) {
   out = MakeRef<SharedLibraryPosix>(path);
}

}
