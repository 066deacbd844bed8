#pragma once

#include <cstring>

#include <tavrik/lib/crypto.h>

namespace Tavrik::Lib {

// `table` ends with null.
template <class Descriptor>
CryptoError FindDescriptor(Descriptor const* const* table, char const* name,
                           Descriptor const** found) {
   while (*table && std::strcmp((*table)->name, name) != 0) ++table;
   *found = *table;
   return *found ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_ALGORITHM;
}

}
