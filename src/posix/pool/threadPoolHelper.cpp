/*
 * Does the I/O of registered items and later reports how it went. TryIo or ProcessIo comes first
 * and keeps the outcome as plain numbers; InvokeWork turns these into an exception, or null, and
 * passes it to Complete. Readers and writers move bytes, while socket watchers just interpret the
 * reported events.
 */
#include "posix/pool/threadPoolHelper.h"

#include <sys/socket.h>

#include <algorithm>
#include <new>

#include <tavrik/formatter.h>
#include <tavrik/system/systemException.h>

#include "posix/descriptor.h"
#include "posix/socket/tcpLog.h"
#include "system/stream/spareErrors.h"

namespace Tavrik::System {

constinit std::atomic<bool> HandleWriter::_stressPartialWrites = false;

bool IoWorker::ProcessIoIfReady() {
   pollfd entry = {_handle, short(_events), 0};
   // The timeout of 0 keeps this from blocking. Errors and hang-ups count as ready too and reach
   // ProcessIo in revents.
   if (poll(&entry, 1, 0) != 1) return false;
   ProcessIo(entry.revents);
   return true;
}

void IoWorker::SetSocketErrorFromMask(int revents) {
   if (revents & POLLNVAL) {
      SetCanceled();
   } else if (revents & POLLERR) {
      int pending = 0;
      socklen_t size = sizeof(pending);
      // Reading SO_ERROR also clears it, so the value must be kept now. If the call itself fails,
      // its errno stands in.
      if (getsockopt(_handle, SOL_SOCKET, SO_ERROR, &pending, &size) != 0) pending = errno;
      SetError(pending ? pending : ENOTCONN);
      if (!pending) _unexplainedEvents = revents;
   } else if ((revents & POLLHUP) && !(revents & POLLIN)) {
      SetError(ENOTCONN);
   }
}

std::unique_ptr<Exception> IoWorker::MakeException() const {
   if (!_error) return nullptr;
   if (_error == kCanceled) return std::make_unique<CanceledException>();
   if (!_unexplainedEvents) return std::make_unique<SystemException>(_error);
   return std::make_unique<SystemException>(
      _error, MessageFormatter::ASPrint("%1 (poll revent=%2)", GetErrorMessage(_error),
                                        PrintFormatter(_unexplainedEvents, "0x%X")));
}

// Waiting for memory could last for ever: what the functor holds may be what is missing.
void IoWorker::InvokeWork() {
   std::unique_ptr<Exception> error;
   try {
      error = MakeException();
   } catch (std::bad_alloc const&) {
      SpareErrors& spare = SpareErrors::Get();
      if (_error == kCanceled) return Complete(&spare.canceled);
      return Complete(&spare.outOfMemory);
   }
   Complete(error.get());
}

void NormalIo::ProcessIo(int revents) {
   if (revents & POLLNVAL) SetCanceled();
   SetResult(revents, revents & POLLNVAL || _bufLen <= 0 ? 0 : Transfer());
}

void NormalIo::SetResult(int revents, ssize_t moved) {
   // errno has to be read before anything else can change it, the logging below included.
   if (moved < 0) SetError(errno);
   _bufProcessed = std::max<ssize_t>(moved, 0);
   TAVRIK_LOG(sTCPLog.load(), info,
              "%1::ProcessIo(mask=%2), _handle=%3, _bufProcessed=%4, _exception=%5", GetName(),
              PrintFormatter(revents, "0x%X"), _handle, _bufProcessed, MakeException().get());
}

ssize_t HandleReader::Transfer() {
   return ReadNow(_handle, _buf, _bufLen);
}

ssize_t HandleWriter::Send() const {
   return send(_handle, _buf, GetCount(), MSG_DONTWAIT | MSG_NOSIGNAL);
}

ssize_t HandleWriter::Transfer() {
   ssize_t const sent = WriteNow(_handle, _buf, GetCount());
   // The buffer may have filled up since the descriptor was reported. That counts as a write of 0
   // bytes, not as an error.
   return sent < 0 && errno == EAGAIN ? 0 : sent;
}

bool HandleWriter::TryIo() {
   if (_bufLen <= 0) return false;
   ssize_t const sent = Send();
   // What is no socket or has been closed is left to the container.
   if (sent < 0 && (errno == EAGAIN || errno == ENOTSOCK || errno == EBADF)) return false;
   SetResult(POLLOUT, sent);
   return true;
}

int HandleWriter::GetCount() const {
   // Under stress, 1000 bytes become 501, and 1 stays 1: a positive length does not shrink to 0,
   // so callers get ahead.
   return _stressPartialWrites ? std::min(_bufLen / 2 + 1, _bufLen) : _bufLen;
}

void SocketWatcher::ProcessIo(int revents) {
   SetSocketErrorFromMask(revents);
   TAVRIK_LOG(sTCPLog.load(), info, "%1::ProcessIo(mask=%2), _handle=%3, _exception=%4", GetName(),
              PrintFormatter(revents, "0x%X"), _handle, MakeException().get());
}

}
