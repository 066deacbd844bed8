#pragma once

#include <map>
#include <string>

#include <tavrik/http/proxySvc.h>
#include <tavrik/system/rwLock.h>

#include "proxy/peerBlacklist.h"
#include "proxy/sslContextPool.h"
#include "system/stream/acceptingMixin.h"

namespace Tavrik::Http {

// Accepts clients, does their TLS handshakes, and leaves each to a ProxyReqHandlerImpl. Its lock
// guards the socket, the endpoints and the redirect policy; all else is fixed at construction.
class ProxySvcImpl : public System::RWLockableObjectImpl,
                     public virtual ProxySvc,
                     public System::AcceptingMixin {
public:
   ProxySvcImpl(System::ServerSocket* socket, Ssl::SSLContext* sslContext, int proxySSLPort,
                Service::Logger* logger);

   std::string ToString() override;

   void Start() override;
   void Stop() override;
   void AddEndpoint(EndpointSpec* spec) override;
   void RemoveEndpoint(std::string const& urlNamespace) override;
   void GetEndpointList(RefList<EndpointSpec>& list) override;
   void LookupEndpoint(std::string const& url, bool exact, Ref<EndpointSpec>& endpoint) override;
   void SetLocalRedirectPolicy(bool enabled) override;
   bool IsLocalRedirectEnabled() override;

   bool IsSSLEnabled() const { return _sslContext || _sslContextPool; }
   int GetProxySSLPort() const { return _proxySSLPort; }

private:
   void SetUpTls(Ssl::SSLContext* sslContext);

   void StartAccept() override;
   void LogAcceptFailure(std::exception const& error) override;
   void AcceptHttpConn(System::ServerSocket* socket, Exception* error, System::Stream* stream);
   void StartHandshake(System::Stream* stream);
   void HandshakeFailed(Exception const& error, std::string const& streamText,
                        std::string const& peerAddress);
   void AddRequestHandler(System::Stream* stream);

   Ref<Service::Logger> const _logger;
   int const _proxySSLPort;
   int64_t _readTimeout, _writeTimeout;
   Ref<PeerBlacklist> _blacklist;
   System::LineLimit _handshakeLines;  // of those that fail
   // With TLS, one of the two.
   Ref<Ssl::SSLContext> _sslContext;
   Ref<SSLContextPool> _sslContextPool;
   Ref<System::Mutex> _handshakeMutex;

   Ref<System::ServerSocket> _socket;                                 // null after Stop
   std::map<std::string, Ref<EndpointSpec>, std::less<>> _endpoints;  // all keys end with "/"
   bool _redirectsLocalClients = false;
};

}
