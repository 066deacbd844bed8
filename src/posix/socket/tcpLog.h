#pragma once

#include <atomic>

#include <tavrik/service/logger.h>

namespace Tavrik::System {

// The "TCP" logger of everything that moves bytes; null while no thread pool runs. It stays valid
// on every thread that is enlisted in the pool.
extern std::atomic<Service::Logger*> sTCPLog;
// For code that runs on any thread: null on one that is not enlisted.
Service::Logger* GetTCPLog();

// There must be none; the caller keeps it alive. Throws NotInitializedException when there is no
// default logger.
Ref<Service::Logger> InitTCPLog();
// Does nothing when it is somebody else's by now.
void ReleaseTCPLog(Service::Logger* own);

}
