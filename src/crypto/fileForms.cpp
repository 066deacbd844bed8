/*
 * Turns a _ReadWriteType value into the object that reads and writes a private key, a certificate
 * or a trusted list in that form. The three public functions differ just in the classes they hand
 * to CreateForm, which makes the choice.
 */
#include "crypto/fileForms.h"

#include <tavrik/assert.h>

namespace Tavrik::Crypto {

// Interface is deduced from out, so callers name just the three classes. A type that matches none
// of the tests leaves out as it was.
template <class Pem, class Der, class Keystore, class Interface>
static void CreateForm(_ReadWriteType type, Ref<Interface>& out) {
   if (type == READWRITE_PEM_FILE) out = MakeRef<Pem>();
   if (type == READWRITE_DER_FILE) out = MakeRef<Der>();
   if (type == READWRITE_RESERVED) TAVRIK_NOT_IMPLEMENTED();
   if (type == READWRITE_KEYSTORE) out = MakeRef<Keystore>();
}

void CreatePrivateKeyReadWrite(_ReadWriteType type, Ref<PrivateKeyReadWrite>& out) {
   CreateForm<PrivateKeyReadWritePEMFileImpl, PrivateKeyReadWriteDERFileImpl,
              PrivateKeyReadWriteKeystoreImpl>(type, out);
}

void CreateCertificateReadWrite(_ReadWriteType type, Ref<CertificateReadWrite>& out) {
   CreateForm<CertificateReadWritePEMFileImpl, CertificateReadWriteDERFileImpl,
              CertificateReadWriteKeystoreImpl>(type, out);
}

void CreateTrustedCertificatesReadWrite(_ReadWriteType type,
                                        Ref<TrustedCertificatesReadWrite>& out) {
   CreateForm<TrustedCertificatesReadWritePEMFileImpl, TrustedCertificatesReadWriteDERFileImpl,
              TrustedCertificatesReadWriteKeystoreImpl>(type, out);
}

}
