#pragma once

#include <tavrik/lib/crypto.h>

namespace Tavrik::Lib {

CryptoSettings const& CurrentCryptoSettings();

}
