#pragma once

#include <tavrik/lib/basicTypes.h>

enum : int { QUDB_POLL_READ = 1, QUDB_POLL_WRITE = 2 };

using QudbPollFn = void (*)(void* data);

// The database owns no thread: it asks one of these, which its host supplies, to call it back. The
// implementation's own state follows the table.
//
// `fn` runs on a thread of the implementation, never inside one of these calls, and may make them
// itself. They come from any thread, with locks held: none may wait for a running `fn`.
struct IQudbPoll {
   void (*AddRef)(IQudbPoll* poll);
   void (*Release)(IQudbPoll* poll);
   // Calls fn(data) when the descriptor is ready. Negative on failure. A wait-queue pool is content
   // with one call; a pipe needs calls until it unregisters.
   int (*Register)(IQudbPoll* poll, int flags, QudbPollFn fn, void* data, int fd);
   void (*Unregister)(IQudbPoll* poll, int flags, QudbPollFn fn, void* data);
   // Calls fn(data) every period. Negative on failure. Null when there are no timers.
   int (*RegisterTimer)(IQudbPoll* poll, QudbPollFn fn, void* data, uint32_t periodMicroseconds);
   void (*UnregisterTimer)(IQudbPoll* poll, QudbPollFn fn, void* data);
};
