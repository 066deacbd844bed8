/*
 * Tests loading, symbol lookup, unloading and error texts of SharedLibrary against the real
 * dynamic loader. The libraries come from the system factory, while IsLoaded asks the loader
 * directly and so checks the effect independently of the object.
 */
#include <dlfcn.h>

#include <filesystem>

#include <gmock/gmock.h>

#include <tavrik/system/sharedLibrary.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "lib/misc/scratchDirectory.h"

namespace Tavrik::System {
namespace {

Ref<SharedLibrary> LibraryAt(std::string const& path) {
   Ref<SharedLibrary> library;
   GetSystemFactory()->GetSharedLibrary(path, library);
   return library;
}

// One that comes with the C library and that nobody uses.
std::string UnusedLibrary() {
   Dl_info library;
   // The address of abort leads to the file of the C library, and the unused library is expected
   // beside it: /lib/libc.so.6 gives /lib/libBrokenLocale.so.1.
   dladdr(reinterpret_cast<void*>(&std::abort), &library);
   return std::filesystem::path(library.dli_fname).replace_filename("libBrokenLocale.so.1");
}

bool IsLoaded(std::string const& path) {
   // RTLD_NOLOAD finds only what is already loaded, but still counts as one more reference.
   // Without the dlclose the check itself would keep the library loaded.
   void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD);
   return handle && dlclose(handle) == 0;
}

TEST(SharedLibrary, StaysLoadedUntilItIsUnloaded) {
   std::string const path = UnusedLibrary();
   ASSERT_FALSE(IsLoaded(path));
   // The object is gone after this statement, yet the library has to stay.
   LibraryAt(path)->Load();
   EXPECT_TRUE(IsLoaded(path));

   Ref<SharedLibrary> const library = LibraryAt(path);
   // Each object has its own handle, so this one can't unload what the first one loaded.
   EXPECT_THROW(library->Unload(), NotInitializedException);
   library->Load();
   EXPECT_NE(library->GetEntryPoint("__ctype_get_mb_cur_max"), nullptr);
   EXPECT_THROW(library->GetEntryPoint("no_such_symbol"), NotFoundException);
   library->Unload();
   EXPECT_THROW(library->Unload(), NotInitializedException);
}

TEST(SharedLibrary, RunningProgramHasAnEmptyPath) {
   Ref<SharedLibrary> const program = LibraryAt("");
   EXPECT_EQ(program->GetBinaryPath(), std::filesystem::read_symlink("/proc/self/exe"));
   program->Load();
   EXPECT_NE(program->GetEntryPoint("malloc"), nullptr);
   program->Unload();
}

TEST(SharedLibrary, FailuresNameTheFile) {
   Lib::ScratchDirectory const directory;
   std::string const missing = directory / "missing.so", text = directory.Write("text.so", "text");
   try {
      LibraryAt(missing)->Load();
      ADD_FAILURE();
   } catch (Exception const& error) {
      EXPECT_EQ(error.what(), "Failed to load linux shared library: " + missing);
   }
   try {
      LibraryAt(text)->Load();
      ADD_FAILURE();
   } catch (SystemException const& error) {
      // The path comes twice: once from Load, and once from the start of the text that dlerror
      // returns.
      EXPECT_THAT(error.what(), testing::StartsWith("Failed to load " + text + ": " + text));
      EXPECT_EQ(error.GetErrorCode(), 0);
   }
}

}
}
