#pragma once

#include <optional>

#include "lib/misc/secret.h"

// The encodings of key texts, for bytes that may be secret.
namespace Tavrik::Lib {

Secret EncodeBase64(std::string_view bytes);
std::optional<Secret> DecodeBase64(char const* text);

// Writes each byte that isn't plain as "%" and two lower-case hexadecimal digits.
void AppendEscaped(std::string_view bytes, bool (*isPlain)(unsigned char), Secret& text);

struct Unescaped {
   Secret bytes;
   bool hadLoneEscape = false;  // a "%" without two digits, which stands for itself
};
Unescaped Unescape(std::string_view text);

}
