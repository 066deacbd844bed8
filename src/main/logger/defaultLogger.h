#pragma once

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// GetDefaultLogger for callers that must not be disturbed by its replacement: a reference, empty
// when there is no default logger.
Ref<Logger> HoldDefaultLogger() noexcept;

}
