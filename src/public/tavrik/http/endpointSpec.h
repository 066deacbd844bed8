#pragma once

#include <string>

#include <tavrik/object.h>

// Where a reverse proxy sends the requests of a URL namespace. Once a proxy has a specification it
// must not be changed any more; several proxies may share one.
namespace Tavrik::Http {

class TAVRIK_API EndpointSpec : public ObjectImpl {
public:
   // The leading part of a path, up to a "/": "/app" serves "/app" and "/app/x", but neither
   // "/appx" nor "/app?x".
   std::string urlNamespace;
   // Clients are sent to the same path over HTTPS; see ProxySvc::SetLocalRedirectPolicy.
   bool redirect;

protected:
   EndpointSpec(std::string const& urlNamespace, bool redirect)
      : urlNamespace(urlNamespace), redirect(redirect) {}
};

// An HTTP server. It gets GET, HEAD, POST, PUT and DELETE byte for byte, the namespace included.
class TAVRIK_API ServiceSpec : public EndpointSpec {
protected:
   using EndpointSpec::EndpointSpec;
};

// On 127.0.0.1.
class TAVRIK_API LocalServiceSpec : public ServiceSpec {
public:
   LocalServiceSpec(std::string const& urlNamespace, int port, bool redirect = false)
      : ServiceSpec(urlNamespace, redirect), port(port) {}

   int port;
};

class TAVRIK_API RemoteServiceSpec : public ServiceSpec {
public:
   RemoteServiceSpec(std::string const& urlNamespace, std::string const& host, int port,
                     bool redirect = false)
      : ServiceSpec(urlNamespace, redirect), host(host), port(port) {}

   std::string host;
   int port;
};

class TAVRIK_API NamedPipeServiceSpec : public ServiceSpec {
public:
   NamedPipeServiceSpec(std::string const& urlNamespace, std::string const& pipeName,
                        bool redirect = false)
      : ServiceSpec(urlNamespace, redirect), pipeName(pipeName) {}

   std::string pipeName;
};

// Sends every client to the same path on another server.
class TAVRIK_API ServerRedirectSpec : public EndpointSpec {
public:
   enum RedirectType : int { MOVED_PERMANENTLY = 301, FOUND = 302 };

   ServerRedirectSpec(std::string const& urlNamespace, std::string const& host, int port,
                      RedirectType redirectType, bool secure)
      : EndpointSpec(urlNamespace, true),
        host(host),
        port(port),
        redirectType(redirectType),
        secure(secure) {}

   std::string host;  // empty: the one that the request names; a request without one gets 400
   int port;
   RedirectType redirectType;
   bool secure;  // https
};

// Reached by CONNECT only. Behind the proxy's 200, bytes pass both ways until either end closes.
// The other one still gets what was sent to it.
class TAVRIK_API TunnelSpec : public EndpointSpec {
protected:
   using EndpointSpec::EndpointSpec;
};

// On 127.0.0.1.
class TAVRIK_API LocalTunnelSpec : public TunnelSpec {
public:
   LocalTunnelSpec(std::string const& urlNamespace, int port, bool redirect = false)
      : TunnelSpec(urlNamespace, redirect), port(port) {}

   int port;
};

class TAVRIK_API RemoteTunnelSpec : public TunnelSpec {
public:
   RemoteTunnelSpec(std::string const& urlNamespace, std::string const& host, int port,
                    bool redirect = false)
      : TunnelSpec(urlNamespace, redirect), host(host), port(port) {}

   std::string host;
   int port;
};

class TAVRIK_API NamedPipeTunnelSpec : public TunnelSpec {
public:
   NamedPipeTunnelSpec(std::string const& urlNamespace, std::string const& pipeName,
                       bool redirect = false)
      : TunnelSpec(urlNamespace, redirect), pipeName(pipeName) {}

   std::string pipeName;
};

}
