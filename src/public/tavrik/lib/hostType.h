#pragma once

#include <tavrik/lib/basicTypes.h>

// Whether the program runs on the hypervisor's own kernel: here, never.
extern "C" {

TAVRIK_API Bool HostType_OSIsQUK();
TAVRIK_API Bool HostType_OSIsPureQUK();
TAVRIK_API Bool HostType_OSIsQUK64();
TAVRIK_API Bool IsWin95();
}
