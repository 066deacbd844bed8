#pragma once

#include <tavrik/lib/basicTypes.h>

// Overlapped I/O on a non-blocking descriptor or an SSL connection. An operation that can't move a
// byte at once is remembered; its caller polls the direction's descriptor and checks again, and
// keeps the buffer meanwhile. One thread at a time for each pipe. SIGPIPE never ends the process.
struct OvlPipe;

enum OvlStatus : int {
   OVL_STATUS_SUCCESS = 0,
   OVL_STATUS_PENDING = 1,
   OVL_STATUS_ALREADY_PENDING = 2,
   OVL_STATUS_NOT_PENDING = 3,
   OVL_STATUS_EOF = 4,
   OVL_STATUS_NO_MEMORY = 5,
   OVL_STATUS_INVALID_ARGUMENT = 6,
   OVL_STATUS_NOT_INITIALIZED = 7,
   OVL_STATUS_IO_ERROR = 9,
};

// What a handle is: the descriptor, or the address of an SSLSocketRecord.
enum : unsigned { OVL_KIND_DESCRIPTOR = 0, OVL_KIND_TLS = 1 };
enum : unsigned { OVL_READ = 0, OVL_WRITE = 1 };

extern "C" {

// They count the layer's users; without any, only Ovl_DestroyPipe works. Any thread.
TAVRIK_API Bool Ovl_Init();
TAVRIK_API void Ovl_Shutdown();

// On success the handle is the pipe's, which closes it at its end.
TAVRIK_API OvlStatus Ovl_CreatePipe(uintptr_t handle, unsigned kind, OvlPipe** pipe);
TAVRIK_API OvlStatus Ovl_DestroyPipe(OvlPipe* pipe);

// On success `done` bytes have moved, which may be fewer than `length`.
TAVRIK_API OvlStatus Ovl_StartIo(OvlPipe* pipe, unsigned direction, void* buffer, uint32_t length,
                                 uint32_t* done);
TAVRIK_API OvlStatus Ovl_CheckIoCompletion(OvlPipe* pipe, unsigned direction, uint32_t* done);
// The descriptor to poll; -1 on failure.
TAVRIK_API OvlStatus Ovl_GetCompletionEvent(OvlPipe* pipe, unsigned direction, int* descriptor);
}
