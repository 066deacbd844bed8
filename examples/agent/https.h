#pragma once

#include <tavrik/service/config.h>
#include <tavrik/ssl/sslContext.h>

// Loads OpenSSL, and makes a server's context from the settings "certificateFile" and "keyFile".
Tavrik::Ref<Tavrik::Ssl::SSLContext> MakeHttpsContext(Tavrik::Service::Config::View& settings);
