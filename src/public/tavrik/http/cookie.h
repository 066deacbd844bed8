#pragma once

#include <string>

#include <tavrik/api.h>
#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::Http {

// A name and a value that a server leaves with its clients. It has no lock.
//
// ToString gives the text for a message's head: name="value"; Path=/ or, for a cookie that was read
// from a Set-Cookie field, name="value"; $Path=/. Nothing in it is escaped, but it is always one
// line: setters throw InvalidArgumentException for line breaks and zero bytes, and pairs that are
// read with such bytes are skipped.
class TAVRIK_API Cookie : public virtual Object {
public:
   virtual std::string GetName() = 0;
   virtual void SetName(std::string const& name) = 0;
   virtual std::string GetValue() = 0;
   virtual void SetValue(std::string const& value) = 0;
   virtual std::string GetPath() = 0;  // "/" unless set
   // Only the first path counts: later ones are ignored.
   virtual void SetPath(std::string const& path) = 0;
};

TAVRIK_API void CreateCookie(std::string const& name, std::string const& value,
                             Ref<Cookie>& cookie);
// Reads one cookie with its attributes: name=value; $Path=/. What isn't understood is skipped; the
// name may stay empty.
TAVRIK_API void CreateCookieFromString(std::string const& text, bool fromResponse,
                                       Ref<Cookie>& cookie);

// Calls back for each cookie in the value of a Set-Cookie field (`fromResponse`) or a Cookie field,
// in their order. Path is the only attribute known by its plain name: others, such as Secure, count
// as cookies of their own.
TAVRIK_API void ParseCookieHeaderString(std::string const& text, bool fromResponse,
                                        Functor<void, Cookie*> const& callback);

}
