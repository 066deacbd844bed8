#pragma once

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/qudb/result.h>

// One direction of a pipe between databases. A message is any number of strings and a NUL; a string
// is its length in hexadecimal, a blank and its bytes: "3 abc2 xy\0". Null and the empty string are
// the same. With compression, on which both ends must have agreed, the direction is one zlib stream
// that is flushed after each message. One thread at a time.
struct QudbPipeBuf;

extern "C" {

// Null without memory.
TAVRIK_API QudbPipeBuf* QudbPipeBuf_Alloc(Bool isWriter, Bool compress);
// Null is allowed.
TAVRIK_API void QudbPipeBuf_Free(QudbPipeBuf* buf);
// Keeps the first `used` bytes and gives back the memory beyond. (0, 0) empties the buffer.
TAVRIK_API Bool QudbPipeBuf_Reset(QudbPipeBuf* buf, uint32_t position, uint32_t used);
TAVRIK_API Bool QudbPipeBuf_IsEmpty(QudbPipeBuf const* buf);

// Writing: QUDB_E_NO_MEMORY, or QUDB_E_PIPE_WRITE_FAILED when compression fails.
TAVRIK_API int QudbPipeBuf_WriteStr(QudbPipeBuf* buf, char const* text);
TAVRIK_API int QudbPipeBuf_WriteEOM(QudbPipeBuf* buf);
// The bytes that are still to be sent, and their number.
TAVRIK_API char* QudbPipeBuf_GetNextBuf(QudbPipeBuf* buf);
TAVRIK_API uint32_t QudbPipeBuf_GetNextUsed(QudbPipeBuf const* buf);
TAVRIK_API void QudbPipeBuf_MovePos(QudbPipeBuf* buf, uint32_t sent);

// Reading: 0 when these bytes complete a message, else 1. QUDB_E_PIPE_READ_FAILED for a message
// above 512 MiB; QUDB_E_PIPE_WRITE_FAILED for what can't be decompressed.
TAVRIK_API int QudbPipeBuf_AddInput(QudbPipeBuf* buf, void const* bytes, uint32_t length);
// 0 when more strings follow, in this message or in another whole one; 1 for the last.
// QUDB_E_BUFFER_TOO_SMALL leaves the string where it is; QUDB_E_PIPE_READ_FAILED for bad framing.
TAVRIK_API int QudbPipeBuf_ReadStr(QudbPipeBuf* buf, char* buffer, size_t size);
// The same with a new text from the pool, null for the empty one.
TAVRIK_API int QudbPipeBuf_AllocReadStr(QudbPipeBuf* buf, MemPool* pool, char** text);
}
