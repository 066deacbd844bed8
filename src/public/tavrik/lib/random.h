#pragma once

#include <tavrik/lib/basicTypes.h>

extern "C" {

// Bytes fit for keys; false when the system gave none.
TAVRIK_API Bool Random_Crypto(size_t count, void* buffer);
}
