/*
 * Holds what a pipe's reader and writer have in common: the user's callback, its calls one at a
 * time, waits with a deadline, and the broken state. CallBack marks its thread with the direction
 * it serves, and CheckIsCallingBack compares against that mark.
 */
#include "qudb/pipeDirection.h"

#include <algorithm>

#include <tavrik/finally.h>
#include <tavrik/qudb/error.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

namespace Tavrik::Qudb {

static constexpr int64_t kShutdownCheckMicroseconds = 500'000;

static thread_local PipeDirection const* sCompletionState = nullptr;

PipeDirection::PipeDirection(Service::Logger* logger, System::Stream* stream, bool isWriter)
   : _logger(logger),
     _stream(stream),
     _pool(System::GetThreadPool()),
     _buffer(QudbPipeBuf_Alloc(isWriter, false)) {
   if (!_buffer) throw QudbError(QUDB_E_NO_MEMORY);
}

void PipeDirection::KeepCallback(QudbPollFn cbFn, void* cbData) {
   if (!_cbFn) {
      _cbFn = cbFn;
      _cbData = cbData;
   }
   // A null cbFn stands for the callback kept before; a later one that isn't null must be the same
   // pair.
   if (cbFn) TAVRIK_ASSERT(_cbFn == cbFn && _cbData == cbData);
   TAVRIK_ASSERT_TEXT(_cbFn, "_cbFn != __null");
}

void PipeDirection::CallBack() {
   TAVRIK_ASSERT_TEXT(!sCompletionState && _cbFn, "sCompletionState == __null && _cbFn != __null");
   {
      System::Guard guard(*this);
      _mustCallBack = true;
      // A second caller leaves only its request. Three that come during one call cause one further
      // call.
      if (std::exchange(_isCallingBack, true)) return;
   }
   sCompletionState = this;
   Finally leave([] { sCompletionState = nullptr; });
   while (TakeCall()) {
      try {
         _cbFn(_cbData);
      } catch (...) {
         LogUnexpected("IQudbPipe2Impl");
      }
   }
}

bool PipeDirection::TakeCall() {
   System::Guard guard(*this);
   // One lock covers both steps: a request made between them would otherwise be left to a caller
   // who is already leaving.
   return _isCallingBack = std::exchange(_mustCallBack, false);
}

void PipeDirection::CheckIsCallingBack() const {
   if (sCompletionState != this) throw WrongThreadException();
}

void PipeDirection::WaitBefore(int64_t deadline) {
   if (_pool->IsShuttingDown()) throw CanceledException();
   int64_t const left = deadline - System::GetMonotonicTime();
   if (left <= 0) throw TimeoutException();
   // With 1'200'000 left, the wait is cut to 500'000, so a shutdown is noticed in between.
   TimedWait(std::min(left, kShutdownCheckMicroseconds));
}

int PipeDirection::Break(int code) {
   _ioState |= QUDB_IO_BROKEN;
   return code;
}

int PipeDirection::BreakOnCompletion(std::string const& error) {
   TAVRIK_LOG(_logger, verbose, "IQudbPipe2Impl operation completed with error: %1", error);
   return Break(QUDB_E_PIPE_BROKEN);
}

}
