#include "proxies.h"

#include "https.h"
#include "listen.h"

using namespace Tavrik;
using namespace Tavrik::Http;

RefVector<ProxySvc> MakeProxies(Service::Config::View& settings, int ownPort,
                                std::string& addresses) {
   std::string urlNamespace = "/";
   int targetPort = ownPort;
   settings.Get("proxyNamespace", &urlNamespace);
   settings.Get("proxyTargetPort", &targetPort);
   Ref<EndpointSpec> const endpoint = MakeRef<LocalServiceSpec>(urlNamespace, targetPort);

   RefVector<ProxySvc> proxies;
   auto const add = [&](int port, Ssl::SSLContext* context) {
      constexpr int kHttpsPort = 443;  // only for endpoints that redirect, and ours doesn't
      Ref<Service::Logger> logger;
      Service::GetDefaultLogger()->CreateLogger("Proxy", logger);
      Listener const listener(port);
      CreateReverseHttpProxy(logger.Get(), listener.socket.Get(), context, kHttpsPort,
                             proxies.emplace_back());
      proxies.back()->AddEndpoint(endpoint.Get());
      addresses += (context ? "proxy https://" : "proxy http://") + listener.address + '\n';
   };
   if (int port; settings.Get("proxyPort", &port)) add(port, nullptr);
   if (int port; settings.Get("proxyHttpsPort", &port)) add(port, MakeHttpsContext(settings).Get());
   return proxies;
}
