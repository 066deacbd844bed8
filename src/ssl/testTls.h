/*
 * Builds the TLS contexts that tests hand to their streams. A test certificate becomes DER text,
 * the DER becomes key and certificate objects, these go into a key store, and the store goes into
 * a context. TestContext calls InitSSL before it creates the context, so a test need not do so
 * first.
 */
#pragma once

#include <string>
#include <vector>

#include <tavrik/crypto/readWrite.h>
#include <tavrik/ssl/sslContext.h>

#include "lib/ssl/testBarePeer.h"
#include "lib/ssl/testCertificate.h"

// For tests of TLS and of what runs over it. They need an application.
namespace Tavrik::Ssl {

inline unsigned char const* BytesOf(std::string const& text) {
   // The pointer leads into the string's own buffer, so it is good only while that string lives
   // unchanged. Callers therefore keep the DER text in a named local.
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
   // With null, both references stay empty, and the store is made from null pointers and the
   // trusted list.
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

using Lib::BarePeer;

}
