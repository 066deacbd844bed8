#pragma once

#include <tavrik/lib/qudb/pipe.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/stream.h>

// The database's procedural tables, on the thread pool and on streams. Both objects begin with the
// count 0: the caller takes the first reference with AddRef.
namespace Tavrik::Qudb {

// Each registration leads to at most one call, on a worker of the registering thread's pool;
// QUDB_E_FAIL on a thread that is not enlisted. There are no timers, and QUDB_POLL_WRITE is refused
// with QUDB_E_NOT_IMPLEMENTED. The last Release cancels what is still registered.
TAVRIK_API IQudbPoll* IQudbPoll_Alloc();

// Made on an enlisted thread, whose pool runs the callbacks; after that any thread may use it. The
// last Release closes the stream. Throws QudbError without memory.
//
// - Send and Recv need no worker, so workers may call them however many do. For that the pipe has a
//   thread of its own from its first Recv on, and Send sets the stream's write timeout.
// - The end of the stream is QUDB_E_PIPE_BROKEN. A wait that runs out, or is ended by the pool's
//   shutdown, is QUDB_E_PIPE_READ_FAILED or QUDB_E_PIPE_WRITE_FAILED.
// - An operation that is initiated always calls back. The first callback of each direction is kept
//   for good: later calls pass the same, or null.
TAVRIK_API IQudbPipe2* IQudbPipe2_Alloc(Service::Logger* logger, System::Stream* stream);

}
