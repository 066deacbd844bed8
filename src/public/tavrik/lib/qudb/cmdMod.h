#pragma once

#include <tavrik/lib/qudb/result.h>
#include <tavrik/lib/qudbPoll.h>

// Serves the commands that peers write below "/db/info/cmd/##/": queries, run with the rights of
// the peer's connection. A command sees only what a subscription would send that peer, and ends
// with QUDB_E_TIMEOUT after 10 s, and with QUDB_E_NO_MEMORY for a filter above 2 MiB or results
// above 256 MiB. The results and the status go to the peer, and then the record leaves this
// database.
struct QudbCmdMod;
struct QudbCtx;

extern "C" {

// For the context's database and user; commands run on the poll object's threads. Sets
// "/db/info/cmdEnabled", and gives QUDB_E_EXISTS when that is true already.
TAVRIK_API int QudbCmdMod_AllocCmdMod(QudbCtx* ctx, IQudbPoll* poll, QudbCmdMod** module);
// A command that is running still finishes. "cmdEnabled" stays as it is. Null is allowed.
TAVRIK_API void QudbCmdMod_FreeCmdMod(QudbCmdMod* module);
}
