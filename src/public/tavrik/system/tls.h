#pragma once

#include <tavrik/api.h>

namespace Tavrik::System {

// The number of a per-thread slot: its index in the low 16 bits, above it a version, so that what a
// thread still holds under a released key is never taken for an object of the next one.
using TlsKey = int;

// A component reserves one key and keeps its object in Thread::GetTls and SetTls. Any thread.
TAVRIK_API TlsKey ReserveTlsKey();
TAVRIK_API void ReleaseTlsKey(TlsKey key);

}
