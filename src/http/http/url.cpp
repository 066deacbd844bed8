/*
 * Escapes and unescapes text for URLs and splits URLs, authorities and queries into their parts.
 * Both decoders share Decode and differ only in whether "+" means a blank. ParseURI and
 * ParseURIAuthority leave the strings of absent parts as they were, so callers can tell absent
 * from empty by presetting them, whereas ParseHttpURL clears host and path first. ParseURIQuery
 * decodes the values it stores.
 */
#include <tavrik/http/url.h>

#include <cstdlib>
#include <cstring>
#include <string_view>

#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>

namespace Tavrik::Http {

namespace {

bool IsLetterOrDigit(char c) {
   return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z') || ('0' <= c && c <= '9');
}

void AppendEscaped(char c, std::string& text) {
   constexpr char kDigits[] = "0123456789abcdef";
   // The masks keep the index within 0 to 15 even where char is signed: the byte E9 gives "%e9".
   text += {'%', kDigits[(c >> 4) & 15], kDigits[c & 15]};
}

// Appends the byte that the two characters behind a "%" stand for. StringUtil::ParseInt16 decides
// what is a number (so " a" and "-1" are), but a malformed one must not cost an exception: a client
// could send thousands.
void AppendUnescaped(char const* digits, std::string& text) {
   // The copy ends strtol after two characters, whatever digits follow in the text.
   char const pair[] = {digits[0], digits[1], '\0'};
   char* end;
   long const value = std::strtol(pair, &end, 16);
   end += std::strspn(end, " \t\n\r");
   // Only a pair used up to its end counts. For "4g" strtol stops at the "g" and nothing is
   // appended; "-1" gives the byte FF.
   if (end == pair + 2) text += char(value);
}

std::string Decode(std::string_view text, char blank) {
   std::string decoded;
   decoded.reserve(text.size());
   for (size_t i = 0; i < text.size(); ++i) {
      // A "%" without two characters behind it stays as it is, so "%4" is unchanged. Otherwise all
      // three characters are consumed, even if they yield nothing.
      if (text[i] == '%' && i + 2 < text.size()) {
         AppendUnescaped(&text[i + 1], decoded);
         i += 2;
      } else {
         decoded += text[i] == blank ? ' ' : text[i];
      }
   }
   return decoded;
}

}

std::string URLEncode(std::string const& text) {
   std::string encoded;
   for (char c : text) {
      if (c == ' ')
         encoded += '+';
      else if (IsLetterOrDigit(c))
         encoded += c;
      else
         AppendEscaped(c, encoded);
   }
   return encoded;
}

std::string URLDecode(std::string_view text) {
   return Decode(text, '+');
}

std::string URLPathEncode(std::string const& text) {
   std::string encoded;
   for (char c : text) {
      // The test for zero is needed because strchr also finds the terminator of its list, which
      // would let a null byte through unescaped.
      if (IsLetterOrDigit(c) || (c && std::strchr("/-._~", c)))
         encoded += c;
      else
         AppendEscaped(c, encoded);
   }
   return encoded;
}

std::string URLPathDecode(std::string_view text) {
   return Decode(text, ' ');
}

bool ParseURI(std::string const& uri, std::string& scheme, std::string& authority,
              std::string& path, std::string& query, std::string& fragment) {
   std::string_view rest = uri;
   // What stands before the first of the delimiters leaves the rest.
   auto const take = [&rest](char const* delimiters) {
      std::string_view const part = rest.substr(0, rest.find_first_of(delimiters));
      rest.remove_prefix(part.size());
      return part;
   };

   // A colon ends a scheme only if no "/", "?" or "#" comes earlier and something precedes it:
   // "a/b:c" is all path.
   size_t const colon = rest.find_first_of(":/?#");
   if (colon != rest.npos && colon > 0 && rest[colon] == ':') {
      scheme = rest.substr(0, colon);
      rest.remove_prefix(colon + 1);
   }
   if (rest.starts_with("//")) {
      rest.remove_prefix(2);
      authority = take("/?#");
   }
   path = take("?#");
   if (rest.starts_with('?')) {
      rest.remove_prefix(1);
      query = take("#");
   }
   if (rest.starts_with('#')) fragment = rest.substr(1);
   return true;
}

bool ParseURIAuthority(std::string const& authority, std::string& user, std::string& host,
                       std::string& port) {
   std::string_view rest = authority;
   size_t const at = rest.find('@');
   // An "@" with nothing before it, or no host behind it, belongs to the host.
   bool const hasUser = at != rest.npos && at > 0 && at + 1 < rest.size() && rest[at + 1] != ':';
   if (hasUser) rest.remove_prefix(at + 1);
   // Returning before any assignment leaves the three results untouched on failure.
   if (rest.empty() || rest.starts_with(':')) return false;

   if (hasUser) user = authority.substr(0, at);
   size_t const colon = rest.find(':');
   host = rest.substr(0, colon);
   if (colon != rest.npos) port = rest.substr(colon + 1);
   return true;
}

// Without a scheme or a port in the URL, port keeps the caller's value, so it must be set
// beforehand. An explicit port overrides the scheme's 80 or 443.
void ParseHttpURL(std::string const& url, bool& secure, std::string& host, int& port,
                  std::string& path) {
   path.clear();
   host.clear();
   secure = false;
   size_t begin = 0;
   if (size_t const end = url.find("://"); end != url.npos) {
      std::string const scheme = StringUtil::ToLower(url.substr(0, end));
      if (scheme != "http" && scheme != "https") throw InvalidArgumentException();
      secure = scheme == "https";
      port = secure ? 443 : 80;
      begin = end + 3;
   }
   size_t const slash = url.find('/', begin);
   if (slash != url.npos) path = url.substr(slash);
   // Without a slash the count is still huge after the subtraction, so substr takes everything to
   // the end. Only the server is lowered; the path keeps its case.
   std::string const server = StringUtil::ToLower(url.substr(begin, slash - begin));
   size_t const colon = server.find(':');
   host = server.substr(0, colon);
   if (colon != server.npos) port = StringUtil::ParseInt(server.substr(colon + 1));
}

void ParseURIQuery(std::string const& query, std::map<std::string, std::string>& params) {
   std::string name, value;
   std::string* part = &name;
   auto const store = [&] {
      // Entries already in params stay unless the query names them, and the last of several equal
      // names wins: "a=1&a=3" leaves 3.
      if (!name.empty()) params[name] = URLDecode(value);
   };
   for (char const& c : query) {
      if (c == '=') {
         part = &value;
      } else if (c == '&') {
         store();
         name.clear();
         value.clear();
         part = &name;
      } else {
         *part += c;
         // No "&" follows the last pair, so its last character triggers the storing. Addresses are
         // compared because an equal character may occur earlier.
         if (&c == &query.back()) store();
      }
   }
}

void ParseParams(std::string const& text, std::map<std::string, std::string>& params) {
   ParseURIQuery(text, params);
}

}
