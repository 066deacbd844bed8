#include <sys/sysinfo.h>

#include <charconv>
#include <cstdio>
#include <cstdlib>

#include <tavrik/lib/err.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

#include "lib/user/memorySize.h"
#include "lib/user/procFile.h"

using Tavrik::Lib::FittedPages;
using Tavrik::Lib::kPageSize;
using Tavrik::Lib::ReadProcFile;

namespace {

// A figure of /proc/meminfo in kilobytes, 0 when unknown.
uint64_t HostinfoGetMemInfo(std::string const& name) {
   auto const text = ReadProcFile("/proc/meminfo", 4095);
   if (!text) {
      Warning("HOSTINFO: HostinfoGetMemInfo: Unable to open /proc/meminfo\n");
      return 0;
   }
   std::string const key = "\n" + name + ":";
   size_t const line = text->find(key);
   return line == text->npos ? 0 : std::strtoull(&(*text)[line + key.size()], nullptr, 10);
}

}

Bool Hostinfo_GetMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize, uint32_t* currentSize) {
   struct sysinfo memory;
   if (sysinfo(&memory) != 0) return false;
   uint64_t const unit = memory.mem_unit > 0 ? memory.mem_unit : 1;
   *minSize = 128;
   *maxSize = FittedPages(memory.totalram * unit);
   if (currentSize) {
      *currentSize = memory.freeram * unit / kPageSize + HostinfoGetMemInfo("Cached") / 4;
   }
   return true;
}

void Hostinfo_LogMemUsage() {
   auto const text = ReadProcFile("/proc/self/statm", 64);
   if (!text) return;
   int pages[7] = {};
   std::sscanf(text->c_str(), "%d %d %d %d %d %d %d", &pages[0], &pages[1], &pages[2], &pages[3],
               &pages[4], &pages[5], &pages[6]);
   Log("RUSAGE size=%d resident=%d share=%d trs=%d lrs=%d drs=%d dt=%d\n", pages[0], pages[1],
       pages[2], pages[3], pages[4], pages[5], pages[6]);
}

Bool Hostinfo_GetLoadAverage(uint32_t* load) {
   double averages[3];
   if (getloadavg(averages, 3) != 3) return false;
   *load = uint32_t(float(averages[0]) * 100);
   return true;
}

void Hostinfo_LogLoadAverage() {
   double averages[3];
   if (getloadavg(averages, 3) != 3) return;
   Log("LOADAVG: %.2f %.2f %.2f\n", averages[0], averages[1], averages[2]);
}

int64_t Hostinfo_GetSystemUpTime() {
   auto const text = ReadProcFile("/proc/uptime", 64);
   if (!text) {
      Warning("HOSTINFO: Failed to open /proc/uptime: %s\n", Err_ErrString());
      return 0;
   }
   double seconds;
   auto const [end, error] = std::from_chars(text->data(), text->data() + text->size(), seconds);
   if (error != std::errc()) {
      Warning("HOSTINFO: Failed to parse /proc/uptime\n");
      return 0;
   }
   return int64_t(seconds * 1000 * 1000);
}
