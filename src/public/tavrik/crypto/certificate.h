#pragma once

#include <string>

#include <tavrik/crypto/blob.h>
#include <tavrik/ref.h>

namespace Tavrik::Crypto {

class TAVRIK_API Certificate : public virtual Object {
public:
   // The certificate that followed this one in its source, usually its issuer's; or null.
   virtual Certificate* GetParent() = 0;
   // DER; null when it has no bytes.
   virtual Blob* GetBlob() = 0;
   // The SHA-1 digest as 20 upper-case pairs, "0A:BC:...". Throws CryptoException when the bytes
   // are no certificate.
   virtual std::string GetSSLThumbprint() = 0;
};

// Copies the bytes and doesn't look at them.
TAVRIK_API void CreateCertificate(unsigned char const* data, int length, Ref<Certificate>& out);
// The first certificate of a PEM file; each further one is the parent of the one before. A damaged
// block ends the chain. Throws CryptoException when there is none.
TAVRIK_API void CreateCertificate(std::string const& path, std::string const& password,
                                  Ref<Certificate>& out);

}
