/*
 * Turns a key store into an OpenSSL context and makes connection handles from it. LoadKeyStore
 * comes first: it creates the SSL_CTX with its protocol limits and ciphers, then adds the own
 * certificate chain, the private key and the trusted certificates. Each stream gets a fresh SSL
 * handle from NewSSLSocket, while a server socket gets the context itself. Failures to load become
 * an SSLException that carries OpenSSL's error text.
 */
#include "ssl/sslContextImpl.h"

#include <tavrik/service/app.h>

#include "crypto/der.h"
#include "main/logger/defaultLogger.h"
#include "ssl/errorQueue.h"
#include "ssl/sslServerSocketImpl.h"
#include "ssl/sslStreamImpl.h"

namespace Tavrik::Ssl {

using Lib::Owned;

static void Check(bool succeeded) {
   if (!succeeded) throw SSLException(Crypto::TakeErrorText().c_str());
}

// Hands over the certificate and its ancestors, one after the other.
template <class Take>
static void DecodeChain(Crypto::Certificate* certificate, Take const& take) {
   for (; certificate; certificate = certificate->GetParent()) {
      if (!certificate->GetBlob()) continue;
      Owned<X509> const decoded = Crypto::DecodeCertificate(*certificate->GetBlob());
      Check(decoded && take(decoded.get()));
   }
}

void SSLContextImpl::InitContext() {
   if (_version == SSLv2 || _version == SSLv3)
      throw SSLException("SSL 2.0 and SSL 3.0 are not supported");
   bool const isKnown = _version == TLSv1 || _version == SSLv23;
   // An unknown version passes a null method, for which SSL_CTX_new returns null, so that Check
   // throws.
   _sslCtx.reset(__wrap_SSL_CTX_new(isKnown ? __wrap_TLS_method() : nullptr));
   SSL_CTX* const context = _sslCtx.get();
   Check(context);
   if (_version == TLSv1) {
      __wrap_SSL_CTX_set_security_level(context, 0);
      // Lower and upper bound are equal, so this context speaks TLS 1.0 and nothing else.
      Check(__wrap_SSL_CTX_ctrl(context, SSL_CTRL_SET_MIN_PROTO_VERSION, TLS1_VERSION, nullptr));
      Check(__wrap_SSL_CTX_ctrl(context, SSL_CTRL_SET_MAX_PROTO_VERSION, TLS1_VERSION, nullptr));
   }
   __wrap_SSL_CTX_set_options(context,
                              SSL_OP_NO_TICKET | SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_COMPRESSION);
   // SSL_OP_NO_TICKET alone only makes TLS 1.3 tickets stateful; a count of 0 stops them. With the
   // cache off too, no session is resumed and each handshake is a full one.
   __wrap_SSL_CTX_set_num_tickets(context, 0);
   __wrap_SSL_CTX_ctrl(context, SSL_CTRL_SET_SESS_CACHE_MODE, SSL_SESS_CACHE_OFF, nullptr);
   __wrap_SSL_CTX_ctrl(context, SSL_CTRL_MODE, SSL_MODE_RELEASE_BUFFERS, nullptr);
   __wrap_SSL_CTX_set_quiet_shutdown(context, 1);
   SetCipherList();
}

void SSLContextImpl::SetCipherList() {
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetView("tavrik/ssl", view);
   std::string list = "HIGH:RC4-SHA:RC4-MD5";
   view->Get("cipherList", &list);
   // A peer without a certificate would never be asked about.
   if (__wrap_SSL_CTX_set_cipher_list(_sslCtx.get(), (list + ":!aNULL:!eNULL").c_str())) return;

   std::string const reason = Crypto::TakeErrorText();
   TAVRIK_LOG(Service::HoldDefaultLogger(), error,
              "The cipher list \"%1\" is refused, no handshake will succeed: %2", list, reason);
   // A list that doesn't even parse has left the default in place, and TLS 1.3 has one of its own.
   __wrap_SSL_CTX_set_cipher_list(_sslCtx.get(), "!ALL");
   __wrap_SSL_CTX_set_ciphersuites(_sslCtx.get(), "");
   // Emptying the lists can itself put errors into the queue; they are taken here so that a later
   // Check doesn't report them.
   Crypto::TakeErrorText();
}

void SSLContextImpl::LoadKeyStore(Crypto::KeyStore* keyStore) {
   ClearErrorQueue();
   InitContext();
   Crypto::PrivateKey* const key = keyStore->GetPrivateKey();
   Crypto::Certificate* const certificate = keyStore->GetCertificate();
   bool const hasKey = key && key->GetBlob();
   // The certificate goes before the key: ancestors attach to the certificate that is current, and
   // a key set after its certificate is compared with it at once.
   if (certificate && certificate->GetBlob()) LoadCertificate(certificate);
   if (hasKey) LoadPrivateKey(key);
   LoadTrustedCertificates(keyStore->GetTrustedCertificates());
   // A key without a certificate fails here, while a store with neither passes, which is enough
   // for a client that shows none.
   if (hasKey) Check(__wrap_SSL_CTX_check_private_key(_sslCtx.get()) == 1);
   // Set last, so that NewSSLSocket refuses a context whose loading has thrown.
   _keyStore = keyStore;
}

void SSLContextImpl::LoadCertificate(Crypto::Certificate* certificate) {
   Crypto::Blob& der = *certificate->GetBlob();
   Check(__wrap_SSL_CTX_use_certificate_ASN1(_sslCtx.get(), der.GetDataLen(), der.GetData()) == 1);
   DecodeChain(certificate->GetParent(), [this](X509* ancestor) {
      // With 1 OpenSSL takes a reference of its own, which it needs because DecodeChain frees the
      // decoded certificate right after.
      return __wrap_SSL_CTX_ctrl(_sslCtx.get(), SSL_CTRL_CHAIN_CERT, 1, ancestor) == 1;
   });
}

void SSLContextImpl::LoadPrivateKey(Crypto::PrivateKey* privateKey) {
   auto const decode = [&blob = *privateKey->GetBlob()](int type) {
      // d2i moves the pointer it is given, so each attempt starts from a fresh one.
      unsigned char const* der = blob.GetData();
      return Owned<EVP_PKEY>(__wrap_d2i_PrivateKey(type, nullptr, &der, blob.GetDataLen()));
   };
   Owned<EVP_PKEY> key = decode(EVP_PKEY_RSA);
   if (!key) {
      // A DSA key has just failed as RSA; without this the error would stay behind and be blamed
      // on a later call.
      Crypto::TakeErrorText();
      key = decode(EVP_PKEY_DSA);
   }
   Check(key && __wrap_SSL_CTX_use_PrivateKey(_sslCtx.get(), key.get()) == 1);
}

void SSLContextImpl::LoadTrustedCertificates(RefList<Crypto::Certificate> const& certificates) {
   X509_STORE* const store = __wrap_SSL_CTX_get_cert_store(_sslCtx.get());
   // Parents of a listed certificate become trusted as well, not just the certificate itself.
   for (Ref<Crypto::Certificate> const& chain : certificates)
      DecodeChain(chain.Get(),
                  [store](X509* trusted) { return __wrap_X509_STORE_add_cert(store, trusted); });
}

Owned<SSL> SSLContextImpl::NewSSLSocket() {
   if (!_sslCtx) throw SSLException("SSL not initialized");
   if (!_keyStore) throw SSLException("Certificates not Configured");
   ClearErrorQueue();
   Owned<SSL> handle(__wrap_SSL_new(_sslCtx.get()));
   if (!handle)
      throw SSLException(GetErrorStringAndClearQueue(Service::HoldDefaultLogger(),
                                                     "SSLContextImpl::NewSSLSocket", "SSL_new",
                                                     nullptr)
                            .c_str());
   return handle;
}

void SSLContextImpl::CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) {
   out = MakeRef<SSLStreamImpl>(stream, NewSSLSocket(), _requestClientCert);
}

void SSLContextImpl::CreateSSLServerSocket(System::ServerSocket* socket,
                                           Ref<System::ServerSocket>& out) {
   out = MakeRef<SSLServerSocketImpl>(socket, this);
}

}
