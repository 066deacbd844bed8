/*
 * Reads keys, certificates and chains from PEM files with OpenSSL and stores them in the parts as
 * DER. Each reader opens a BIO, lets OpenSSL decode the PEM text, encodes the result again and
 * sets it as the part's blob. The trusted list goes through CreateCertificate and so through the
 * certificate reader. Failures become CryptoExceptions with text from OpenSSL's error queue.
 */
#include <tavrik/assert.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemFactory.h>

#include "crypto/der.h"
#include "crypto/fileForms.h"

namespace Tavrik::Crypto {

using Lib::Owned;

static Owned<BIO> OpenPemFile(std::string const& path) {
   // The "e" makes the descriptor close on exec, so child programs don't inherit it.
   Owned<BIO> file(__wrap_BIO_new_file(path.c_str(), "re"));
   if (!file) throw CryptoException((TakeErrorText() + ":unable to load " + path).c_str());
   return file;
}

// Never null, or OpenSSL would ask on the terminal.
static void* PassPhrase(std::string const& password) {
   // Without a callback OpenSSL takes this argument as a NUL-terminated pass phrase. An empty
   // password is still a pointer, to an empty string, and so fails on a locked key instead of
   // prompting.
   return const_cast<char*>(password.c_str());
}

// Gives null at the end of the file as well as for a certificate that can't be read; the caller
// decides what that means.
static Owned<X509> ReadCertificate(BIO* file, std::string const& password) {
   return Owned<X509>(__wrap_PEM_read_bio_X509(file, nullptr, nullptr, PassPhrase(password)));
}

void PrivateKeyReadWritePEMFileImpl::Read(std::string const& path, std::string const& password,
                                          PrivateKeyImpl* key) {
   // The temporary BIO lives until the end of this statement, which is after the key has been
   // read.
   Owned<EVP_PKEY> const read(__wrap_PEM_read_bio_PrivateKey(OpenPemFile(path).get(), nullptr,
                                                             nullptr, PassPhrase(password)));
   if (!read) ThrowOpenSslError();
   key->SetBlob(MakeBlob(Encode(__wrap_i2d_PrivateKey, read.get())).Get());
}

void CertificateReadWritePEMFileImpl::Read(std::string const& path, std::string const& password,
                                           CertificateImpl* certificate) {
   Owned<BIO> const file = OpenPemFile(path);
   Owned<X509> read = ReadCertificate(file.get(), password);
   // The first certificate is required. Those after it are optional and become its parents.
   if (!read) ThrowOpenSslError();
   certificate->SetBlob(MakeRef<BlobImpl>(read.get()).Get());
   certificate->SetParent(nullptr);
   // Ends at the first certificate that can't be read, whatever the cause: with leaf, root, a
   // damaged one and another, the chain is leaf and root.
   while ((read = ReadCertificate(file.get(), password))) {
      Ref<CertificateImpl> const parent = MakeRef<CertificateImpl>();
      parent->SetBlob(MakeRef<BlobImpl>(read.get()).Get());
      certificate->SetParent(parent.Get());
      certificate = parent.Get();
   }
   TakeErrorText();  // the end of the chain is no failure
}

void TrustedCertificatesReadWritePEMFileImpl::Read(std::string const& path,
                                                   std::string const& password,
                                                   TrustedCertificatesImpl* list) {
   Ref<System::File> file;
   System::GetSystemFactory()->GetFile(path, file);
   // Checked here to give a message of its own, before the path is opened as a PEM file.
   if (file->IsDirectory())
      throw CryptoException(("A directory of certificates is not supported: " + path).c_str());
   Ref<Certificate> chain;
   CreateCertificate(file->GetAbsolutePath(), password, chain);
   list->SetCert(chain.Get());
}

void PublicKeyImpl::LoadPEMPublicKey(std::string const& path, std::string const& password) {
   Owned<X509> const certificate = ReadCertificate(OpenPemFile(path).get(), password);
   if (!certificate) ThrowOpenSslError();
   Owned<EVP_PKEY> const key(__wrap_X509_get_pubkey(certificate.get()));
   if (!key) ThrowOpenSslError();
   // The blob holds the bare key, while _pemText below holds the form that also names the
   // algorithm. The two aren't encodings of the same bytes.
   _blob = MakeBlob(Encode(__wrap_i2d_PublicKey, key.get()));

   Owned<BIO> const memory(__wrap_BIO_new(__wrap_BIO_s_mem()));
   if (!memory || !__wrap_PEM_write_bio_PUBKEY(memory.get(), key.get())) ThrowOpenSslError();
   char* text = nullptr;
   // text points into the BIO's own buffer and has no terminating NUL, so it is copied with its
   // length while memory still exists.
   long const length = __wrap_BIO_ctrl(memory.get(), BIO_CTRL_INFO, 0, &text);
   if (length <= 0) ThrowOpenSslError();
   _pemText.assign(text, length);
}

void PrivateKeyReadWritePEMFileImpl::Write(std::string const&, std::string const&,
                                           PrivateKeyImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void CertificateReadWritePEMFileImpl::Write(std::string const&, std::string const&,
                                            CertificateImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

void TrustedCertificatesReadWritePEMFileImpl::Write(std::string const&, std::string const&,
                                                    TrustedCertificatesImpl*) {
   TAVRIK_NOT_IMPLEMENTED();
}

}
