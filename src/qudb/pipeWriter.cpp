/*
 * Collects strings into one message and sends it, either waiting in Send or through SendInitiate,
 * whose end is taken by CheckIOCompletion or WaitSend. Strings are accepted only while
 * QUDB_IO_WRITE_IDLE is set: EndMessage clears it, and BecomeIdle sets it again after success and
 * empties the buffer. WriteDone leaves the buffer and _ioState alone and passes on only _isDone
 * and _error, under the lock.
 */
#include <tavrik/system/guard.h>

#include "qudb/pipeDirection.h"
#include "system/log/lineLimit.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Qudb {

using System::Guard;

PipeWriter::PipeWriter(Service::Logger* logger, System::Stream* stream, PipeOptions const& options)
   : PipeDirection(logger, stream, true),
     _eagerStream(options.sendsAtOnce ? dynamic_cast<System::StreamBase*>(stream) : nullptr) {
   _ioState = QUDB_IO_WRITE_IDLE;
}

int PipeWriter::WriteStr(char const* text) {
   if (!(_ioState & QUDB_IO_WRITE_IDLE)) return QUDB_E_PIPE_WOULD_BLOCK;
   int const result = QudbPipeBuf_WriteStr(_buffer.get(), text);
   if (result < 0) return Break(result);
   _ioState |= QUDB_IO_UNSENT;
   return result;
}

// From here on only success makes the direction idle again.
int PipeWriter::EndMessage() {
   if (!(_ioState & QUDB_IO_WRITE_IDLE)) return QUDB_E_PIPE_WOULD_BLOCK;
   if (int const result = QudbPipeBuf_WriteEOM(_buffer.get()); result < 0) return Break(result);
   _ioState &= ~QUDB_IO_WRITE_IDLE;
   return QUDB_S_OK;
}

std::string_view PipeWriter::Unsent() const {
   return {QudbPipeBuf_GetNextBuf(_buffer.get()), QudbPipeBuf_GetNextUsed(_buffer.get())};
}

int PipeWriter::BecomeIdle() {
   // Drops QUDB_IO_UNSENT and QUDB_IO_SEND_INITIATED, but a broken direction stays broken.
   _ioState = (_ioState & QUDB_IO_BROKEN) | QUDB_IO_WRITE_IDLE;
   QudbPipeBuf_Reset(_buffer.get(), 0, 0);
   return QUDB_S_OK;
}

int PipeWriter::WarnOfFailure(char const* operation, char const* error) {
   // One limit for the writers of the whole process; the code is returned whether or not the line
   // is logged.
   static constinit System::LineLimit limit(System::LineLimit::kSeveral);
   if (limit.IsDue())
      TAVRIK_LOG(_logger, warning, "IQudbPipe2Impl: %1 failed: %2", operation, error);
   return QUDB_E_PIPE_WRITE_FAILED;
}

int PipeWriter::Send(uint32_t timeoutMs) try {
   TAVRIK_ASSERT_TEXT(!(_ioState & QUDB_IO_SEND_INITIATED), "!_writeState->_isInitiated");
   if (QudbPipeBuf_IsEmpty(_buffer.get())) return QUDB_S_OK;
   if (int const result = EndMessage(); result < 0) return result;
   // The stream is told only when the timeout differs from the last one, or at the first Send:
   // 1500 ms become 1'500'000 microseconds.
   if (std::exchange(_timeoutMs, timeoutMs) != timeoutMs)
      _stream->SetWriteTimeout(timeoutMs * int64_t{1000});
   _stream->Write(Unsent().data(), Unsent().size());
   return BecomeIdle();
} catch (std::exception const& error) {
   return WarnOfFailure("Write", error.what());
}

int PipeWriter::SendInitiate(QudbPollFn fn, void* data) try {
   if (QudbPipeBuf_IsEmpty(_buffer.get())) return QUDB_S_OK;
   if (_ioState & QUDB_IO_SEND_INITIATED) return QUDB_E_IN_PROGRESS;
   if (int const result = EndMessage(); result < 0) return result;
   KeepCallback(fn, data);

   std::string_view rest = Unsent();
   // If the stream takes 60 of 100 bytes at once, the last 40 go to AsyncWrite. If it takes them
   // all, the send is over and no callback follows.
   if (_eagerStream) rest.remove_prefix(_eagerStream->WriteSome({&rest, 1}));
   if (rest.empty()) return BecomeIdle();

   // Held until QUDB_IO_SEND_INITIATED is set. WriteDone needs the lock, so a write that ends at
   // once can't lead its callback to CheckIOCompletion before the flag is there.
   Guard guard(*this);
   _isDone = false;
   _stream->AsyncWrite(rest.data(), rest.size(), MakeFunctor(this, &PipeWriter::WriteDone));
   _ioState |= QUDB_IO_SEND_INITIATED;
   return QUDB_S_FALSE;
} catch (std::exception const& error) {
   return WarnOfFailure("Write-initiate", error.what());
}

void PipeWriter::WriteDone(System::Stream*, Exception* error) {
   {
      Guard guard(*this);
      _isDone = true;
      if (error) _error = error->what();
      Broadcast();
   }
   // Outside the lock, which CallBack takes itself, and after the result is stored, so that the
   // callback finds it.
   CallBack();
}

int PipeWriter::CheckIOCompletion() {
   CheckIsCallingBack();
   if (!(_ioState & QUDB_IO_SEND_INITIATED)) return QUDB_E_BAD_STATE;
   // This may be the callback of an earlier send, which WaitSend has taken.
   if (Guard guard(*this); !_isDone) return QUDB_S_FALSE;
   // After an error the direction is no longer initiated but doesn't become idle, so WriteStr
   // keeps refusing.
   _ioState &= ~QUDB_IO_SEND_INITIATED;
   return _error ? BreakOnCompletion(*_error) : BecomeIdle();
}

int PipeWriter::WaitSend(uint32_t timeoutMs) try {
   if (!(_ioState & QUDB_IO_SEND_INITIATED)) return QUDB_S_OK;
   int64_t const deadline = System::DeadlineAfter(timeoutMs * int64_t{1000});
   // One deadline covers however many waits it takes. A timeout leaves the send initiated, so a
   // later WaitSend or the callback can still take its end.
   for (Guard guard(*this); !_isDone;) WaitBefore(deadline);
   return _error ? WarnOfFailure("TimedWaitWrite", _error->c_str()) : BecomeIdle();
} catch (std::exception const& error) {
   return WarnOfFailure("TimedWaitWrite", error.what());
}

}
