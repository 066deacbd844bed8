#pragma once

#include <string>

#include <tavrik/crypto/readWrite.h>

#include "lib/misc/secret.h"
#include "lib/ssl/owned.h"

// Between our blobs and OpenSSL's objects.
namespace Tavrik::Crypto {

std::string ErrorText(unsigned long code);
// The oldest error of the calling thread. The later ones only repeat it, and go too: they would be
// taken for the cause of the next failure.
std::string TakeErrorText();
[[noreturn]] void ThrowOpenSslError();

// Null when the bytes are no certificate.
Lib::Owned<X509> DecodeCertificate(Blob& blob);

// With one of OpenSSL's i2d functions.
template <class T>
Lib::Secret Encode(int (*encode)(T const*, unsigned char**), T const* object) {
   int const length = encode(object, nullptr);
   if (length <= 0) ThrowOpenSslError();
   Lib::Secret der{size_t(length)};
   unsigned char* out = der.data();
   if (encode(object, &out) != length) ThrowOpenSslError();
   return der;
}

inline Ref<BlobImpl> MakeBlob(Lib::Secret const& bytes) {
   return MakeRef<BlobImpl>(bytes.data(), int(bytes.size()));
}

}
