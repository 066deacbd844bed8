#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <tavrik/crypto/readWrite.h>

#include "lib/misc/secret.h"

namespace Tavrik::Crypto {

// A key-store file (docs/tls.md) in memory: read at once, so that its parts belong together, and
// replaced at once.
class KeystoreFile {
public:
   explicit KeystoreFile(std::string const& path);

   // A part that the file lacks is left alone.
   void Get(PrivateKeyImpl& key) const;
   void Get(CertificateImpl& certificate) const;
   void Get(TrustedCertificatesImpl& list) const;

   // A key or a certificate without bytes changes nothing.
   void Put(PrivateKeyImpl& key);
   void Put(CertificateImpl& certificate);
   void Put(TrustedCertificatesImpl& list);
   // Whatever interrupts this, the file has either its old contents or the new ones.
   void Save() const;

private:
   std::optional<std::string_view> ReadKeystoreSection(std::string_view tag) const;
   void WriteKeystoreSection(std::string_view tag, Lib::Secret const& payload);

   std::string const _path;
   Lib::Secret _contents;
};

}
