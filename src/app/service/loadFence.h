#pragma once

#include <tavrik/lib/hostInfo.h>

namespace Tavrik::Service {

// Whether this processor may run a load ahead of the locked operation before it: then
// AtomicUseFence has to be set. Some early AMD processors with several cores do.
bool NeedsLoadFence(HostinfoCpuIdInfo const& processor);

}
