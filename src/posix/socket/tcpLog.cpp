/*
 * Publishes one logger through an atomic raw pointer. InitTCPLog creates it from the default
 * logger and returns the reference that the caller must hold until ReleaseTCPLog has withdrawn the
 * pointer.
 */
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

Ref<Service::Logger> InitTCPLog() {
   TAVRIK_ASSERT_TEXT(!sTCPLog, "__null == sTCPLog");
   Ref<Service::Logger> root = Service::HoldDefaultLogger();
   if (!root) throw NotInitializedException();
   Ref<Service::Logger> logger;
   root->CreateLogger("TCP", Service::Logger::quiet, logger);
   sTCPLog = logger.Get();
   return logger;
}

void ReleaseTCPLog(Service::Logger* own) {
   // A mismatch only overwrites the local copy of own.
   sTCPLog.compare_exchange_strong(own, nullptr);
}

}
