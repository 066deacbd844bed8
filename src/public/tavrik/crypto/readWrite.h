#pragma once

#include <memory>
#include <string>

#include <tavrik/crypto/certificate.h>
#include <tavrik/crypto/key.h>

struct x509_st;

// The parts of a key store one by one, and the file forms that they come in. Nobody else may use an
// object while it is being filled. Load and Save use the key-store file, as KeyStore does.
namespace Tavrik::Crypto {

// Has a copy of the bytes, and wipes it in the end.
class TAVRIK_API BlobImpl : public Blob, public ObjectImpl {
public:
   BlobImpl() = default;
   BlobImpl(unsigned char const* data, int length);
   explicit BlobImpl(Blob* other);
   explicit BlobImpl(x509_st* certificate);
   ~BlobImpl() override;

   unsigned char const* GetData() override { return _data.get(); }
   int GetDataLen() override { return _length; }

private:
   std::unique_ptr<unsigned char[]> _data;
   int _length = 0;
};

class TAVRIK_API PrivateKeyImpl : public ObjectImpl, public virtual PrivateKey {
public:
   PrivateKeyImpl() = default;
   explicit PrivateKeyImpl(PrivateKey* other);

   Blob* GetBlob() override { return _blob.Get(); }
   void SetBlob(Blob* blob) { _blob.Reset(blob); }

   void Load(std::string const& path);
   void LoadPEMPrivateKey(std::string const& path, std::string const& password);
   void Save(std::string const& path);

private:
   Ref<Blob> _blob;
};

class TAVRIK_API PublicKeyImpl : public ObjectImpl, public virtual PublicKey {
public:
   PublicKeyImpl() = default;
   explicit PublicKeyImpl(PublicKey* other);  // without the PEM text

   Blob* GetBlob() override { return _blob.Get(); }
   std::string GetPEMPublicKey() override { return _pemText; }
   void SetBlob(Blob* blob) { _blob.Reset(blob); }

   void LoadPEMPublicKey(std::string const& path, std::string const& password);

private:
   Ref<Blob> _blob;
   std::string _pemText;
};

class TAVRIK_API CertificateImpl : public ObjectImpl, public virtual Certificate {
public:
   CertificateImpl() = default;
   CertificateImpl(unsigned char const* data, int length);
   explicit CertificateImpl(Certificate* other);  // without the parent
   ~CertificateImpl() override;

   Certificate* GetParent() override { return _parent.Get(); }
   Blob* GetBlob() override { return _blob.Get(); }
   std::string GetSSLThumbprint() override;
   void SetParent(Certificate* parent) { _parent.Reset(parent); }
   void SetBlob(Blob* blob) { _blob.Reset(blob); }

   // With the parents.
   void Load(std::string const& path);
   void LoadPEMCertificate(std::string const& path, std::string const& password);
   void Save(std::string const& path);

private:
   Ref<Certificate> _parent;
   Ref<Blob> _blob;
};

// Each entry is the first certificate of a chain. Loading appends; a PEM file is one entry.
class TAVRIK_API TrustedCertificatesImpl : public ObjectImpl {
public:
   TrustedCertificatesImpl() = default;
   explicit TrustedCertificatesImpl(RefList<Certificate> const& list) : _list(list) {}

   void SetCert(Certificate* certificate) { _list.emplace_back(certificate); }
   RefList<Certificate> GetCertList() const { return _list; }

   void Load(std::string const& path);
   void LoadPEMTrustedCertificates(std::string const& path, std::string const& password);
   void Save(std::string const& path);

private:
   RefList<Certificate> _list;
};

// Calling what a form can't do ends the process.
enum _ReadWriteType : int {
   READWRITE_PEM_FILE = 0,  // reads only
   READWRITE_DER_FILE = 1,  // neither reads nor writes
   READWRITE_RESERVED = 2,  // can't even be made
   READWRITE_KEYSTORE = 3   // has no use for a password
};

class TAVRIK_API PrivateKeyReadWrite : public virtual Object {
public:
   virtual void Read(std::string const& path, std::string const& password, PrivateKeyImpl* key) = 0;
   virtual void Write(std::string const& path, std::string const& password,
                      PrivateKeyImpl* key) = 0;
};

class TAVRIK_API CertificateReadWrite : public virtual Object {
public:
   virtual void Read(std::string const& path, std::string const& password,
                     CertificateImpl* certificate) = 0;
   virtual void Write(std::string const& path, std::string const& password,
                      CertificateImpl* certificate) = 0;
};

class TAVRIK_API TrustedCertificatesReadWrite : public virtual Object {
public:
   virtual void Read(std::string const& path, std::string const& password,
                     TrustedCertificatesImpl* list) = 0;
   virtual void Write(std::string const& path, std::string const& password,
                      TrustedCertificatesImpl* list) = 0;
};

// An unknown type leaves `out` alone.
TAVRIK_API void CreatePrivateKeyReadWrite(_ReadWriteType type, Ref<PrivateKeyReadWrite>& out);
TAVRIK_API void CreateCertificateReadWrite(_ReadWriteType type, Ref<CertificateReadWrite>& out);
TAVRIK_API void CreateTrustedCertificatesReadWrite(_ReadWriteType type,
                                                   Ref<TrustedCertificatesReadWrite>& out);

}
