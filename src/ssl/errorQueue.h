#pragma once

#include <string>

// OpenSSL tells why a call has failed through a queue of the calling thread.
namespace Tavrik::Ssl {

// Before a call: logs what earlier ones have left behind, so that it isn't taken for its own.
void ClearErrorQueue();
// After a failed call: logs all errors and returns the oldest.
std::string GetErrorStringAndClearQueue(char const* where, char const* operation,
                                        void const* object);

}
