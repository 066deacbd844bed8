#pragma once

#include <string>

#include <tavrik/http/endpointSpec.h>
#include <tavrik/service/logger.h>
#include <tavrik/ssl/sslContext.h>
#include <tavrik/system/serverSocket.h>

namespace Tavrik::Http {

// A reverse proxy: one listening socket in front of many services. A request goes to the endpoint
// with the longest namespace that its path begins with. Requests and responses pass unchanged; a
// client may pipeline requests for one endpoint.
//
// A nested namespace is no lock: it hides nothing of the outer one's back end, which can also be
// asked for "//nested/x".
//
// The proxy answers by itself, behind the responses that are still owed, and then closes:
//
//    400   a head beyond 102400 bytes, one whose end or body others might find elsewhere, a path
//          with a broken escape, or one whose ".." may lead out of its endpoint
//    404   no endpoint
//    405   CONNECT to a service, anything else to a tunnel
//    501   other methods than GET, HEAD, POST, PUT, DELETE and CONNECT
//    503   the back end can't be reached, or the backlog of its named pipe is full
//
// Any thread may use it. Endpoints may be changed at any time; what is routed already goes on.
class TAVRIK_API ProxySvc : public virtual Object {
public:
   // On a thread that is enlisted in a pool. InvalidStateException after Stop.
   virtual void Start() = 0;
   // Closes the listening socket, for good. Connections go on until they end by themselves.
   virtual void Stop() = 0;

   // "/app" and "/app/" are one namespace. AlreadyExistsException when it is taken.
   virtual void AddEndpoint(EndpointSpec* spec) = 0;
   // NotFoundException when there is none.
   virtual void RemoveEndpoint(std::string const& urlNamespace) = 0;
   // Appends them, ordered by namespace.
   virtual void GetEndpointList(RefList<EndpointSpec>& list) = 0;
   // The endpoint that serves `url`, or with `exact` the one whose namespace it is; else null.
   virtual void LookupEndpoint(std::string const& url, bool exact, Ref<EndpointSpec>& endpoint) = 0;

   // Whether endpoints with `redirect` send local clients to HTTPS too: those whose address is the
   // one that they have connected to. Off by default. NotSupportedException for a proxy with TLS.
   virtual void SetLocalRedirectPolicy(bool enabled) = 0;
   virtual bool IsLocalRedirectEnabled() = 0;
};

// `socket` listens already. Without `sslContext` the proxy speaks plain HTTP. `proxySSLPort` is
// where redirects to HTTPS point. The application's configuration may hold, below "tavrik/http":
//
//    readTimeoutMs, writeTimeoutMs   of a client, until its first back end is connected: 45000.
//                                    Negative: none
//    blacklistPeriodMs               how long an address is hung up on after a TLS handshake has
//                                    timed out: 3000. 0 or less: never
//
// and, with TLS, below "tavrik/ssl":
//
//    useSSLCtxPool              handshakes take turns on ten contexts that are made from the key
//                               store and version of `sslContext`, and ask for a client's
//                               certificate: true
//    serializeServerHandshake   only one handshake at a time is inside OpenSSL: the opposite of
//                               useSSLCtxPool
TAVRIK_API void CreateReverseHttpProxy(Service::Logger* logger, System::ServerSocket* socket,
                                       Ssl::SSLContext* sslContext, int proxySSLPort,
                                       Ref<ProxySvc>& result);

}
