#pragma once

#include <map>
#include <string>
#include <string_view>

#include <tavrik/api.h>

// Escaping for URLs, and their parts. Texts are bytes; no character set is assumed. Decoding never
// fails: a malformed escape is dropped, and one that the end of the text cuts off stays.
namespace Tavrik::Http {

// The style of forms: a blank is "+", and all but letters and digits is escaped.
TAVRIK_API std::string URLEncode(std::string const& text);
TAVRIK_API std::string URLDecode(std::string_view text);
// The style of paths: "/", "-", ".", "_" and "~" stay as well, and "+" means itself.
TAVRIK_API std::string URLPathEncode(std::string const& text);
TAVRIK_API std::string URLPathDecode(std::string_view text);

// Splits scheme://authority/path?query#fragment. Parts that are missing leave their parameter as it
// is; the path is always set. Any text is a URI: the result is true.
TAVRIK_API bool ParseURI(std::string const& uri, std::string& scheme, std::string& authority,
                         std::string& path, std::string& query, std::string& fragment);

// Splits user@host:port. Missing parts leave their parameter as it is. False, and nothing changes,
// when there is no host.
TAVRIK_API bool ParseURIAuthority(std::string const& authority, std::string& user,
                                  std::string& host, std::string& port);

// The path keeps query and fragment, and is empty when there is none. A URL without a scheme leaves
// `port` as it is unless it names one. Throws InvalidArgumentException for a scheme other than http
// and https, NumberFormatException for a port that isn't a number.
TAVRIK_API void ParseHttpURL(std::string const& url, bool& secure, std::string& host, int& port,
                             std::string& path);

// Adds the pairs of name=value&name=value; the last of equal names wins. Values are decoded, names
// are not. A last pair that ends in "=" is ignored.
TAVRIK_API void ParseURIQuery(std::string const& query, std::map<std::string, std::string>& params);
TAVRIK_API void ParseParams(std::string const& text, std::map<std::string, std::string>& params);

}
