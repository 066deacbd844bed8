/*
 * Checks which copies of libcrypto and libssl the loader picks. Place lays out links in a scratch
 * directory, Load runs the program test_ssl_loader on them, and its output shows the choice. The
 * last two tests stay with the wrapped functions themselves: called before start-up they must end
 * the process with a message, and after it each name on the list must have a function.
 */
#include <dlfcn.h>

#include <filesystem>

#include <gmock/gmock.h>

#include <tavrik/lib/ssl.h>
#include <tavrik/lib/sslWrapper.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/ssl/start.h"

namespace Tavrik::Lib {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// The dynamic loader reads its path when a process starts, so another program does the loading.
class NativeSslLoader : public testing::Test {
protected:
   // The libraries loaded here provide the real files: LibraryOf needs BIO_newFn and SSL_newFn to
   // be set.
   NativeSslLoader() { EnsureSslStarted(); }

   // The path of a file that lies beside this test's own program.
   static fs::path Built(std::string const& name) {
      return fs::read_symlink("/proc/self/exe").replace_filename(name);
   }

   // Asks the dynamic loader which file the address came from, so BIO_newFn yields the path of the
   // libcrypto in use.
   template <class Function>
   static fs::path LibraryOf(Function* function) {
      Dl_info info;
      dladdr(reinterpret_cast<void*>(function), &info);
      return info.dli_fname;
   }

   // Returns the line by which Load shows that this copy was used.
   std::string Place(fs::path const& library, std::string const& as) {
      fs::path const path = _scratch / as;
      fs::create_directories(path.parent_path());
      fs::create_symlink(library, path);
      return "from " + path.string() + "\n";
   }

   std::string Load(bool useSystem, bool versionCheck) {
      // The arguments are the directory for our own copies and the two switches as 1 or 0. Only
      // $PWD/system is put on the search path, so an old library placed there is found before the
      // machine's.
      std::string const command = "cd " + _scratch.Path() + " && LD_LIBRARY_PATH=$PWD/system " +
                                  Built("test_ssl_loader").string() + " " + _scratch / "own" +
                                  (useSystem ? " 1" : " 0") + (versionCheck ? " 1" : " 0") +
                                  " >output 2>&1";
      // The exit status is dropped because some tests expect the load to fail; the output tells
      // enough.
      std::ignore = std::system(command.c_str());
      return _scratch.Read("output");
   }

   ScratchDirectory _scratch;
};

TEST_F(NativeSslLoader, OldSystemLibraryGivesWayToOurOwn) {
   Place(Built("libtest_old_crypto.so"), "system/libcrypto.so.3");
   auto const crypto = Place(LibraryOf(BIO_newFn), "own/lib/libcrypto.so.3");
   auto const ssl = Place(LibraryOf(SSL_newFn), "own/libssl.so.3");
   // Comparing the whole output shows also that nothing else was opened or reported.
   EXPECT_EQ(Load(true, true),
             "System libcrypto.so.3 library is older than our library (10101000 < 30000000)\n\n" +
                crypto + ssl);
   EXPECT_THAT(Load(true, false), HasSubstr("Using system libcrypto, version 10101000\n"));
}

TEST_F(NativeSslLoader, SystemLibraryWithoutVersionCountsAsOld) {
   // The C++ runtime under a false name: it opens well but has neither of the version functions.
   Place(LibraryOf(&std::terminate), "system/libcrypto.so.3");
   EXPECT_THAT(Load(true, true), HasSubstr("(FFFFFFFF < 30000000)"));
}

TEST_F(NativeSslLoader, SearchesSystemThenDirectoryThenBesideTheProgram) {
   // Nothing has been placed yet, so the search gets as far as the program's own directory and
   // names it in the error.
   EXPECT_THAT(Load(false, true), HasSubstr("SSLLoadSharedLibrary: Failed to load library " +
                                            Built("libcrypto.so.3").string() + ":"));

   std::string const architecture = sizeof(void*) == 4 ? "-i386" : "-x86_64";
   auto const crypto =
      Place(LibraryOf(BIO_newFn), "own/lib/libcrypto.so.3" + architecture + "/libcrypto.so.3");
   // This copy and the last one must lose to those found earlier, so their lines are not kept.
   Place(LibraryOf(BIO_newFn), "own/lib/libcrypto.so.3/libcrypto.so.3");
   auto const ssl = Place(LibraryOf(SSL_newFn), "own/lib/libssl.so.3/libssl.so.3");
   Place(LibraryOf(SSL_newFn), "own/libssl.so.3");
   EXPECT_EQ(Load(false, true), crypto + ssl);
   // With the system allowed, the same copies in the scratch directory must be left alone.
   EXPECT_THAT(Load(true, true), Not(HasSubstr(_scratch.Path())));
}

TEST(NativeSslShims, EndTheProcessBeforeStartUp) {
   // This style starts the program again for each death test, so the child has not been through
   // start-up, whatever ran before in this process.
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   EXPECT_DEATH(__wrap_SSL_new(nullptr), "SSL wrapper: invoked uninitialized function SSL_new!");
   EXPECT_DEATH(__wrap_SSLv23_method(), "uninitialized function SSLv23_method!");
   EXPECT_DEATH(SSL_ConnectAndVerify(SSL_New(-1, false), nullptr), "ASSERT .* bugNr=37562");
}

// A name in the wrong library would show only when somebody calls it.
TEST(WordSizeSslShims, AllHaveAFunction) {
   EnsureSslStarted();
   std::string empty;
// Gathers the names of empty slots, so that one failure lists them all.
#define NOTE(library, Result, name, ...) empty += name##Fn ? "" : #name " ";
#define NOTE_REPLACED(library, replacement, Result, name, ...) empty += name##Fn ? "" : #name " ";
   TAVRIK_OPENSSL_FUNCTIONS(NOTE, NOTE_REPLACED)
   EXPECT_EQ(empty, "");

   // A method that OpenSSL no longer has yields null instead of ending the process.
   EXPECT_EQ(__wrap_SSLv2_method(), nullptr);
   EXPECT_EQ(__wrap_EVP_MD_size(__wrap_EVP_sha256()), 32);
   if (!__wrap_OSSL_PROVIDER_available(nullptr, "fips")) {
      // Without the provider the switch must report failure and the mode must stay off.
      EXPECT_EQ(__wrap_FIPS_mode_set(1), 0);
      EXPECT_EQ(__wrap_FIPS_mode(), 0);
   }
}

}
}
