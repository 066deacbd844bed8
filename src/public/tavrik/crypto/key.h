#pragma once

#include <string>

#include <tavrik/crypto/blob.h>
#include <tavrik/ref.h>

namespace Tavrik::Crypto {

class TAVRIK_API PrivateKey : public virtual Object {
public:
   // DER in the form of the key's own type: PKCS #1 for RSA. Null when it has no bytes.
   virtual Blob* GetBlob() = 0;
};

class TAVRIK_API PublicKey : public virtual Object {
public:
   // DER in the form of the key's own type: PKCS #1 for RSA.
   virtual Blob* GetBlob() = 0;
   // The "PUBLIC KEY" block; empty unless the key comes from a file.
   virtual std::string GetPEMPublicKey() = 0;
};

// These copy the bytes and don't look at them.
TAVRIK_API void CreatePrivateKey(unsigned char const* data, int length, Ref<PrivateKey>& out);
TAVRIK_API void CreatePublicKey(unsigned char const* data, int length, Ref<PublicKey>& out);

// The first private key of a PEM file. Only an encrypted one needs the password; nobody is ever
// asked for it. Throws CryptoException.
TAVRIK_API void CreatePrivateKey(std::string const& path, std::string const& password,
                                 Ref<PrivateKey>& out);
// The key of the first certificate in a PEM file. Throws CryptoException.
TAVRIK_API void CreatePublicKey(std::string const& path, std::string const& password,
                                Ref<PublicKey>& out);

}
