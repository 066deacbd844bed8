#pragma once

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/qudb/result.h>
#include <tavrik/lib/qudbPoll.h>

// What a connection talks to its peer through: messages of strings, framed as in pipeBuf.h. A pipe
// begins with the count 0: whoever keeps one, its maker too, calls AddRef. The implementation's own
// state follows the table. Its user makes one call at a time.

// The bits of GetIoState.
enum : unsigned {
   QUDB_IO_READABLE = 1,    // a whole message has been received
   QUDB_IO_WRITE_IDLE = 2,  // nothing is being sent: strings may be written
   QUDB_IO_BROKEN = 4,      // for good
   // Only in IQudbPipe2:
   QUDB_IO_UNSENT = 8,  // strings were written and not yet sent
   QUDB_IO_RECV_INITIATED = 16,
   QUDB_IO_SEND_INITIATED = 32,
};

enum : int { QUDB_FLUSH_START = 0, QUDB_FLUSH_UNTIL_SENT = 1, QUDB_FLUSH_UNTIL_REPLY = 2 };
enum : int { QUDB_BLOCK_NONE = 0, QUDB_BLOCK_WRITE = 1, QUDB_BLOCK_READ = 2 };

inline constexpr uint32_t QUDB_PIPE_NO_TIMEOUT = 0xFFFFFFFF;
// How long a connection, or a flush, waits for its peer.
inline constexpr uint32_t QUDB_PIPE_TIMEOUT_MS = 180000;

// A pipe whose user does the waiting.
struct QudbPipe {
   QudbPipe* (*AddRef)(QudbPipe* pipe);
   void (*Release)(QudbPipe* pipe);
   // QUDB_E_PIPE_WOULD_BLOCK while a message is being sent.
   int (*WriteStr)(QudbPipe* pipe, char const* text);
   // Ends the message and sends it. `mode` is a QUDB_FLUSH_ value.
   int (*Flush)(QudbPipe* pipe, int mode);
   // Waits until the write side is idle, or a message is readable. `which` is a QUDB_BLOCK_ value.
   int (*Block)(QudbPipe* pipe, int which);
   // QUDB_E_TIMEOUT after so long without progress; the pipe stays usable. A byte now and then is
   // no progress.
   int (*BlockTimeout)(QudbPipe* pipe, int which, uint32_t timeoutMs);
   unsigned (*GetIoState)(QudbPipe* pipe);
   // As QudbPipeBuf_ReadStr and QudbPipeBuf_AllocReadStr; QUDB_E_PIPE_WOULD_BLOCK without a
   // message.
   int (*ReadStr)(QudbPipe* pipe, char* buffer, size_t size);
   int (*AllocReadStr)(QudbPipe* pipe, MemPool* pool, char** text);
   // The descriptor to poll for that direction, or -1.
   int (*GetEvent)(QudbPipe* pipe, Bool forWrite);
   // Moves what can be moved without waiting: 0 when there was progress, else 1.
   int (*ProcessIO)(QudbPipe* pipe);
};

enum QudbPipe2CompletionType : int { QUDB_PIPE2_SEND = 0, QUDB_PIPE2_RECV = 1 };

// A pipe that can also call back. At most one send and one receive are initiated at a time
// (QUDB_E_IN_PROGRESS). `fn` never runs inside one of these calls, and none of them, nor the last
// Release, may wait for a running `fn`: that may itself be waiting for the caller.
struct IQudbPipe2 {
   IQudbPipe2* (*AddRef)(IQudbPipe2* pipe);
   void (*Release)(IQudbPipe2* pipe);
   int (*WriteStr)(IQudbPipe2* pipe, char const* text);
   int (*ReadStr)(IQudbPipe2* pipe, char* buffer, size_t size);
   int (*AllocReadStr)(IQudbPipe2* pipe, MemPool* pool, char** text);
   // Sends what was written, as one message, and waits until it is gone.
   int (*Send)(IQudbPipe2* pipe, uint32_t timeoutMs);
   // Waits until a message is readable, also while a receive is initiated.
   int (*Recv)(IQudbPipe2* pipe, uint32_t timeoutMs);
   // 0 when all is sent already; 1 when fn(data) will be called.
   int (*SendInitiate)(IQudbPipe2* pipe, QudbPollFn fn, void* data);
   // 0 when a message is readable already; 1 when fn(data) will be called.
   int (*RecvInitiate)(IQudbPipe2* pipe, QudbPollFn fn, void* data);
   // For `fn`: 0 when the operation is complete, 1 when `fn` will be called again.
   // QUDB_E_BAD_STATE when none is initiated, as when Recv or WaitSend has come first.
   int (*CheckIOCompletion)(IQudbPipe2* pipe, QudbPipe2CompletionType type);
   // Waits for an initiated send, if there is one.
   int (*WaitSend)(IQudbPipe2* pipe, uint32_t timeoutMs);
   unsigned (*GetIoState)(IQudbPipe2* pipe);
};

extern "C" {

// A pipe over a non-blocking descriptor or, with `isTls`, the address of an SSL connection. It owns
// the handle. Null on failure.
TAVRIK_API QudbPipe* QudbPipe_AllocOnStreams(uintptr_t handle, Bool isTls);

// Takes a reference on both. The poll object must take QUDB_POLL_WRITE, and keep its registrations
// in force. Null on failure.
TAVRIK_API IQudbPipe2* QudbPipe2_AllocOnPipe(QudbPipe* pipe, IQudbPoll* poll);
}
