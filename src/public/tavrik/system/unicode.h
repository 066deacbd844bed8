#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

// UTF-8 to one wide character each, up to U+FFFF. What is no such text becomes "?", with a warning
// on the default logger; without a default logger it throws NotInitializedException.
TAVRIK_API std::wstring ToUCS2(std::string const& text);
TAVRIK_API std::wstring UTF8ToUTF16(std::string const& text);

// Characters above U+FFFF are dropped.
TAVRIK_API std::string ToUTF8(std::wstring const& text);
TAVRIK_API std::string UTF16ToUTF8(std::wstring const& text);

// Any bytes to printable ASCII that is safe in names, and back: "a+b" is "a+Kw-b". The bytes
// between "+" and "-" are in base64 with "," for "/".
TAVRIK_API std::string UTF8ToUTF7NS(std::string const& text);
TAVRIK_API std::string UTF7NSToUTF8(std::string const& text);

// Replaces each byte that belongs to no valid character by "?".
TAVRIK_API void ScrubUTF8(std::string& text);

}
