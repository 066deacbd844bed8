#pragma once

#include <cstdint>
#include <string>

struct WQPool;
struct WQPoolRegistration;

namespace Tavrik::Qudb {

// Longer names leave no room for those of their mutexes and FIFOs.
size_t constexpr kMaxPoolName = 200;

// Removes the FIFOs that killed processes have left of the shared heap with this tag.
void RemoveWakeUpFifos(std::string const& directory, uint64_t tag);

// WQPool_Unregister for a process that has ended. The FIFO goes with the last registration.
void RemoveAbandonedRegistration(WQPool* wqp, WQPoolRegistration* registration);

}
