#pragma once

#include <string>

#include <tavrik/crypto/certificate.h>
#include <tavrik/system/bindingInfo.h>

struct ssl_st;

namespace Tavrik::Ssl {

class SSLBindingInfoImpl : public ObjectImpl, public virtual System::SSLBindingInfo {
public:
   SSLBindingInfoImpl() = default;
   SSLBindingInfoImpl(std::string const& subjectName, Crypto::Certificate* certificate,
                      std::string const& thumbprint, bool isValidated)
      : _subjectName(subjectName),
        _certificate(certificate),
        _thumbprint(thumbprint),
        _isValidated(isValidated) {}

   std::string GetSubjectName() const override { return _subjectName; }
   Crypto::Certificate* GetCertificate() const override { return _certificate.Get(); }
   std::string GetSSLThumbprint() const override { return _thumbprint; }
   bool IsCertificateValidated() const override { return _isValidated; }

private:
   std::string const _subjectName;
   Ref<Crypto::Certificate> const _certificate;
   std::string const _thumbprint;
   bool const _isValidated = false;
};

// Once, before the first handshake.
void ReserveVerifyParamIndex();

// What becomes of a certificate that passes no check.
enum class Strangers { Refused, Accepted };

// Has the handle's next handshake check the peer. Throws InvalidArgumentException for texts that
// are too long. One of the two functions below ends that.
void SetSSLVerifyInt(ssl_st* handle, std::string const& hostName, std::string const& thumbprint,
                     Strangers strangers);
// After a handshake that has succeeded. Null when no certificate has been checked.
void GetPeerSSLBindingInfoInt(ssl_st* handle, Ref<System::SSLBindingInfo>& out);
// After one that has failed: throws SSLVerifyException if the check has recorded a failure.
void CheckThrowSSLVerifyError(ssl_st* handle);

}
