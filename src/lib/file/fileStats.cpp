#include <tavrik/lib/file.h>
#include <tavrik/lib/log.h>

StatsBlock _stats_file_Blk;

namespace {

// The module counts nothing itself; a host program may.
char constexpr kCounterName[] = "file_Last";

}

void file_StatsLog(uint32_t epoch) {
   StatsBlock const& block = _stats_file_Blk;
   for (uint32_t i = 0; i < block.count; ++i) {
      if (block.counters[i] == 0) continue;
      Log("STAT %u %-26s %10d\n", epoch, kCounterName, int(block.counters[i]));
   }
   for (StatsInstance const* instance = block.instances; instance; instance = instance->next) {
      for (uint32_t i = 0; i < block.count; ++i) {
         if (instance->counters[i] == 0) continue;
         Log("STATINST %u %s:%-20s %-15s %10d\n", epoch, "file", instance->name, kCounterName,
             int(instance->counters[i]));
      }
   }
}
