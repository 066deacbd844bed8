#pragma once

#include <tavrik/http/proxySvc.h>
#include <tavrik/soap/soapSvc.h>

// Serves HTTP and HTTPS on 127.0.0.1, as "agent" in the configuration says, and prints the
// addresses:
//
//   GET /hello         "Hello, world!"
//   POST /echo         the request's body
//   GET /slow?ms=N     answers after N milliseconds
//   GET /docs/...      files
//   POST /soap         the SOAP call Echo; all other paths belong to SOAP too
//   GET /soap?wsdl     its description
//
// The proxies in front of that are started too.
Tavrik::RefVector<Tavrik::Soap::SoapSvc> ServeRoutes(
   Tavrik::RefVector<Tavrik::Http::ProxySvc>& proxies);
