// For tests: loads OpenSSL in a process that hasn't yet, and says where it came from.
//
//    test_ssl_loader DIRECTORY USE_SYSTEM VERSION_CHECK      the last two are 0 or 1

#include <dlfcn.h>

#include <cstdio>

#include <tavrik/lib/sslWrapper.h>

int main(int, char** arguments) {
   SSLLoadSharedLibrary(arguments[1], *arguments[2] == '1', *arguments[3] == '1');
   Dl_info info;
   if (dladdr(reinterpret_cast<void*>(BIO_newFn), &info)) std::printf("from %s\n", info.dli_fname);
   if (dladdr(reinterpret_cast<void*>(SSL_newFn), &info)) std::printf("from %s\n", info.dli_fname);
}
