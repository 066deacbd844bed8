#pragma once

#include <tavrik/lib/qudb/context.h>

// Counters that keep a ring of their last samples, and publish "min", "avg", "max" and "val" (the
// latest) below their path. All ones, published as -1, stands for no value.
//
// The ring belongs to the process that created the counter, and "ptr" holds its address. Where that
// is no ring of this process the calls give QUDB_E_FAIL, for a null address QUDB_E_NO_SCHEMA, and
// without a counter 1. Qudb_Unset clears a counter whose ring is gone. One thread at a time samples
// and publishes; any may delete meanwhile.
extern "C" {

// Declares the schema at base/name/.
TAVRIK_API int QudbStats_DeclCounter(QudbDb* db, char const* base, char const* name);

// These two belong outside transactions: the ring comes and goes at once, whatever a commit gives.

// QUDB_E_EXISTS when there is one; QUDB_E_BAD_ARG for a count below 1.
TAVRIK_API int QudbStats_CreateCounter(QudbCtx* ctx, char const* path, int sampleCount);
// Unsets all below the path. Nothing else frees the ring.
TAVRIK_API int QudbStats_DeleteCounter(QudbCtx* ctx, char const* path);
// 0 when it does, else 1.
TAVRIK_API int QudbStats_Exists(QudbCtx* ctx, char const* path);

// With the interval 0 the value is the sample. Else the sample is its rise since the last call for
// each 1000 units of the interval: none at first, after a fall, or for an interval of all ones.
TAVRIK_API int QudbStats_SampleCounter(QudbCtx* ctx, char const* path, uint64_t value,
                                       uint64_t interval);
TAVRIK_API int QudbStats_PublishCounter(QudbCtx* ctx, char const* path);
TAVRIK_API int QudbStats_GetLastSample(QudbCtx* ctx, char const* path, uint64_t* sample);
}
