#include <cpuid.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <memory>

#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/stdIo.h>

#include "lib/misc/heapText.h"
#include "lib/user/cpuTopology.h"

using Tavrik::Lib::CpuidRegisters;
using Tavrik::Lib::CpuTopology;
using Tavrik::Lib::HeapText;

namespace {

// All 0 when the processor doesn't have the leaf.
CpuidRegisters Cpuid(uint32_t leaf) {
   CpuidRegisters result;
   __get_cpuid_count(leaf, 0, &result.eax, &result.ebx, &result.ecx, &result.edx);
   return result;
}

// -1 when the file can't be read.
int CountProcessors() {
   struct Close {
      void operator()(FILE* file) const { std::fclose(file); }
   };
   std::unique_ptr<FILE, Close> const file(std::fopen("/proc/cpuinfo", "re"));
   if (!file) return -1;
   int count = 0;
   for (char* text; StdIO_ReadNextLine(file.get(), &text, 0, nullptr) == 2;) {
      HeapText const line(text);
      if (std::strncmp(text, "processor", 9) == 0) ++count;
   }
   return count;
}

CpuTopology GetTopology(int vendor, char const* vendorName, CpuidRegisters const& leaf1) {
   CpuTopology topology;
   switch (vendor) {
      case HostinfoIntel:
         topology = CpuTopology::OfIntel(leaf1, Cpuid(4));
         Log("HOSTINFO: Seeing Intel CPU, numCoresPerCPU %u numThreadsPerCore %u.\n",
             topology.coresPerCpu, topology.threadsPerCore);
         break;
      case HostinfoAmd:
         topology = CpuTopology::OfAmd(leaf1, Cpuid(0x80000008));
         Log("HOSTINFO: Seeing AMD CPU, numCoresPerCPU %u numThreadsPerCore %u.\n",
             topology.coresPerCpu, topology.threadsPerCore);
         break;
      default:
         Log(
            "HOSTINFO: Unknown CPU vendor \"%s\" seen, assuming one core per CPU and one thread "
            "per core.\n",
            vendorName);
   }
   return topology;
}

uint32_t AtLeastOne(uint32_t count, char const* name) {
   if (count > 0) return count;
   Log("HOSTINFO: %s is 0, bumping to 1.\n", name);
   return 1;
}

}

int Hostinfo_NumCPUs() {
   static constinit std::atomic<int> known = 0;
   if (int const count = known) return count;

   int const count = CountProcessors();
   if (count > 0) {
      known = count;
      return count;
   }
   if (count < 0) {
      Msg_Post(MsgError, "@&!*@*@(msg.hostlinux.opencpuinfo)Could not open /proc/cpuinfo.\n");
   } else {
      Msg_Post(MsgError,
               "@&!*@*@(msg.hostlinux.readcpuinfo)Could not determine the number of processors "
               "from /proc/cpuinfo.\n");
   }
   return -1;
}

Bool Hostinfo_GetCpuid(HostinfoCpuIdInfo* info) {
   if (__get_cpuid_max(0, nullptr) == 0) {
      Warning("HOSTINFO: No CPUID information available.\n");
      return false;
   }
   CpuidRegisters const leaf0 = Cpuid(0), leaf1 = Cpuid(1);
   char vendorName[13] = {};
   std::memcpy(vendorName, &leaf0.ebx, 4);
   std::memcpy(vendorName + 4, &leaf0.edx, 4);
   std::memcpy(vendorName + 8, &leaf0.ecx, 4);
   int vendor = HostinfoOtherVendor;
   if (std::strcmp(vendorName, "GenuineIntel") == 0) vendor = HostinfoIntel;
   if (std::strcmp(vendorName, "AuthenticAMD") == 0) vendor = HostinfoAmd;

   CpuTopology const topology = GetTopology(vendor, vendorName, leaf1);
   int const logical = Hostinfo_NumCPUs();
   if (logical == -1) {
      Warning("HOSTINFO: Failed to get logical CPU count.\n");
      return false;
   }
   uint32_t const logicalPerCpu = topology.coresPerCpu * topology.threadsPerCore;

   info->vendor = vendor;
   info->version = leaf1.eax;
   info->family = leaf1.eax >> 8 & 0xF;
   info->model = leaf1.eax >> 4 & 0xF;
   info->stepping = leaf1.eax & 0xF;
   info->type = leaf1.eax >> 12 & 0x3;
   info->features = leaf1.edx;
   info->extendedFeatures = leaf1.ecx;
   info->numPhysCPUs = AtLeastOne(logical / logicalPerCpu, "numPhysCPUs");
   info->numCores = AtLeastOne(logical / topology.threadsPerCore, "numCores");
   info->numLogCPUs = logical;
   Log("HOSTINFO: This machine has %u physical CPUS, %u total cores, and %u logical CPUs.\n",
       info->numPhysCPUs, info->numCores, info->numLogCPUs);
   return true;
}
