#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::Crypto {
class Certificate;
}

namespace Tavrik::System {

class AuthTokenHelper;

// What is known of one end of a stream. The type that a caller asks for selects the kind.
class TAVRIK_API BindingInfo : public virtual Object {};

class TAVRIK_API TCPBindingInfo : public virtual BindingInfo {
public:
   virtual std::string GetAddress() = 0;
   virtual int GetPort() = 0;
};

// The user is the peer process's, as the kernel tells it. Where the host knows no such user, asking
// the stream for this throws a SystemException.
class TAVRIK_API NamedPipeBindingInfo : public virtual BindingInfo {
public:
   virtual std::string GetPipeName() = 0;
   virtual std::string GetUserName() = 0;
   virtual void GetAuthToken(Ref<AuthTokenHelper>& out) = 0;
};

class TAVRIK_API AnonPipeBindingInfo : public virtual BindingInfo {
public:
   // The descriptor's number, also after the stream has closed it.
   virtual int GetHandle() = 0;
};

// What the other end of a TLS stream has shown. Never changes.
class TAVRIK_API SSLBindingInfo : public virtual BindingInfo {
public:
   // The certificate's subject, such as "/C=DE/CN=agent".
   virtual std::string GetSubjectName() const = 0;
   // Null when the other end has shown none.
   virtual Crypto::Certificate* GetCertificate() const = 0;
   virtual std::string GetSSLThumbprint() const = 0;
   virtual bool IsCertificateValidated() const = 0;
};

}

namespace Tavrik::Authd {

// Of a connection that the authentication daemon has logged in and handed over.
class TAVRIK_API AuthdBindingInfo : public virtual System::BindingInfo {
public:
   virtual std::string GetAuthUserName() = 0;
   virtual std::string GetIpAddress() = 0;
   virtual std::string GetHostId() = 0;
   virtual int GetKyvDisplayProtocol() = 0;
   virtual bool UseSSL() = 0;
   virtual bool UsedProxyCommand() = 0;
};

}
