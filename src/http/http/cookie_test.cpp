/*
 * Checks how a header's text is cut into cookie names, values and paths, and what comes out again
 * as text. Each table pairs an input with its exact output, and the input is printed when a case
 * fails. CreateCookieFromString leaves one cookie, while ParseCookieHeaderString hands cookies to
 * a callback one by one.
 */
#include <tavrik/http/cookie.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

using namespace Tavrik;
using namespace Tavrik::Http;

TEST(Cookie, FromText) {
   // With several pairs the last one wins: "a=1; b=2=3" gives b, cut at its first "=" only. A
   // quote without its partner stays in the value, yet a value that is nothing but one quote
   // becomes empty.
   struct {
      char const *text, *cookie;
   } const cases[] = {
      {"n=\"v\"; $Path=/a", "n=\"v\"; Path=/a"},
      {" n = v w ;;", "n=\"v w\"; Path=/"},
      {"a=1; b=2=3; $Version=1", "b=\"2=3\"; Path=/"},
      {"$Path=/a; n=v; $Path=/b", "n=\"v\"; Path=/a"},
      {"n=\"v; $Path=\"\"", "n=\"\"v\"; Path="},
      {"n=\"", "n=\"\"; Path=/"},
      {"n=; =v; v", "=\"\"; Path=/"},
      {"n=v\rw; a=1\r\nB: 2", "=\"\"; Path=/"},
   };
   for (auto const& [text, expected] : cases) {
      Ref<Cookie> cookie;
      CreateCookieFromString(text, false, cookie);
      EXPECT_EQ(cookie->ToString(), expected) << text;
   }
}

TEST(Cookie, FirstPathStays) {
   Ref<Cookie> cookie;
   CreateCookie("n", "v", cookie);
   EXPECT_EQ(cookie->GetPath(), "/");
   cookie->SetPath("/a");
   cookie->SetPath("/b");
   EXPECT_EQ(cookie->ToString(), "n=\"v\"; Path=/a");
}

// What a handler echoes must not become fields of their own.
TEST(Cookie, NoTextBreaksOutOfItsLine) {
   Ref<Cookie> cookie;
   EXPECT_THROW(CreateCookie("n", "v\r\nLocation: a", cookie), InvalidArgumentException);
   CreateCookie("n", "v", cookie);
   EXPECT_THROW(cookie->SetName("a\nb"), InvalidArgumentException);
   EXPECT_THROW(cookie->SetPath("/\r"), InvalidArgumentException);
   EXPECT_EQ(cookie->ToString(), "n=\"v\"; Path=/");
}

TEST(Cookie, FieldsAreSplit) {
   // Only with `true` is a plain "Path" the path of the cookie before it; otherwise it is a cookie
   // of its own. "Secure" and "$V=1" still reach the callback, as cookies with neither name nor
   // value.
   struct {
      char const* field;
      std::string fromResponse, fromRequest;
   } const cases[] = {
      {"", "", ""},
      {" ; ;;", "", ""},
      {"a=1; $Path=/x; b=2", "a=1/x b=2/ ", "a=1/x b=2/ "},
      {"a=1; Path=/x", "a=1/x ", "a=1/ Path=/x/ "},
      {"a=1; path=/x", "a=1/ path=/x/ ", "a=1/ path=/x/ "},
      {"a=1;; b=2;", "a=1/ b=2/ ", "a=1/ b=2/ "},
      {"$V=1; a=1", "=/ a=1/ ", "=/ a=1/ "},
      {"a=1; Secure", "a=1/ =/ ", "a=1/ =/ "},
   };
   for (auto const& [field, fromResponse, fromRequest] : cases) {
      std::string cookies;
      auto const collect = [&](Cookie* cookie) {
         cookies += cookie->GetName() + '=' + cookie->GetValue() + cookie->GetPath() + ' ';
      };
      ParseCookieHeaderString(field, true, collect);
      EXPECT_EQ(cookies, fromResponse) << field;
      cookies.clear();
      ParseCookieHeaderString(field, false, collect);
      EXPECT_EQ(cookies, fromRequest) << field;
   }
}
