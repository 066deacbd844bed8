/*
 * Tells from the CPUID data whether a processor is a multi-core AMD one of family 15, up to model
 * 63.
 */
#include "app/service/loadFence.h"

namespace Tavrik::Service {

bool NeedsLoadFence(HostinfoCpuIdInfo const& processor) {
   uint32_t const signature = processor.version;
   uint32_t const family = signature >> 8 & 0xF, extendedFamily = signature >> 20 & 0xFF;
   // 0x30FF2 gives 15 + 16 * 3 = 63.
   uint32_t const model = (signature >> 4 & 0xF) + 16 * (signature >> 16 & 0xF);
   return processor.numLogCPUs > 1 && processor.vendor == HostinfoAmd && family == 0xF &&
          extendedFamily == 0 && model <= 63;
}

}
