/*
 * Moves bytes through a descriptor or a TLS record, keeping at most one unfinished transfer for
 * each direction. Ovl_StartIo tries at once; if that would block, the buffer stays pending in the
 * pipe, the caller waits for the descriptor from Ovl_GetCompletionEvent, and Ovl_CheckIoCompletion
 * tries again. Ovl_Init and Ovl_Shutdown keep a count for the whole process, which must be above
 * zero for pipes to be created or used for I/O.
 */
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <new>
#include <optional>

#include <tavrik/lib/ovl.h>
#include <tavrik/lib/ssl.h>

#include "posix/descriptor.h"

using namespace Tavrik::System;

struct OvlPipe {
   int descriptor;
   SSLSocketRecord* tls;  // or null
   // Indexed by direction. A value means that a transfer is under way, even when its span is
   // empty. The bytes are the caller's and must stay valid until the transfer ends.
   std::optional<std::span<char>> pending[2];
};

namespace {

std::atomic<int> users = 0;

// Must come before any use of `pending`: it keeps a null pipe and a direction outside the array
// away from it.
OvlStatus Check(OvlPipe const* pipe, unsigned direction) {
   if (users <= 0) return OVL_STATUS_NOT_INITIALIZED;
   return pipe && direction <= OVL_WRITE ? OVL_STATUS_SUCCESS : OVL_STATUS_INVALID_ARGUMENT;
}

ssize_t Transfer(OvlPipe const& pipe, unsigned direction, std::span<char> bytes) {
   if (direction == OVL_READ) {
      return pipe.tls ? SSL_Read(pipe.tls, bytes.data(), bytes.size())
                      : ReadNow(pipe.descriptor, bytes.data(), int(bytes.size()));
   }
   return pipe.tls ? SSL_Write(pipe.tls, bytes.data(), bytes.size())
                   : WriteNow(pipe.descriptor, bytes.data(), int(bytes.size()));
}

// Serves the first try and each later one. Whatever isn't EAGAIN ends the transfer, and a part
// counts as success: if 40 of 100 bytes move, `done` is 40 and nothing stays pending.
OvlStatus OvlHostStartIo(OvlPipe& pipe, unsigned direction, std::span<char> bytes, uint32_t* done) {
   ssize_t moved;
   do {
      moved = Transfer(pipe, direction, bytes);
   } while (moved < 0 && errno == EINTR);

   *done = std::max<ssize_t>(moved, 0);
   if (moved < 0 && errno == EAGAIN) {
      // The same span is used for the next try, as OpenSSL wants a write repeated with the same
      // arguments.
      pipe.pending[direction] = bytes;
      return OVL_STATUS_PENDING;
   }
   pipe.pending[direction].reset();
   if (moved < 0) return OVL_STATUS_IO_ERROR;
   // Only for a read does a count of 0 mean the end.
   return moved == 0 && direction == OVL_READ ? OVL_STATUS_EOF : OVL_STATUS_SUCCESS;
}

}

Bool Ovl_Init() {
   ++users;
   return true;
}

void Ovl_Shutdown() {
   // A plain decrement could take the count below zero after one call too many. A failed exchange
   // reloads `seen`, so the check for zero is made afresh.
   for (int seen = users; seen > 0 && !users.compare_exchange_weak(seen, seen - 1);) {
   }
}

OvlStatus Ovl_CreatePipe(uintptr_t handle, unsigned kind, OvlPipe** pipe) {
   *pipe = nullptr;
   if (users <= 0) return OVL_STATUS_NOT_INITIALIZED;
   auto const tls = kind == OVL_KIND_TLS ? reinterpret_cast<SSLSocketRecord*>(handle) : nullptr;
   // This also refuses a TLS kind whose handle is null.
   if (kind != OVL_KIND_DESCRIPTOR && !tls) return OVL_STATUS_INVALID_ARGUMENT;
   int const descriptor = tls ? SSL_GetFd(tls) : int(handle);
   // Plain sockets are the one case that goes without IgnoreBrokenPipes; a descriptor that fstat
   // can't examine gets it too.
   if (struct stat status; tls || fstat(descriptor, &status) < 0 || !S_ISSOCK(status.st_mode))
      IgnoreBrokenPipes();
   *pipe = new (std::nothrow) OvlPipe{descriptor, tls};
   return *pipe ? OVL_STATUS_SUCCESS : OVL_STATUS_NO_MEMORY;
}

OvlStatus Ovl_DestroyPipe(OvlPipe* pipe) {
   // The pipe owns its handle. SSL_Shutdown frees the TLS record, and closes the descriptor only
   // if the record owns it.
   if (pipe) pipe->tls ? SSL_Shutdown(pipe->tls) : close(pipe->descriptor);
   delete pipe;
   return OVL_STATUS_SUCCESS;
}

OvlStatus Ovl_StartIo(OvlPipe* pipe, unsigned direction, void* buffer, uint32_t length,
                      uint32_t* done) {
   if (OvlStatus const status = Check(pipe, direction)) return status;
   if (pipe->pending[direction]) return OVL_STATUS_ALREADY_PENDING;
   // ReadNow and WriteNow take an int, so a longer request is cut to INT_MAX; `done` tells how
   // much was moved.
   return OvlHostStartIo(*pipe, direction,
                         {static_cast<char*>(buffer), std::min<size_t>(length, INT_MAX)}, done);
}

OvlStatus Ovl_CheckIoCompletion(OvlPipe* pipe, unsigned direction, uint32_t* done) {
   if (OvlStatus const status = Check(pipe, direction)) return status;
   if (!pipe->pending[direction]) return OVL_STATUS_NOT_PENDING;
   return OvlHostStartIo(*pipe, direction, *pipe->pending[direction], done);
}

OvlStatus Ovl_GetCompletionEvent(OvlPipe* pipe, unsigned direction, int* descriptor) {
   OvlStatus const status = Check(pipe, direction);
   *descriptor = status == OVL_STATUS_SUCCESS ? pipe->descriptor : -1;
   return status;
}
