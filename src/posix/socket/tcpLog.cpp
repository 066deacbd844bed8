#include "posix/socket/tcpLog.h"

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::System {

constinit std::atomic<Service::Logger*> sTCPLog = nullptr;

Service::Logger* GetTCPLog() {
   return sTCPLog && IsEnlisted() ? sTCPLog.load() : nullptr;
}

void InitTCPLog() {
   TAVRIK_ASSERT_TEXT(!sTCPLog, "__null == sTCPLog");
   Ref<Service::Logger> root = Service::HoldDefaultLogger();
   if (!root) throw NotInitializedException();
   Ref<Service::Logger> logger;
   root->CreateLogger("TCP", Service::Logger::quiet, logger);
   logger->IncRef();
   sTCPLog = logger.Get();
}

void ReleaseTCPLog() {
   if (Service::Logger* logger = sTCPLog.exchange(nullptr)) logger->DecRef();
}

}
