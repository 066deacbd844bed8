#pragma once

#include <string>

#include <tavrik/http/cookie.h>

namespace Tavrik::Http {

// A client's cookies, by their exact names. It knows nothing of domains, paths or expiry: all are
// sent with every request, and attributes such as Expires=... are cookies like others. Any number
// of threads and user agents may share one.
class TAVRIK_API CookieStore : public virtual Object {
public:
   // Replaces one of the same name. One without a name, such as a bare "Secure", is ignored.
   virtual void SetCookie(Cookie* cookie) = 0;
   // False, and `out` stays, when there is none.
   virtual bool GetCookie(std::string const& name, Ref<Cookie>& out) = 0;
   // Appends all, in no particular order.
   virtual void GetCookies(RefList<Cookie>& out) = 0;
   // The value for a Cookie field; empty without cookies.
   virtual std::string GetHeaderString() = 0;
};

// `initial` is read like the value of a Set-Cookie field.
TAVRIK_API void CreateCookieStore(std::string const& initial, Ref<CookieStore>& out);

}
