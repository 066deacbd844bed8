#pragma once

#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/owners.h"

// A key as an entry of a dictionary: the Base64 of its export under a password. Both throw
// std::bad_alloc.
namespace Tavrik::Lib {

CryptoError SetWrappedKey(CryptoDict& dict, std::string_view name, CryptoKey const* key,
                          char const* password);
CryptoError GetWrappedKey(CryptoDict const& dict, std::string_view name, char const* password,
                          KeyRef& key);

}
