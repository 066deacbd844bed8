#pragma once

#include <tavrik/http/proxySvc.h>
#include <tavrik/service/config.h>

// The reverse proxies that the settings "proxyPort" and "proxyHttpsPort" ask for, not started yet.
// They pass "proxyNamespace" on to "proxyTargetPort", or else to `ownPort`. Each adds its line to
// `addresses`.
Tavrik::RefVector<Tavrik::Http::ProxySvc> MakeProxies(Tavrik::Service::Config::View& settings,
                                                      int ownPort, std::string& addresses);
