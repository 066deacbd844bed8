#pragma once

#include <string>

#include <tavrik/api.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::Ssl {
class SSLContext;
}

namespace Tavrik::Http {

// How the HTTP client reaches one server. Never changes; any thread may use it. Only those that the
// functions below make are supported.
//
// A pool knows a specification by its identity: two equal ones share no connections. ToString gives
// "TCP:host:port" or "PIPE:name", also for the layers above them.
class TAVRIK_API ConnectionSpec : public virtual Object {
public:
   // That of the innermost specification; empty for a named pipe.
   virtual std::string GetHost() = 0;
};

class TAVRIK_API TCPConnectionSpec : public virtual ConnectionSpec {
public:
   virtual int GetPort() = 0;
};

class TAVRIK_API NamedPipeConnectionSpec : public virtual ConnectionSpec {
public:
   virtual std::string GetPipeName() = 0;
};

class TAVRIK_API LayeredConnectionSpec : public virtual ConnectionSpec {
public:
   virtual void GetInnerConnectionSpec(Ref<ConnectionSpec>& out) = 0;
};

class TAVRIK_API SSLConnectionSpec : public virtual LayeredConnectionSpec {
public:
   virtual Ssl::SSLContext* GetSSLContext() = 0;  // borrowed
   virtual bool GetVerifyPeer() = 0;
   virtual std::string GetThumbprint() = 0;
};

class TAVRIK_API TunneledConnectionSpec : public virtual LayeredConnectionSpec {
public:
   virtual std::string GetPathForConnectReq() = 0;
};

// Nothing is checked before a connection is made. Pointers must not be null.
TAVRIK_API void CreateTCPConnectionSpec(std::string const& host, int port,
                                        Ref<ConnectionSpec>& out);
TAVRIK_API void CreateNamedPipeConnectionSpec(std::string const& pipeName,
                                              Ref<ConnectionSpec>& out);

// TLS over `inner`. With `verifyPeer` the server is judged by the host and the thumbprint, as
// SSLStream::SetVerifyPeer says; when both are empty, the context has to trust its chain. Without
// it every server is accepted.
TAVRIK_API void CreateSSLConnectionSpec(ConnectionSpec* inner, Ssl::SSLContext* context,
                                        bool verifyPeer, std::string const& thumbprint,
                                        Ref<ConnectionSpec>& out);

// TLS through a tunnel: the proxy at `host` and `port` is sent "CONNECT path" and has 120 seconds
// to answer 200. Another status is an HttpException. The host that the server is verified against,
// and that requests name, is the proxy's.
TAVRIK_API void CreateTunneledSSLConnectionSpec(std::string const& host, int port,
                                                std::string const& path, Ssl::SSLContext* context,
                                                bool verifyPeer, std::string const& thumbprint,
                                                Ref<ConnectionSpec>& out);

}
