#pragma once

#include <string>

#include <tavrik/crypto/certificate.h>
#include <tavrik/crypto/key.h>

namespace Tavrik::Crypto {

// Any other value ends the process.
enum KeystoreFormat : int {
   KEYSTORE_FILE = 1  // the library's own, not encrypted: docs/tls.md
};

// Who one end of a TLS connection is, and whom it trusts. Never changes.
class TAVRIK_API KeyStore : public virtual Object {
public:
   // Both are null in a store that was made without them, and have no bytes in one whose file lacks
   // them.
   virtual PrivateKey* GetPrivateKey() = 0;
   virtual Certificate* GetCertificate() = 0;
   // Their parents are trusted too.
   virtual RefList<Certificate> GetTrustedCertificates() = 0;
   // The file has to exist, and may be empty. What the store has takes the place of the same parts
   // in the file, all at once or not at all; everything else there stays. The file stays its
   // owner's, as far as the caller may give it to him, and afterwards only he may read it.
   virtual void Save(std::string const& path, KeystoreFormat format) = 0;
};

// Throws what the file layer throws; FileFormatException or InvalidArgumentException for a damaged
// file.
TAVRIK_API void CreateKeyStore(std::string const& path, KeystoreFormat format, Ref<KeyStore>& out);
// Key and certificate are both null or neither is, else InvalidArgumentException. They are copied,
// the certificate without its parents: a context finds the chain to send among the trusted ones.
TAVRIK_API void CreateKeyStore(PrivateKey* key, Certificate* certificate,
                               RefList<Certificate> const& trusted, Ref<KeyStore>& out);

}
