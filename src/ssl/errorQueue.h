#pragma once

#include <string>

#include <tavrik/service/logger.h>

// OpenSSL tells why a call has failed through a queue of the calling thread.
namespace Tavrik::Ssl {

// Before a call: logs what earlier ones have left behind, so that it isn't taken for its own.
void ClearErrorQueue();
// After a failed call: logs all errors, unless the logger is null, and returns the oldest.
std::string GetErrorStringAndClearQueue(Ref<Service::Logger> const& log, char const* where,
                                        char const* operation, void const* object);

}
