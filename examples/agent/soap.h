#pragma once

#include <tavrik/http/httpSvc.h>
#include <tavrik/service/config.h>
#include <tavrik/soap/soapSvc.h>

// Gives the paths that the server has no route for to SOAP: the call Echo of wsdl/soap.wsdl, and
// the files below the setting "wsdlRoot". The result starts and stops the server.
Tavrik::Ref<Tavrik::Soap::SoapSvc> MakeSoapService(Tavrik::Http::HttpSvc* server,
                                                   Tavrik::Service::Config::View& settings);
