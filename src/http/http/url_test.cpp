/*
 * Checks the URL functions with tables of inputs and results. The parsers' results are joined with
 * "|" into one text, so that a single comparison covers all parts. Strings and numbers are preset
 * to recognizable values, which shows whether a parser set, cleared or left them alone.
 */
#include <tavrik/http/url.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

using namespace Tavrik;
using namespace Tavrik::Http;

using Params = std::map<std::string, std::string>;

TEST(Url, Encode) {
   EXPECT_EQ(URLEncode("a b&c/d"), "a+b%26c%2fd");
   // The form encoding escapes even "-", "_", "." and "~", which the path encoding below keeps.
   // The byte E9 checks that a negative char is escaped properly.
   EXPECT_EQ(URLEncode("A-Z_9.~\xE9"), "A%2dZ%5f9%2e%7e%e9");
   EXPECT_EQ(URLPathEncode("/a b/c-d_e.f~g+h"), "/a%20b/c-d_e.f~g%2bh");
   EXPECT_EQ(URLPathEncode(std::string(1, '\0')), "%00");
}

TEST(Url, Decode) {
   struct {
      std::string text, decoded;
   } const cases[] = {
      {"a+b%2Fc%2fd", "a b/c/d"},
      {"100%", "100%"},
      {"%4", "%4"},
      {"x%zzy%4gz%0xa", "xyza"},
      {"%4a%4A%E9", "JJ\xE9"},
      {"% a|%a |%-1|%+f", "\n|\n|\xFF|\x0F"},
      {"%00%  |%\v\v", {"\0\0|", 3}},
      {{"%\0a%a\0|", 7}, "|"},
   };
   // Malformed pairs vanish together with their "%", as in "%zzy", which leaves "y", while a "%"
   // too near the end stays. Two blanks count as the number 0 and give a null byte, but two
   // vertical tabs give nothing. Inputs with null bytes need their explicit lengths.
   for (auto const& [text, decoded] : cases) EXPECT_EQ(URLDecode(text), decoded) << text;
   EXPECT_EQ(URLPathDecode("a+b%2Fc %20"), "a+b/c  ");
}

TEST(Url, UriParts) {
   struct {
      char const *uri, *parts;
   } const cases[] = {
      {"s://u@h:8080/a/b?x=1&y=2#f", "s|u@h:8080|/a/b|x=1&y=2|f"},
      {"", "-|-||-|-"},
      {"mailto:a:b", "mailto|-|a:b|-|-"},
      {":a//b?c?d#e#f", "-|-|:a//b|c?d|e#f"},
      {"//h#?", "-|h||-|?"},
      {"a/b:c", "-|-|a/b:c|-|-"},
      {"file:///?#", "file||/||"},
   };
   for (auto const& [uri, parts] : cases) {
      // A "-" that survives means the part was absent; an empty field means that its delimiter was
      // there with nothing behind it. So "//h#?" has an empty path but no query.
      std::string scheme = "-", authority = "-", path = "-", query = "-", fragment = "-";
      EXPECT_TRUE(ParseURI(uri, scheme, authority, path, query, fragment));
      EXPECT_EQ(scheme + '|' + authority + '|' + path + '|' + query + '|' + fragment, parts) << uri;
   }
}

TEST(Url, AuthorityParts) {
   struct {
      char const *authority, *parts;
   } const cases[] = {
      {"user:x@host:8080", "user:x|host|8080"},
      {"host", "-|host|-"},
      {"a@b@c:1:2", "a|b@c|1:2"},
      {"host:", "-|host|"},
      {"@host", "-|@host|-"},
      {"user@", "-|user@|-"},
      {"a:b@:1", "-|a|b@:1"},
      {":80", ""},
      {":a@", ""},
      {"", ""},
   };
   for (auto const& [authority, parts] : cases) {
      std::string user = "-", host = "-", port = "-";
      bool const parsed = ParseURIAuthority(authority, user, host, port);
      // Empty parts in the table stand for a refusal, after which the three presets must be
      // unchanged.
      EXPECT_EQ(parsed, *parts != '\0') << authority;
      EXPECT_EQ(user + '|' + host + '|' + port, parsed ? parts : "-|-|-") << authority;
   }
}

TEST(Url, HttpUrlParts) {
   struct {
      char const *url, *parts;
   } const cases[] = {
      {"HTTPS://Srv:8443/Path?q=1", "1|srv|8443|/Path?q=1"},
      {"http://h", "0|h|80|"},
      {"https://h/", "1|h|443|/"},
      {"h:81/x", "0|h|81|/x"},
      {"h:/x", "0|h|0|/x"},
      {"h", "0|h|7|"},
      {"ftp://h/", "Invalid argument"},
      {"h/x?u=http://y", "Invalid argument"},
      {"http://h:http", "Error formatting number"},
      {"http://h:4294967376", "Number range exception"},
   };
   for (auto const& [url, parts] : cases) {
      // Each preset differs from what the parser should leave: secure and the "old" strings must
      // be overwritten, while port 7 must survive for "h", which has neither scheme nor port.
      bool secure = true;
      std::string host = "old", path = "old";
      int port = 7;
      std::string result;
      try {
         ParseHttpURL(url, secure, host, port, path);
         result = std::to_string(secure) + '|' + host + '|' + std::to_string(port) + '|' + path;
      } catch (Exception const& error) {
         // Failures are compared by their message. The port 4294967376 is 2^32 + 80, so a parser
         // that let it wrap around would wrongly report port 80.
         result = error.what();
      }
      EXPECT_EQ(result, parts) << url;
   }
}

TEST(Url, Query) {
   struct {
      char const* query;
      Params params;
   } const cases[] = {
      {"", {}},
      {"a=1&b=x%20y&a=3", {{"a", "3"}, {"b", "x y"}}},
      {"=v&k", {{"k", ""}}},
      {"a=&b=1&c=", {{"a", ""}, {"b", "1"}}},
      {"a=b=c&n%41me=%26&", {{"a", "bc"}, {"n%41me", "&"}}},
   };
   for (auto const& [query, expected] : cases) {
      Params params;
      ParseURIQuery(query, params);
      EXPECT_EQ(params, expected) << query;
   }
   // Parsing adds to a map that is already filled: "a" is replaced and "b" remains.
   Params params{{"a", "old"}, {"b", "kept"}};
   ParseParams("a=new", params);
   EXPECT_EQ(params, (Params{{"a", "new"}, {"b", "kept"}}));
}
