/*
 * Reads the stream ahead of the pipe's user and reports whole messages, then the end. Input comes
 * from asynchronous reads until a Recv finds nothing readable; from then on new reading is left to
 * one dedicated thread. Both ways pass through TakeInput under the lock. The user's own calls turn
 * this shared news into _ioState by way of TakeNews.
 */
#include <tavrik/system/guard.h>

#include "qudb/pipeDirection.h"

namespace Tavrik::Qudb {

using System::Guard;

PipeReader::PipeReader(Service::Logger* logger, System::Stream* stream, PipeOptions const& options)
   : PipeDirection(logger, stream, false) {
   if (options.maxMessage) _buffer->maxMessage = options.maxMessage;
}

int PipeReader::ReadStr(char* buffer, size_t size) {
   if (!(_ioState & QUDB_IO_READABLE)) return QUDB_E_PIPE_WOULD_BLOCK;
   Guard guard(*this);
   return AfterString(QudbPipeBuf_ReadStr(_buffer.get(), buffer, size));
}

int PipeReader::AllocReadStr(MemPool* pool, char** text) {
   if (!(_ioState & QUDB_IO_READABLE)) return QUDB_E_PIPE_WOULD_BLOCK;
   Guard guard(*this);
   return AfterString(QudbPipeBuf_AllocReadStr(_buffer.get(), pool, text));
}

int PipeReader::AfterString(int result) {
   if (result == QUDB_S_FALSE) _ioState &= ~QUDB_IO_READABLE;
   // A buffer that is too small breaks nothing, so the user may try again with a larger one.
   return result < 0 && result != QUDB_E_BUFFER_TOO_SMALL ? Break(result) : result;
}

int PipeReader::Recv(uint32_t timeoutMs) {
   if (_ioState & QUDB_IO_READABLE) return QUDB_S_OK;
   // Takes over from an earlier RecvInitiate: a callback already on its way then gets
   // QUDB_E_BAD_STATE from CheckIOCompletion.
   _ioState &= ~QUDB_IO_RECV_INITIATED;
   std::string error;
   try {
      Guard guard(*this);
      _wantsCallback = false;
      _wantsThread = true;
      KeepReading();
      for (ProgressDeadline deadline(timeoutMs); !HasNews();) WaitBefore(deadline.After(_received));
      // A waiting message, or an end without an error text, is ordinary news. Only the stream's
      // own error is logged and returned as QUDB_E_PIPE_READ_FAILED.
      if (_buffer->HasMessage() || !_end->error) return TakeNews();
      error = *_end->error;
   } catch (std::exception const& thrown) {
      error = thrown.what();
   }
   TAVRIK_LOG(_logger, warning, "IQudbPipe2Impl: Read failed: %1", error);
   return QUDB_E_PIPE_READ_FAILED;
}

int PipeReader::RecvInitiate(QudbPollFn fn, void* data) try {
   if (_ioState & QUDB_IO_RECV_INITIATED) return QUDB_E_IN_PROGRESS;
   KeepCallback(fn, data);
   Guard guard(*this);
   KeepReading();
   _wantsCallback = true;
   // With news already here, no read need complete to bring the callback. It goes through the
   // pool, so it doesn't run inside the user's call.
   if (TakeCallback()) ScheduleCallback();
   _ioState |= QUDB_IO_RECV_INITIATED;
   return QUDB_S_FALSE;
} catch (std::exception const& error) {
   TAVRIK_LOG(_logger, warning, "IQudbPipe2Impl: Read-initiate failed: %1", error.what());
   return QUDB_E_PIPE_READ_FAILED;
}

int PipeReader::CheckIOCompletion() {
   CheckIsCallingBack();
   if (!(_ioState & QUDB_IO_RECV_INITIATED)) return QUDB_E_BAD_STATE;
   std::string error;
   {
      Guard guard(*this);
      // A Recv may have taken what this callback came for.
      _wantsCallback = !HasNews();
      // Nothing has come: the request stays initiated, and the next news calls back again.
      if (_wantsCallback) {
         KeepReading();
         return QUDB_S_FALSE;
      }
      _ioState &= ~QUDB_IO_RECV_INITIATED;
      if (_buffer->HasMessage() || !_end->error) return TakeNews();
      error = *_end->error;
   }
   return BreakOnCompletion(error);
}

// The whole messages come before the end.
int PipeReader::TakeNews() {
   if (_buffer->HasMessage()) {
      _ioState |= QUDB_IO_READABLE;
      return QUDB_S_OK;
   }
   // The plain end of the stream returns its code without setting QUDB_IO_BROKEN; a code from the
   // buffer, such as for input it refuses, sets it.
   return _end->code == QUDB_E_PIPE_BROKEN ? _end->code : Break(_end->code);
}

void PipeReader::Stop() {
   Guard guard(*this);
   _wantsCallback = false;
   // From here on TakeInput drops what arrives. The broadcast wakes a paused reading thread, which
   // sees _end and leaves.
   _end = End{QUDB_E_PIPE_BROKEN};
   Broadcast();
}

void PipeReader::KeepReading() {
   if (!MayRead()) return;
   if (_isPaused) Broadcast();
   // The thread never clears _isReading, so a second one isn't made. An asynchronous read that is
   // under way when _wantsThread is set ends first, and ReadDone then starts the thread.
   if (_isReading) return;
   if (_wantsThread) {
      Ref<System::Thread> thread;
      _pool->CreateDedicatedThread(MakeFunctor(this, &PipeReader::RunReadingThread), thread);
   } else {
      _stream->AsyncRead(_chunk, kChunkSize, MakeFunctor(this, &PipeReader::ReadDone));
   }
   // Set only once the start has succeeded. The lock is still held, so ReadDone on another thread
   // can't clear the flag before this.
   _isReading = true;
}

void PipeReader::TakeInput(std::exception const* error, int count) {
   if (_end) return;
   _received += count;
   if (error) {
      _end = End{QUDB_E_PIPE_BROKEN, error->what()};
   } else if (count == 0) {
      // A read of 0 bytes is the end of the stream.
      _end = End{QUDB_E_PIPE_BROKEN};
   } else if (int const result = QudbPipeBuf_AddInput(_buffer.get(), _chunk, count); result < 0) {
      _end = End{result};
   }
}

bool PipeReader::TakeCallback() {
   // The order matters: the request is used up only when there is news for it.
   return HasNews() && std::exchange(_wantsCallback, false);
}

void PipeReader::ScheduleCallback() {
   _pool->ScheduleIOCompletion(
      nullptr, 0, [self = Ref<PipeReader>(this)](Exception*, int) { self->CallBack(); });
}

// The answer to a message is more urgent than the next read.
void PipeReader::ReadDone(System::Stream*, Exception* error, int count) {
   Guard guard(*this);
   _isReading = false;
   TakeInput(error, count);
   Broadcast();
   if (TakeCallback()) {
      // The callback takes the lock itself. It may also start the next read, in which case the
      // KeepReading below finds _isReading set and does nothing.
      System::Unguard unguard(*this);
      CallBack();
   }
   try {
      KeepReading();
   } catch (std::exception const&) {
      // No read is left to bring anything, so the failure itself becomes the news.
      _end = End{QUDB_E_PIPE_READ_FAILED};
      Broadcast();
      if (TakeCallback()) ScheduleCallback();
   }
}

// It never runs the callback: that may wait for somebody who is waiting in Recv.
void PipeReader::RunReadingThread() {
   Guard guard(*this);
   while (!_end) {
      // Tells KeepReading that a broadcast is needed. After any wake-up the loop looks at _end and
      // the buffer again.
      _isPaused = !MayRead();
      if (_isPaused) {
         Wait();
         continue;
      }
      try {
         int count;
         {
            // The chunk is the thread's alone while _isReading is set, so it can be filled without
            // the lock.
            System::Unguard unguard(*this);
            count = _stream->Read(_chunk, kChunkSize);
         }
         TakeInput(nullptr, count);
      } catch (std::exception const& error) {
         TakeInput(&error, 0);
      }
      // Both are settled under the lock, as the user may take the news as soon as it is released.
      bool const hasNews = HasNews(), callsBack = TakeCallback();
      System::Unguard unguard(*this);
      if (hasNews) Broadcast();
      if (callsBack) ScheduleCallback();
   }
}

}
