#pragma once

#include <string>

#include <tavrik/lib/ssl.h>
#include <tavrik/lib/sslWrapper.h>

namespace Tavrik::Lib {

// Whether the expected thumbprint may be that of a peer whom the record has refused: the refusal
// has left it there, unless the caller has filled in another one since.
bool MayExpectRefused(SSLVerifyParam const& param);

// While it lives, the client's handshake on `ssl` verifies its peer against `param`.
class PeerCheck {
public:
   PeerCheck(SSL* ssl, SSLVerifyParam& param);
   ~PeerCheck();
   PeerCheck(PeerCheck const&) = delete;
   PeerCheck& operator=(PeerCheck const&) = delete;

   // After a handshake that succeeded: with an anonymous cipher suite nothing has been checked yet.
   bool Confirm();

private:
   static int SSLVerifyX509Callback(int verdict, X509_STORE_CTX* store);
   bool Accepts(bool chainIsGood, X509_STORE_CTX* store);
   bool RefuseThumbprint(std::string const& reason);
   bool Refuse(std::string const& reason);

   SSL* const _ssl;
   SSLVerifyParam& _param;
   // OpenSSL calls back several times, and the first call writes the peer's thumbprint into _param.
   std::string const _expectedThumbprint;
   std::string const _host;
   bool const _mayExpectRefused;
};

}
