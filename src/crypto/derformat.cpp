#include <tavrik/assert.h>

#include "crypto/fileForms.h"

namespace Tavrik::Crypto {

void PrivateKeyReadWriteDERFileImpl::Read(std::string const&, std::string const&, PrivateKeyImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void PrivateKeyReadWriteDERFileImpl::Write(std::string const&, std::string const&,
                                           PrivateKeyImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void CertificateReadWriteDERFileImpl::Read(std::string const&, std::string const&,
                                           CertificateImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void CertificateReadWriteDERFileImpl::Write(std::string const&, std::string const&,
                                            CertificateImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void TrustedCertificatesReadWriteDERFileImpl::Read(std::string const&, std::string const&,
                                                   TrustedCertificatesImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void TrustedCertificatesReadWriteDERFileImpl::Write(std::string const&, std::string const&,
                                                    TrustedCertificatesImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

}
