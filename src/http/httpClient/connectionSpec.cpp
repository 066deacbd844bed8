/*
 * Describes how a server is reached, as a chain of objects whose fields are fixed when they are
 * made. The innermost link is a TCP address or a pipe name; a tunnel and SSL are layers that hold
 * the link below them and pass questions about text and host down to it. The functions at the end
 * build these chains and give them out as ConnectionSpec. Every specification can be linked to
 * weakly, so a pool can remember things about one without keeping it alive.
 */
#include <tavrik/http/connectionSpec.h>

#include <tavrik/ssl/sslContext.h>
#include <tavrik/weakLink.h>

namespace Tavrik::Http {

namespace {

// What a pool remembers about a specification ends with it.
class ConnectionSpecImpl : public WeakLinkableImpl<ObjectImpl>, public virtual ConnectionSpec {};

class TCPConnectionSpecImpl : public ConnectionSpecImpl, public virtual TCPConnectionSpec {
public:
   TCPConnectionSpecImpl(std::string const& host, int port) : _host(host), _port(port) {}

   std::string ToString() override { return "TCP:" + _host + ':' + std::to_string(_port); }
   std::string GetHost() override { return _host; }
   int GetPort() override { return _port; }

private:
   std::string const _host;
   int const _port;
};

class NamedPipeConnectionSpecImpl : public ConnectionSpecImpl,
                                    public virtual NamedPipeConnectionSpec {
public:
   explicit NamedPipeConnectionSpecImpl(std::string const& pipeName) : _pipeName(pipeName) {}

   std::string ToString() override { return "PIPE:" + _pipeName; }
   // A pipe has no host, so callers must cope with an empty one.
   std::string GetHost() override { return {}; }
   std::string GetPipeName() override { return _pipeName; }

private:
   std::string const _pipeName;
};

// Text and host come from the innermost link: SSL over TCP to port 443 of host h reads
// "TCP:h:443", just like the bare TCP link, so the text doesn't tell the layers apart. The inner
// link must not be null, as it is used unchecked.
class LayeredConnectionSpecImpl : public ConnectionSpecImpl, public virtual LayeredConnectionSpec {
public:
   explicit LayeredConnectionSpecImpl(ConnectionSpec* inner) : _inner(inner) {}

   std::string ToString() override { return _inner->ToString(); }
   std::string GetHost() override { return _inner->GetHost(); }
   void GetInnerConnectionSpec(Ref<ConnectionSpec>& out) override { out = _inner; }

private:
   Ref<ConnectionSpec> const _inner;
};

class SSLConnectionSpecImpl : public LayeredConnectionSpecImpl, public virtual SSLConnectionSpec {
public:
   SSLConnectionSpecImpl(ConnectionSpec* inner, Ssl::SSLContext* context, bool verifyPeer,
                         std::string const& thumbprint)
      : LayeredConnectionSpecImpl(inner),
        _context(context),
        _verifyPeer(verifyPeer),
        _thumbprint(thumbprint) {}

   // The pointer is borrowed: the specification's own reference keeps the context alive.
   Ssl::SSLContext* GetSSLContext() override { return _context.Get(); }
   bool GetVerifyPeer() override { return _verifyPeer; }
   std::string GetThumbprint() override { return _thumbprint; }

private:
   Ref<Ssl::SSLContext> const _context;
   bool const _verifyPeer;
   std::string const _thumbprint;
};

class TunneledConnectionSpecImpl : public LayeredConnectionSpecImpl,
                                   public virtual TunneledConnectionSpec {
public:
   TunneledConnectionSpecImpl(ConnectionSpec* inner, std::string const& path)
      : LayeredConnectionSpecImpl(inner), _path(path) {}

   std::string GetPathForConnectReq() override { return _path; }

private:
   std::string const _path;
};

}

void CreateTCPConnectionSpec(std::string const& host, int port, Ref<ConnectionSpec>& out) {
   out = MakeRef<TCPConnectionSpecImpl>(host, port);
}

void CreateNamedPipeConnectionSpec(std::string const& pipeName, Ref<ConnectionSpec>& out) {
   out = MakeRef<NamedPipeConnectionSpecImpl>(pipeName);
}

void CreateSSLConnectionSpec(ConnectionSpec* inner, Ssl::SSLContext* context, bool verifyPeer,
                             std::string const& thumbprint, Ref<ConnectionSpec>& out) {
   out = MakeRef<SSLConnectionSpecImpl>(inner, context, verifyPeer, thumbprint);
}

// Host and port are the proxy's, and path is kept by the tunnel layer. SSL goes outermost, so
// ToString and GetHost of the result name the proxy and not the far end of the tunnel. Each layer
// holds the one below, which therefore outlives the local references here.
void CreateTunneledSSLConnectionSpec(std::string const& host, int port, std::string const& path,
                                     Ssl::SSLContext* context, bool verifyPeer,
                                     std::string const& thumbprint, Ref<ConnectionSpec>& out) {
   auto const proxy = MakeRef<TCPConnectionSpecImpl>(host, port);
   auto const tunnel = MakeRef<TunneledConnectionSpecImpl>(proxy.Get(), path);
   CreateSSLConnectionSpec(tunnel.Get(), context, verifyPeer, thumbprint, out);
}

}
