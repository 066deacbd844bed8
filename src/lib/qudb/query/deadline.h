#pragma once

#include <chrono>

#include <tavrik/lib/qudb/query.h>

namespace Tavrik::Qudb {

using QueryClock = std::chrono::steady_clock;

// Qudb_ExecuteQuery for the queries of others: nested EXISTS can run for years. Gives
// QUDB_E_TIMEOUT soon after the deadline.
int ExecuteQueryUntil(QudbQuery* query, QudbCtx* ctx, QudbExecError* error,
                      QueryClock::time_point deadline);

}
