#pragma once

#include <algorithm>
#include <cstdint>

namespace Tavrik::Lib {

struct CpuidRegisters {
   uint32_t eax = 0;
   uint32_t ebx = 0;
   uint32_t ecx = 0;
   uint32_t edx = 0;
};

// What one processor package holds. Virtual machines report figures that don't fit together:
// neither count is ever 0.
struct CpuTopology {
   uint32_t coresPerCpu = 1;
   uint32_t threadsPerCore = 1;

   // `leaf4` is all 0 where there is none.
   static CpuTopology OfIntel(CpuidRegisters const& leaf1, CpuidRegisters const& leaf4) {
      bool const hasThreads = leaf1.edx >> 28 & 1;
      if (!hasThreads) return {};
      uint32_t const logicalPerCpu = leaf1.ebx >> 16 & 0xFF;
      uint32_t const cores = (leaf4.eax >> 26 & 0x3F) + 1;
      return {cores, std::max(logicalPerCpu / cores, 1u)};
   }

   // `leaf80000008` is all 0 where there is none.
   static CpuTopology OfAmd(CpuidRegisters const& leaf1, CpuidRegisters const& leaf80000008) {
      uint32_t family = leaf1.eax >> 8 & 0xF;
      if (family == 0xF) family += leaf1.eax >> 20 & 0xFF;
      return {family == 0xF ? (leaf80000008.ecx & 0xFF) + 1 : 1, 1};
   }
};

}
