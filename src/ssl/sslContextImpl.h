/*
 * Wraps one SSL_CTX that is filled once from a key store and afterwards serves as the template for
 * the streams and server sockets made from it. The constructor only notes the choices; until
 * LoadKeyStore has finished, making a stream throws SSLException.
 */
#pragma once

#include <tavrik/ssl/sslContext.h>

#include "lib/ssl/owned.h"

namespace Tavrik::Ssl {

class SSLContextImpl : public System::LockableObjectImpl, public virtual SSLContext {
public:
   SSLContextImpl(SupportedVersion version, bool requestClientCert)
      : _version(version), _requestClientCert(requestClientCert) {}

   // Once, before anybody else sees the context.
   void LoadKeyStore(Crypto::KeyStore* keyStore);

   void CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) override;
   void CreateSSLServerSocket(System::ServerSocket* socket,
                              Ref<System::ServerSocket>& out) override;
   SupportedVersion GetSupportedVersion() override { return _version; }
   Crypto::KeyStore* GetKeyStore() override { return _keyStore.Get(); }

private:
   void InitContext();
   // Doesn't throw for a refused list, but leaves the context without ciphers, so that handshakes
   // fail.
   void SetCipherList();
   void LoadCertificate(Crypto::Certificate* certificate);
   void LoadPrivateKey(Crypto::PrivateKey* privateKey);
   void LoadTrustedCertificates(RefList<Crypto::Certificate> const& certificates);
   Lib::Owned<SSL> NewSSLSocket();

   SupportedVersion const _version;
   bool const _requestClientCert;
   Lib::Owned<SSL_CTX> _sslCtx;
   Ref<Crypto::KeyStore> _keyStore;  // null until it has been loaded
};

}
