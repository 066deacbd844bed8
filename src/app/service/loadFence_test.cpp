/*
 * Checks NeedsLoadFence on both sides of each of its limits.
 */
#include "app/service/loadFence.h"

#include <gtest/gtest.h>

namespace Tavrik::Service {
namespace {

TEST(LoadFence, IsForEarlyAmdProcessorsWithSeveralCores) {
   struct Case {
      char const* name;
      HostinfoCpuIdInfo processor;
      bool needsFence;
   };
   // Each later case fails one condition alone: 0x40F02 is model 0 + 16 * 4 = 64, 0x100F22 has an
   // extended family of 1, and the Intel signature would pass but for its vendor.
   for (auto const& [name, processor, needsFence] : std::initializer_list<Case>{
           {"model 63", {.vendor = HostinfoAmd, .version = 0x30FF2, .numLogCPUs = 2}, true},
           {"one core", {.vendor = HostinfoAmd, .version = 0x30FF2, .numLogCPUs = 1}, false},
           {"model 64", {.vendor = HostinfoAmd, .version = 0x40F02, .numLogCPUs = 2}, false},
           {"family 16", {.vendor = HostinfoAmd, .version = 0x100F22, .numLogCPUs = 2}, false},
           {"Intel", {.vendor = HostinfoIntel, .version = 0x00F29, .numLogCPUs = 2}, false}}) {
      SCOPED_TRACE(name);
      EXPECT_EQ(NeedsLoadFence(processor), needsFence);
   }
}

}
}
