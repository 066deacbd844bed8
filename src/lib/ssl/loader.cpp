/*
 * Opens libcrypto and libssl at run time and points the function pointers of the wrapper at what
 * they contain. LoadSslLibraries tries the system's copies if asked to, falls back on those
 * shipped with the program, and then resolves the names on TAVRIK_OPENSSL_FUNCTIONS. Where the
 * list gives a replacement, it stands in for a name that the library lacks. Several replacements
 * call other wrapped functions and so work only after the loading.
 */
#include <dlfcn.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <stdexcept>
#include <string>
#include <type_traits>

#include <tavrik/lib/log.h>
#include <tavrik/lib/sslWrapper.h>

#include "lib/misc/rootRights.h"
#include "lib/ssl/start.h"

using namespace Tavrik::Lib;

namespace {

constexpr char kCryptoName[] = "libcrypto.so.3";
constexpr char kSslName[] = "libssl.so.3";
constexpr char const* kArchitecture = sizeof(void*) == 4 ? "-i386" : "-x86_64";
constexpr unsigned long kLeastVersion = 0x30000000;
constexpr unsigned long kUnknownVersion = 0xFFFFFFFF;

// RTLD_GLOBAL offers the symbols to libraries opened later, which is why libcrypto is opened
// before libssl.
void* Open(std::string const& path) {
   return dlopen(path.c_str(), RTLD_LAZY | RTLD_GLOBAL);
}

// The type_identity keeps the replacement out of deduction, so that nullptr can be passed. A
// missing name without a replacement leaves the slot null.
template <class Function>
void Resolve(Function*& slot, void* library, char const* name,
             std::type_identity_t<Function*> replacement = nullptr) {
   auto const found = reinterpret_cast<Function*>(dlsym(library, name));
   // Drops the message about a missing name, so that a later dlerror speaks of its own failure.
   dlerror();
   slot = found ? found : replacement;
}

unsigned long VersionOf(void* crypto) {
   unsigned long (*version)();
   Resolve(version, crypto, "OpenSSL_version_num");
   // The name that the function had before OpenSSL 1.1.
   if (!version) Resolve(version, crypto, "SSLeay");
   return version ? version() : kUnknownVersion;
}

void* OpenSystemCrypto(bool versionCheck) {
   void* const crypto = Open(kCryptoName);
   if (!crypto) return nullptr;
   unsigned long const version = VersionOf(crypto);
   // The unknown version needs its own test: as the largest 32-bit value, 0xFFFFFFFF would pass
   // for newer than 0x30000000.
   if (versionCheck && (version == kUnknownVersion || version < kLeastVersion)) {
      // Closed before our own copy is opened, since its symbols are global.
      dlclose(crypto);
      Log("System %s library is older than our library (%lX < %lX)\n", kCryptoName, version,
          kLeastVersion);
      return nullptr;
   }
   Log("Using system libcrypto, version %lX\n", version);
   return crypto;
}

std::string SSLGetModulePath() {
   char path[PATH_MAX];
   ssize_t length;
   {
      // The rights last only for this block, around the one call that needs them.
      RootRights root;
      length = readlink("/proc/self/exe", path, sizeof path - 1);
   }
   if (length < 0) {
      throw std::runtime_error("SSLGetModulePath: readlink failed: " + std::to_string(errno));
   }
   // readlink writes no terminator, so the length has to go along.
   return std::string(path, length);
}

// Opens a copy that was shipped with the program.
void* SSLOpenLibrary(char const* directory, std::string const& name) {
   if (directory) {
      // For "/own" and libssl.so.3 on 64 bits this tries /own/lib/libssl.so.3-x86_64/libssl.so.3,
      // /own/lib/libssl.so.3/libssl.so.3, /own/lib/libssl.so.3 and /own/libssl.so.3, in that
      // order.
      for (std::string const& below : {"/lib/" + name + kArchitecture + "/", "/lib/" + name + "/",
                                       std::string("/lib/"), std::string("/")}) {
         if (void* library = Open(directory + below + name)) return library;
      }
   }
   std::string const program = SSLGetModulePath();
   // The + 1 keeps the slash: "/opt/bin/program" gives "/opt/bin/" and the name.
   std::string const path = program.substr(0, program.rfind('/') + 1) + name;
   void* const library = Open(path);
   if (!library) {
      throw std::runtime_error("SSLLoadSharedLibrary: Failed to load library " + path + ":" +
                               dlerror());
   }
   return library;
}

// The replacements that the list of functions names.

constexpr uint64_t kAllErrorTexts =
   OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS;
constexpr uint64_t kAllAlgorithms = OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS;

// The options are a template argument because a replacement must have the signature of the
// function it stands for, which leaves no room for them.
template <uint64_t options>
int InitSsl() {
   return __wrap_OPENSSL_init_ssl(options, nullptr);
}

template <uint64_t options>
int InitCrypto() {
   return __wrap_OPENSSL_init_crypto(options, nullptr);
}

int NewSslIndex(long number, void* pointer, CRYPTO_EX_new* create, CRYPTO_EX_dup* copy,
                CRYPTO_EX_free* destroy) {
   return __wrap_CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_SSL, number, pointer, create, copy,
                                         destroy);
}

template <class Method>
Method* Gone() {
   return nullptr;
}

int OneLock() {
   return 1;
}

template <class Callback>
void Ignore(Callback) {}

int FipsMode() {
   return __wrap_EVP_default_properties_is_fips_enabled(nullptr);
}

// Without the provider, switching on would succeed and leave no algorithm to use.
int SetFipsMode(int on) {
   if (on && !__wrap_OSSL_PROVIDER_available(nullptr, "fips")) return 0;
   return __wrap_EVP_default_properties_enable_fips(nullptr, on);
}

}

void Tavrik::Lib::LoadSslLibraries(char const* directory, bool useSystemLibraries,
                                   bool versionCheck) {
   void* crypto = useSystemLibraries ? OpenSystemCrypto(versionCheck) : nullptr;
   // The system's libssl is considered only beside the system's libcrypto; our own libcrypto gets
   // our own libssl.
   void* ssl = crypto ? Open(kSslName) : nullptr;
   if (!crypto) crypto = SSLOpenLibrary(directory, kCryptoName);
   if (!ssl) ssl = SSLOpenLibrary(directory, kSslName);

// The type in the list is not needed here, as the slot's own type decides the cast.
#define RESOLVE(library, Result, name, ...) Resolve(name##Fn, library, #name);
#define RESOLVE_OR_REPLACE(library, replacement, Result, name, ...) \
   Resolve(name##Fn, library, #name, replacement);
   TAVRIK_OPENSSL_FUNCTIONS(RESOLVE, RESOLVE_OR_REPLACE)
}

// Callers in C cannot catch exceptions, so a failed load ends in Panic here.
void SSLLoadSharedLibrary(char const* directory, Bool useSystemLibraries, Bool versionCheck) try {
   LoadSslLibraries(directory, useSystemLibraries, versionCheck);
} catch (std::runtime_error const& error) {
   Panic("%s\n", error.what());
}

void SSLPrintErrors() {
   // ERR_get_error also removes the entry, so the loop leaves the queue of this thread empty.
   while (unsigned long const code = __wrap_ERR_get_error()) {
      char text[256];
      __wrap_ERR_error_string_n(code, text, sizeof text);
      Warning("SSL Error: %s\n", text);
   }
}
