#pragma once

#include <string>
#include <vector>

#include <tavrik/crypto/readWrite.h>
#include <tavrik/ssl/sslContext.h>

#include "lib/ssl/testCertificate.h"

// For tests of TLS and of what runs over it. They need an application.
namespace Tavrik::Ssl {

inline unsigned char const* BytesOf(std::string const& text) {
   return reinterpret_cast<unsigned char const*>(text.data());
}

inline Ref<Crypto::CertificateImpl> ToCertificate(Lib::TestCertificate const& certificate) {
   std::string const der = certificate.Der();
   return MakeRef<Crypto::CertificateImpl>(BytesOf(der), int(der.size()));
}

// A store that shows `own`, unless that is null.
inline Ref<Crypto::KeyStore> TestKeyStore(Lib::TestCertificate const* own,
                                          std::vector<Lib::TestCertificate> const& trusted = {}) {
   Ref<Crypto::PrivateKey> key;
   Ref<Crypto::Certificate> certificate;
   if (own) {
      std::string const der = own->KeyDer();
      Crypto::CreatePrivateKey(BytesOf(der), int(der.size()), key);
      certificate = ToCertificate(*own);
   }
   RefList<Crypto::Certificate> list;
   for (auto const& authority : trusted) list.push_back(ToCertificate(authority));
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), list, store);
   return store;
}

inline Ref<SSLContext> TestContext(Ref<Crypto::KeyStore> const& store,
                                   bool requestClientCert = false,
                                   SupportedVersion version = SSLv23) {
   InitSSL("");
   Ref<SSLContext> context;
   CreateSSLContext(store.Get(), version, requestClientCert, context);
   return context;
}

// Shows a self-signed certificate for "localhost".
inline Ref<SSLContext> TestServerContext() {
   Lib::TestCertificate const own = Lib::TestCertificate::Localhost();
   return TestContext(TestKeyStore(&own));
}

// One end made of bare OpenSSL, on a descriptor that blocks and isn't its own. It checks nothing.
class BarePeer {
public:
   explicit BarePeer(int descriptor, SSL_CTX* context = nullptr) {
      Lib::EnsureSslStarted();
      static SSL_CTX* const plain = __wrap_SSL_CTX_new(__wrap_TLS_method());
      _ssl.reset(__wrap_SSL_new(context ? context : plain));
      __wrap_SSL_set_fd(Get(), descriptor);
   }

   SSL* Get() const { return _ssl.get(); }
   void LimitVersion(int version) {
      __wrap_SSL_ctrl(Get(), SSL_CTRL_SET_MAX_PROTO_VERSION, version, nullptr);
   }
   bool Connect() { return __wrap_SSL_connect(Get()) == 1; }
   bool Accept() { return __wrap_SSL_accept(Get()) == 1; }

   bool Write(std::string const& text) {
      return __wrap_SSL_write(Get(), text.data(), int(text.size())) > 0;
   }
   // What `action` would send, for the test to send as it likes.
   template <class Action>
   std::string Capture(Action const& action) {
      int const descriptor = TEST_OPENSSL(SSL_get_fd)(Get());
      BIO* const memory = __wrap_BIO_new(__wrap_BIO_s_mem());
      TEST_OPENSSL(SSL_set0_wbio)(Get(), memory);
      action();
      char* data;
      long const size = __wrap_BIO_ctrl(memory, BIO_CTRL_INFO, 0, &data);
      std::string const records(data, size);
      TEST_OPENSSL(SSL_set0_wbio)(Get(), __wrap_BIO_new_socket(descriptor, BIO_NOCLOSE));
      return records;
   }
   std::string Encrypt(std::string const& text) {
      return Capture([&] { Write(text); });
   }

   // One record; empty at the end.
   std::string Read() {
      char buffer[16384];
      return {buffer, size_t(std::max(0, __wrap_SSL_read(Get(), buffer, sizeof(buffer))))};
   }
   std::string ReadToEnd() {
      std::string all;
      for (std::string more; !(more = Read()).empty();) all += more;
      return all;
   }

private:
   Lib::Owned<SSL> _ssl;
};

}
