#pragma once

#include <cstdint>
#include <string>

#include <tavrik/crypto/keyStore.h>
#include <tavrik/ssl/sslStream.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/serverSocket.h>

namespace Tavrik::Ssl {

// Loads OpenSSL, or ends the process. The host program calls it at its start, after InitApp;
// further calls do nothing. The application's configuration may hold, below "tavrik/ssl" (a value
// that does not convert throws):
//
//    handshakeTimeoutMs   for a whole handshake: 120000. Negative: for ever
//    doVersionCheck       refuses a system's OpenSSL that is too old: true
//    libraryPath          where to look for another one, unless the argument says: /usr/lib/zarvel
//    cipherList           up to TLS 1.2, in OpenSSL's syntax; read for each context:
//                         HIGH:RC4-SHA:RC4-MD5. Suites without authentication or encryption are
//                         never used. With a list that leaves none, every handshake fails
TAVRIK_API void InitSSL(std::string const& libraryPath);
TAVRIK_API int64_t GetHandshakeTimeoutUs();

enum VerifyType : int { VERIFY_DEFAULT = -1, VERIFY_OFF = 0, VERIFY_ON = 1 };

// For the whole process; on by default. When it is off every certificate is accepted, and only the
// binding information tells whether it has passed a check.
TAVRIK_API void SetVerifySSLCertificates(VerifyType type);

enum SupportedVersion : int {
   SSLv2 = 0,  // this and the next are gone: SSLException
   SSLv3 = 1,
   TLSv1 = 2,  // exactly TLS 1.0, with the weak algorithms that it needs
   SSLv23 = 3  // the best that both ends have, of what the system allows: TLS 1.2 and 1.3
};

// One end of any number of connections. Never changes; any thread may use it, and the lock is only
// there for its users. Sessions are never resumed or renegotiated.
class TAVRIK_API SSLContext : public virtual System::LockableObject {
public:
   // No handshake yet. The new stream doesn't need the context any more.
   virtual void CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) = 0;
   // A socket whose accepts give SSLStreams that have done their handshake, or what that has failed
   // with. From the first AsyncAccept until Close it goes on accepting by itself, and keeps the
   // outcomes for the next calls; no thread waits for a client then.
   virtual void CreateSSLServerSocket(System::ServerSocket* socket,
                                      Ref<System::ServerSocket>& out) = 0;
   virtual SupportedVersion GetSupportedVersion() = 0;
   virtual Crypto::KeyStore* GetKeyStore() = 0;  // borrowed
};

// The key is an RSA or a DSA key; a client needs neither key nor certificate. No authority is
// trusted but those of the store. With `requestClientCert` a server asks for a certificate, but
// accepts any and none: the stream's binding information tells what the client has shown.
// Throws NotInitializedException before InitSSL, and SSLException for what OpenSSL refuses.
TAVRIK_API void CreateSSLContext(Crypto::KeyStore* keyStore, SupportedVersion version,
                                 bool requestClientCert, Ref<SSLContext>& out);
TAVRIK_API void CreateSSLContext(Crypto::KeyStore* keyStore, SupportedVersion version,
                                 Ref<SSLContext>& out);

}
