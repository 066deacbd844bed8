#pragma once

#include <string>

#include <tavrik/http/responseCode.h>

// The answers that the proxy gives by itself.
namespace Tavrik::Http {

// A page that names the status and announces the close. With a location it is a redirect.
std::string FormatFinalResponse(ResponseCode::Info const& status, std::string const& location = {});
// Opens a tunnel.
std::string FormatConnectAccepted();

}
