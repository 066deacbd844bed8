/*
 * Implements the objects that carry key and certificate bytes. A blob owns a copy of its bytes,
 * and keys and certificates hold a blob that may be null until something is loaded. Load and Save
 * hand the object to the keystore form and the LoadPEM methods hand it to the PEM form, which fill
 * it through its setters. The Create functions build a part, load it and only then assign it to
 * out, so a failure leaves out unchanged.
 */
#include <algorithm>

#include <tavrik/assert.h>

#include "crypto/der.h"
#include "crypto/fileForms.h"
#include "lib/ssl/certificate.h"

// Blobs, keys, certificates and lists of them.
namespace Tavrik::Crypto {

BlobImpl::BlobImpl(unsigned char const* data, int length) : _length(length) {
   // Checked before the allocation, where a negative length would turn into a huge unsigned one.
   // Zero is allowed and gives a blob without bytes, which is not the same as a null blob.
   if (length < 0) throw InvalidArgumentException();
   _data = std::make_unique_for_overwrite<unsigned char[]>(length);
   std::copy_n(data, length, _data.get());
}

BlobImpl::BlobImpl(Blob* other) : BlobImpl(other->GetData(), other->GetDataLen()) {}

// The AUX encoding also carries the trust settings that OpenSSL may have attached to a
// certificate; without any it is the plain DER. The temporary blob lives until its bytes are
// copied.
BlobImpl::BlobImpl(X509* certificate)
   : BlobImpl(MakeBlob(Encode(__wrap_i2d_X509_AUX, certificate)).Get()) {}

BlobImpl::~BlobImpl() {
   // Runs before _data frees the memory, since the bytes may be a private key.
   Lib::Wipe(_data.get(), _length);
}

// A part without bytes gives a copy without bytes. Otherwise the bytes are duplicated, so neither
// part depends on the other.
static Ref<Blob> Copy(Blob* blob) {
   return blob ? MakeRef<BlobImpl>(blob) : nullptr;
}

PrivateKeyImpl::PrivateKeyImpl(PrivateKey* other) : _blob(Copy(other->GetBlob())) {}

void PrivateKeyImpl::Load(std::string const& path) {
   PrivateKeyReadWriteKeystoreImpl().Read(path, "", this);
}

void PrivateKeyImpl::LoadPEMPrivateKey(std::string const& path, std::string const& password) {
   PrivateKeyReadWritePEMFileImpl().Read(path, password, this);
}

void PrivateKeyImpl::Save(std::string const& path) {
   PrivateKeyReadWriteKeystoreImpl().Write(path, "", this);
}

void CreatePrivateKey(unsigned char const* data, int length, Ref<PrivateKey>& out) {
   auto const key = MakeRef<PrivateKeyImpl>();
   // The bytes are copied, not decoded, so whether they form a key doesn't show here.
   key->SetBlob(MakeRef<BlobImpl>(data, length).Get());
   out = key;
}

void CreatePrivateKey(std::string const& path, std::string const& password, Ref<PrivateKey>& out) {
   auto const key = MakeRef<PrivateKeyImpl>();
   key->LoadPEMPrivateKey(path, password);
   out = key;
}

PublicKeyImpl::PublicKeyImpl(PublicKey* other) {
   TAVRIK_ASSERT_TEXT(other, "key != __null");
   _blob = Copy(other->GetBlob());
}

void CreatePublicKey(unsigned char const* data, int length, Ref<PublicKey>& out) {
   auto const key = MakeRef<PublicKeyImpl>();
   key->SetBlob(MakeRef<BlobImpl>(data, length).Get());
   out = key;
}

// The file has to hold a certificate, because LoadPEMPublicKey takes the key out of one; a bare
// public key isn't read.
void CreatePublicKey(std::string const& path, std::string const& password, Ref<PublicKey>& out) {
   auto const key = MakeRef<PublicKeyImpl>();
   key->LoadPEMPublicKey(path, password);
   out = key;
}

CertificateImpl::CertificateImpl(unsigned char const* data, int length)
   : _blob(MakeRef<BlobImpl>(data, length)) {}

// Copies the bytes but not the parent, so the copy of a leaf stands without its chain.
CertificateImpl::CertificateImpl(Certificate* other) : _blob(Copy(other->GetBlob())) {}

// One by one: a file decides how long a chain is, and must not decide how deep the stack gets.
CertificateImpl::~CertificateImpl() {
   // With parents A and then B, B is first taken out of A and then replaces A in _parent. A is
   // destroyed with no parent of its own, so its destructor has nothing to descend into.
   while (auto* const parent = dynamic_cast<CertificateImpl*>(_parent.Get())) {
      // Someone else holds this parent too, and taking its own parent away would cut their chain.
      if (parent->_refCount.Read() > 1) break;
      _parent = std::exchange(parent->_parent, nullptr);
   }
}

std::string CertificateImpl::GetSSLThumbprint() {
   if (!_blob) throw CryptoException("Certificate data is not set");
   // Decoding happens here and not when the bytes are set, so bytes that are no certificate first
   // fail at this call.
   Lib::Owned<X509> const decoded = DecodeCertificate(*_blob);
   std::string const thumbprint = decoded ? Lib::ThumbprintOf(decoded.get()) : "";
   if (thumbprint.empty()) ThrowOpenSslError();
   return thumbprint;
}

void CertificateImpl::Load(std::string const& path) {
   CertificateReadWriteKeystoreImpl().Read(path, "", this);
}

void CertificateImpl::LoadPEMCertificate(std::string const& path, std::string const& password) {
   CertificateReadWritePEMFileImpl().Read(path, password, this);
}

void CertificateImpl::Save(std::string const& path) {
   CertificateReadWriteKeystoreImpl().Write(path, "", this);
}

void CreateCertificate(unsigned char const* data, int length, Ref<Certificate>& out) {
   out = MakeRef<CertificateImpl>(data, length);
}

void CreateCertificate(std::string const& path, std::string const& password,
                       Ref<Certificate>& out) {
   auto const certificate = MakeRef<CertificateImpl>();
   certificate->LoadPEMCertificate(path, password);
   out = certificate;
}

void TrustedCertificatesImpl::Load(std::string const& path) {
   TrustedCertificatesReadWriteKeystoreImpl().Read(path, "", this);
}

// The whole file becomes a single entry of the list: its first certificate, with the following
// ones as parents.
void TrustedCertificatesImpl::LoadPEMTrustedCertificates(std::string const& path,
                                                         std::string const& password) {
   TrustedCertificatesReadWritePEMFileImpl().Read(path, password, this);
}

void TrustedCertificatesImpl::Save(std::string const& path) {
   TrustedCertificatesReadWriteKeystoreImpl().Write(path, "", this);
}

}
