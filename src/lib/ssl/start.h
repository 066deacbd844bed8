#pragma once

namespace Tavrik::Lib {

inline constexpr char kSslLibraryDirectory[] = "/usr/lib/zarvel";

// How the library's own code starts OpenSSL: SSL_InitEx with the system's libraries allowed, but
// the paths that the host gave to SSL_SetCerts stay. One atomic read once started. Any thread.
void EnsureSslStarted(char const* libraryDirectory = kSslLibraryDirectory,
                      bool versionCheck = true);

bool IsSslStarted();

}
