#include "posix/pool/threadPoolSettings.h"

#include <algorithm>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>

namespace Tavrik::System {

ThreadPoolSettings::ThreadPoolSettings(Service::Config::View& config, Service::Logger* logger) {
   LabelInfo& io = labelInfo[int(ThreadLabel::Io)];
   LabelInfo& task = labelInfo[int(ThreadLabel::Task)];
   config.Get("IoMin", &io.min);
   config.Get("IoMax", &io.max);
   config.Get("TaskMin", &task.min);
   config.Get("TaskMax", &task.max);
   config.Get("MaxThreads", &maxThreads);
   config.Get("NumKeepAlive", &numKeepAliveThreads);
   config.Get("ThreadCheckTimeSecs", &threadCheckTimeSecs);
   config.Get("ThreadStackSizeKb", &threadStackSizeKb);
   ClampStackSize(logger);
   config.Get("catchWorkItemExceptions", &catchWorkItemExceptions);
   config.Get("generateExceptionOnWorkItem", &generateExceptionOnWorkItem);
   config.Get("generateExceptionOnIoHandler", &generateExceptionOnIoHandler);
   config.Get("MaxFdsPerThread", &maxFdsPerThread);
   config.Get("stressPartialWrites", &stressPartialWrites);

   TAVRIK_LOG(
      logger, verbose,
      "Thread info: Min Io, Max Io, Min Task, Max Task, Max Thread, Keepalive, thread kill, "
      "max fds: %1, %2, %3, %4, %5, %6, %7, %8",
      io.min, io.max, task.min, task.max, maxThreads, numKeepAliveThreads, threadCheckTimeSecs,
      maxFdsPerThread);
   LimitGroups();
}

void ThreadPoolSettings::ClampStackSize(Service::Logger* logger) {
   constexpr int kDefault = 256, kMin = 32, kMax = 2048;
   long long const size = threadStackSizeKb;
   if (static_cast<long long>(static_cast<unsigned long long>(size) * 1024) >= 1LL << 32) {
      TAVRIK_LOG(logger, warning,
                 "Illegal stack size value '%1' in configuration file, setting to default = %2",
                 size, kDefault);
      threadStackSizeKb = kDefault;
   } else if (size == 0) {
      threadStackSizeKb = kDefault;
   } else if (size < kMin) {
      TAVRIK_LOG(logger, warning, "Stack size value %1 smallerr than minStackSize %2, Set to min",
                 size, kMin);
      threadStackSizeKb = kMin;
   } else if (size > kMax) {
      TAVRIK_LOG(logger, warning, "Stack size value %1 bigger than maxStackSize %2, Set to max",
                 size, kMax);
      threadStackSizeKb = kMax;
   }
}

void ThreadPoolSettings::LimitGroups() {
   auto check = [](bool holds, char const* rule) {
      if (!holds) throw InvalidArgumentException(std::string("Thread pool settings break ") + rule);
   };
   int64_t reserved = 0;
   for (LabelInfo const& label : labelInfo) {
      check(label.min <= label.max, "min <= max");
      reserved += label.min;
   }
   check(numKeepAliveThreads <= maxThreads, "NumKeepAlive <= MaxThreads");
   check(reserved <= maxThreads, "IoMin + TaskMin <= MaxThreads");
   for (ThreadLabel group : {ThreadLabel::Io, ThreadLabel::Task}) {
      LabelInfo& label = labelInfo[int(group)];
      label.realMax = std::min<int64_t>(label.max, maxThreads - reserved + label.min);
      check(label.realMax > 0, "room for at least one item of each group");
   }
}

}
