#pragma once

namespace Tavrik::Lib {

inline constexpr char kSslLibraryDirectory[] = "/usr/lib/zarvel";

// SSL_InitEx with the system's libraries allowed, but the paths that the host gave to SSL_SetCerts
// stay. One atomic read once started. Any thread.
void EnsureSslStarted(char const* libraryDirectory = kSslLibraryDirectory,
                      bool versionCheck = true);

// How the library's own code starts OpenSSL, in the middle of some operation: that one fails, and
// not the process, while there is no descriptor left to load it with. False after a warning; the
// next call tries again.
bool TryToStartSsl();

bool IsSslStarted();

// What SSLLoadSharedLibrary does. Throws std::runtime_error.
void LoadSslLibraries(char const* directory, bool useSystemLibraries, bool versionCheck);

}
