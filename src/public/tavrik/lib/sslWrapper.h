#pragma once

#include <openssl/aes.h>
#include <openssl/des.h>
#include <openssl/err.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/provider.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <tavrik/lib/basicTypes.h>
#include <tavrik/lib/sslFunctions.h>

// OpenSSL is loaded at run time and never linked. For each function in <tavrik/lib/sslFunctions.h>,
// such as SSL_new, there is
//
//    SSL_newFn         its slot: null until the libraries are loaded, or when they lack it
//    __wrap_SSL_new    its shim: calls the slot, and ends the process when that is null
//
// SSL_Init (<tavrik/lib/ssl.h>) makes them usable, on any thread. OpenSSL's macros, such as
// SSL_CTX_set_mode, call it directly and don't link: use the shim of the function behind them.
extern "C" {

#define TAVRIK_DECLARE(library, Result, name, ...)    \
   TAVRIK_API extern Result (*name##Fn)(__VA_ARGS__); \
   TAVRIK_API Result __wrap_##name(__VA_ARGS__);
#define TAVRIK_DECLARE_REPLACED(library, replacement, Result, name, ...) \
   TAVRIK_API extern Result (*name##Fn)(__VA_ARGS__);                    \
   TAVRIK_API Result __wrap_##name(__VA_ARGS__);
TAVRIK_OPENSSL_FUNCTIONS(TAVRIK_DECLARE, TAVRIK_DECLARE_REPLACED)
#undef TAVRIK_DECLARE
#undef TAVRIK_DECLARE_REPLACED

// Opens libcrypto.so.3 and libssl.so.3 for good and fills the slots; the first step of SSL_Init.
// Each library comes from the first of these places that has it:
//
//  1. the system, if allowed. When its libcrypto is missing, or with `versionCheck` older than 3.0,
//     its libssl isn't tried either.
//  2. `directory`, unless null: lib/NAME-x86_64/NAME (or -i386), lib/NAME/NAME, lib/NAME, NAME
//  3. the program's directory. Failing there ends the process.
TAVRIK_API void SSLLoadSharedLibrary(char const* directory, Bool useSystemLibraries,
                                     Bool versionCheck);

// Empties the calling thread's queue of OpenSSL errors into warnings.
TAVRIK_API void SSLPrintErrors();
}
