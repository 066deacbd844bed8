#pragma once

#include <optional>
#include <string>
#include <string_view>

// What routing needs to know of a request. A head is whole, and all its lines end with CR LF.
namespace Tavrik::Http {

// In lower case and without the port; an IPv6 address keeps its brackets. Empty if there is none.
std::string GetHostFromHeader(std::string_view head);

// The path as a back end may understand it: without its query, decoded, with single slashes and
// with the dots resolved. Nothing when it has no "..".
std::optional<std::string> ResolveParentSegments(std::string_view path);

// Without credentials and cookies.
std::string LoggedHead(std::string_view head);

}
