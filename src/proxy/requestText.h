#pragma once

#include <set>
#include <string>
#include <string_view>

// What routing needs to know of a request. A head is whole, and all its lines end with CR LF.
namespace Tavrik::Http {

// In lower case and without the port; an IPv6 address keeps its brackets. Empty if there is none.
std::string GetHostFromHeader(std::string_view head);

// What back ends may make of a path with "..": without its query, decoded, and with the dots
// resolved. They differ in whether a blank or "#" ends the path, whether "%2F" separates segments,
// and whether repeated slashes count as one. Empty when none of them finds a "..".
std::set<std::string> ResolveParentSegments(std::string_view path);

// Without credentials and cookies.
std::string LoggedHead(std::string_view head);

}
