#pragma once

#include <string>
#include <string_view>

#include <tavrik/lib/ssl.h>

namespace Tavrik::Lib {

// Whether the certificate was issued for this host name or address. When it has DNS or IP
// alternative names they decide, as RFC 6125 says. Without any, the common name does: whole, in any
// letter case, without wildcards. An empty host, or one that begins with a dot, matches nothing.
bool CertificateMatchesHost(X509* certificate, std::string_view host);

// "0A:1B:...:FF", or empty when no digest can be made.
std::string ThumbprintOf(X509* certificate);

// The subject's first common name in UTF-8, or empty. It may contain NULs.
std::string CommonNameOf(X509* certificate);

}
