#pragma once

#include <string>
#include <string_view>

// What routing needs to know of a request. A head is whole, and all its lines end with CR LF.
namespace Tavrik::Http {

// In lower case and without the port; an IPv6 address keeps its brackets. Empty if there is none.
std::string GetHostFromHeader(std::string_view head);

// Without credentials and cookies.
std::string LoggedHead(std::string_view head);

}
