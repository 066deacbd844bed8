#pragma once

#include <string>

#include <tavrik/crypto/certificate.h>
#include <tavrik/exception.h>

namespace Tavrik::Ssl {

// Every failure of TLS, a refused certificate too.
class TAVRIK_API SSLException : public Exception {
public:
   TAVRIK_INLINE explicit SSLException(char const* text)
      : Exception(std::string("SSL Exception: ") + text), _text(text) {}
   // Without the prefix.
   std::string const& GetText() const { return _text; }
   TAVRIK_EXCEPTION_MEMBERS(SSLException)

private:
   std::string _text;
};

class TAVRIK_API SSLHandshakeTimeoutException : public SSLException {
public:
   TAVRIK_INLINE explicit SSLHandshakeTimeoutException(char const* text) : SSLException(text) {}
   TAVRIK_EXCEPTION_MEMBERS(SSLHandshakeTimeoutException)
};

// A failed verification that tells about the peer's certificate.
class TAVRIK_API SSLVerifyException : public SSLException {
public:
   TAVRIK_INLINE SSLVerifyException(char const* text, std::string const& thumbprint,
                                    Crypto::Certificate* certificate, bool isSelfSigned)
      : SSLException(text),
        _thumbprint(thumbprint),
        _certificate(certificate),
        _isSelfSigned(isSelfSigned) {}
   std::string const& GetThumbprint() const { return _thumbprint; }
   Crypto::Certificate* GetCertificate() const { return _certificate.Get(); }  // may be null
   bool IsSelfSigned() const { return _isSelfSigned; }
   TAVRIK_EXCEPTION_MEMBERS(SSLVerifyException)

private:
   std::string _thumbprint;
   Ref<Crypto::Certificate> _certificate;
   bool _isSelfSigned;
};

}
