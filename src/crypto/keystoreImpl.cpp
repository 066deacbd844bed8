/*
 * Implements the store that joins a private key, its certificate and a list of trusted
 * certificates. It is filled either from a file by Load or from the caller's objects by the
 * constructor, and CreateKeyStore has one overload for each way. Reading and saving both go
 * through KeystoreFile.
 */
#include <tavrik/assert.h>
#include <tavrik/crypto/keyStore.h>

#include "crypto/keystoreFile.h"

namespace Tavrik::Crypto {

class KeyStoreImpl : public ObjectImpl, public virtual KeyStore {
public:
   KeyStoreImpl() = default;
   KeyStoreImpl(PrivateKey* key, Certificate* certificate, RefList<Certificate> const& trusted)
      : _trusted(MakeRef<TrustedCertificatesImpl>(trusted)) {
      // Key and certificate come together or not at all. Without them both members stay null, and
      // Save skips them.
      if (!key != !certificate) throw InvalidArgumentException("");
      if (!key) return;
      _key = MakeRef<PrivateKeyImpl>(key);
      _certificate = MakeRef<CertificateImpl>(certificate);
   }

   void Load(std::string const& path) {
      // A part that the file lacks stays an object without a blob, so after Load the getters
      // return no null pointers.
      _key = MakeRef<PrivateKeyImpl>();
      _certificate = MakeRef<CertificateImpl>();
      _trusted = MakeRef<TrustedCertificatesImpl>();
      KeystoreFile const file(path);
      file.Get(*_key);
      file.Get(*_certificate);
      file.Get(*_trusted);
   }

   PrivateKey* GetPrivateKey() override { return _key.Get(); }
   Certificate* GetCertificate() override { return _certificate.Get(); }
   RefList<Certificate> GetTrustedCertificates() override {
      if (!_trusted) throw NotInitializedException();
      return _trusted->GetCertList();
   }

   void Save(std::string const& path, KeystoreFormat format) override {
      if (format != KEYSTORE_FILE) TAVRIK_NOT_IMPLEMENTED();
      // Reads the target first, so sections that this store doesn't know are kept.
      KeystoreFile file(path);
      if (_key) file.Put(*_key);
      if (_certificate) file.Put(*_certificate);
      file.Put(*_trusted);
      file.Save();
   }

private:
   Ref<PrivateKeyImpl> _key;
   Ref<CertificateImpl> _certificate;
   Ref<TrustedCertificatesImpl> _trusted;
};

void CreateKeyStore(std::string const& path, KeystoreFormat format, Ref<KeyStore>& out) {
   if (format != KEYSTORE_FILE) TAVRIK_NOT_IMPLEMENTED();
   auto const store = MakeRef<KeyStoreImpl>();
   store->Load(path);
   // Assigned last: if Load throws, the caller's out is unchanged.
   out = store;
}

void CreateKeyStore(PrivateKey* key, Certificate* certificate, RefList<Certificate> const& trusted,
                    Ref<KeyStore>& out) {
   out = MakeRef<KeyStoreImpl>(key, certificate, trusted);
}

}
