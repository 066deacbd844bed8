/*
 * Declares a reader and writer class for each pairing of a part (private key, certificate, trusted
 * list) with a form (PEM, DER, keystore), all from one macro. Read fills an object that the caller
 * already has instead of returning a new one, and Write takes the same kind of object as its
 * source.
 */
#pragma once

#include <tavrik/crypto/readWrite.h>

namespace Tavrik::Crypto {

/* Part has to be the parameter type of Interface's own Read and Write, or the overrides don't
   compile. The body ends without a semicolon because each use supplies one. */
#define TAVRIK_FILE_FORM(Class, Interface, Part)                                             \
   class Class : public ObjectImpl, public virtual Interface {                               \
   public:                                                                                   \
      void Read(std::string const& path, std::string const& password, Part* part) override;  \
      void Write(std::string const& path, std::string const& password, Part* part) override; \
   }

TAVRIK_FILE_FORM(PrivateKeyReadWritePEMFileImpl, PrivateKeyReadWrite, PrivateKeyImpl);
TAVRIK_FILE_FORM(PrivateKeyReadWriteDERFileImpl, PrivateKeyReadWrite, PrivateKeyImpl);
TAVRIK_FILE_FORM(PrivateKeyReadWriteKeystoreImpl, PrivateKeyReadWrite, PrivateKeyImpl);
TAVRIK_FILE_FORM(CertificateReadWritePEMFileImpl, CertificateReadWrite, CertificateImpl);
TAVRIK_FILE_FORM(CertificateReadWriteDERFileImpl, CertificateReadWrite, CertificateImpl);
TAVRIK_FILE_FORM(CertificateReadWriteKeystoreImpl, CertificateReadWrite, CertificateImpl);
TAVRIK_FILE_FORM(TrustedCertificatesReadWritePEMFileImpl, TrustedCertificatesReadWrite,
                 TrustedCertificatesImpl);
TAVRIK_FILE_FORM(TrustedCertificatesReadWriteDERFileImpl, TrustedCertificatesReadWrite,
                 TrustedCertificatesImpl);
TAVRIK_FILE_FORM(TrustedCertificatesReadWriteKeystoreImpl, TrustedCertificatesReadWrite,
                 TrustedCertificatesImpl);

#undef TAVRIK_FILE_FORM

}
