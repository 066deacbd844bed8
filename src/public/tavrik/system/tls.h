#pragma once

#include <tavrik/api.h>

namespace Tavrik::System {

// The number of a per-thread slot: its index in the low 16 bits, above it a version, so that what a
// thread still holds under a released key is never taken for an object of the next one.
using TlsKey = int;

// A component reserves one key and keeps its object in Thread::GetTls and SetTls. Any thread.
TAVRIK_API TlsKey ReserveTlsKey();
// From now on the key reads as empty and stores nothing. What a thread still holds under it goes
// when that thread ends, or when it uses the key that gets the index next.
TAVRIK_API void ReleaseTlsKey(TlsKey key);

}
