/*
 * Carries messages over a descriptor or TLS connection, as an implementation of the procedural
 * QudbPipe table. Callers write strings into the output buffer, SendMessage ends the message and
 * starts the transfer, and Move later carries on whatever is pending both ways. Received chunks go
 * into the input buffer, from which strings can be read once a message is whole. Three flags steer
 * this: a pending read, a send under way, and a broken pipe, which is final. Waiting is a loop of
 * I/O and short polls, bounded by progress instead of total time.
 */
#include <poll.h>

#include <atomic>
#include <new>
#include <utility>

#include <tavrik/lib/ovl.h>
#include <tavrik/lib/qudb/pipe.h>

#include "lib/misc/fatal.h"
#include "lib/qudbcnx/pipe/pipeBuf.h"
#include "lib/qudbcnx/pipe/tableSlot.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Qudb {

namespace {

// The longest single sleep in WaitAtMost. A wait to write polls for POLLOUT alone, so input that
// arrives meanwhile is picked up after a slice at the latest.
constexpr int64_t kSliceMs = 100;

// Reads only while no whole message waits, which is what limits its input.
class StreamPipe : public QudbPipe {
public:
   // The entries fill the table by position, so their order must follow the fields of QudbPipe.
   StreamPipe()
      : QudbPipe{kSlot<&StreamPipe::Keep>,      kSlot<&StreamPipe::Drop>,
                 kSlot<&StreamPipe::Write>,     kSlot<&StreamPipe::SendMessage>,
                 kSlot<&StreamPipe::Wait>,      kSlot<&StreamPipe::WaitAtMost>,
                 kSlot<&StreamPipe::State>,     kSlot<&StreamPipe::Read>,
                 kSlot<&StreamPipe::ReadAsNew>, kSlot<&StreamPipe::Descriptor>,
                 kSlot<&StreamPipe::Move>} {
      // Paired with the shutdown in the destructor, which also runs when Open fails.
      Ovl_Init();
   }
   ~StreamPipe() {
      // Ovl may still have a pending operation on `_chunk` or the output's bytes, so its pipe goes
      // while these members exist, and before the shutdown.
      Ovl_DestroyPipe(_ovl);
      Ovl_Shutdown();
   }

   bool Open(uintptr_t handle, unsigned kind) {
      return _input && _output && Ovl_CreatePipe(handle, kind, &_ovl) == OVL_STATUS_SUCCESS;
   }

private:
   QudbPipe* Keep() {
      ++_references;
      return this;
   }
   void Drop() {
      if (--_references == 0) delete this;
   }

   unsigned State() {
      // The flags are independent: a message may wait while a send is under way.
      return (_input->HasMessage() ? QUDB_IO_READABLE : 0u) |
             (_isSending ? 0u : QUDB_IO_WRITE_IDLE) | (_isBroken ? QUDB_IO_BROKEN : 0u);
   }

   int Descriptor(Bool forWrite) {
      int descriptor;
      Ovl_GetCompletionEvent(_ovl, forWrite ? OVL_WRITE : OVL_READ, &descriptor);
      return descriptor;
   }

   // Runs an operation of a buffer, unless the pipe isn't ready for it.
   int IfReady(bool isReady, auto operation) {
      if (_isBroken) return QUDB_E_PIPE_BROKEN;
      if (!isReady) return QUDB_E_PIPE_WOULD_BLOCK;
      int const result = operation();
      // Too small a buffer is harmless, as the caller can retry with a larger one. Any other
      // failure breaks the pipe for good. QUDB_E_PIPE_WOULD_BLOCK has returned above and leaves it
      // usable.
      _isBroken = result < 0 && result != QUDB_E_BUFFER_TOO_SMALL;
      return result;
   }

   int Write(char const* text) {
      // Refused during a send, because a pending write refers to the bytes in the buffer that this
      // would add to.
      return IfReady(!_isSending, [&] { return QudbPipeBuf_WriteStr(_output.get(), text); });
   }
   int Read(char* buffer, size_t size) {
      return IfReady(_input->HasMessage(),
                     [&] { return QudbPipeBuf_ReadStr(_input.get(), buffer, size); });
   }
   int ReadAsNew(MemPool* pool, char** text) {
      return IfReady(_input->HasMessage(),
                     [&] { return QudbPipeBuf_AllocReadStr(_input.get(), pool, text); });
   }

   int QudbPipeStreamsIoError(OvlStatus status, int code, char const* text) {
      _isBroken = true;
      // One limit for all pipes of the process. It mutes only the log; the pipe is broken and the
      // code returned either way.
      static constinit System::LineLimit limit(System::LineLimit::kSeveral);
      if (!limit.IsDue()) return code;
      if (status == OVL_STATUS_EOF) {
         Log("qudbPipe_Streams %s: OVL_STATUS_EOF\n", text);
      } else {
         Warning("qudbPipe_Streams: %s\n", text);
      }
      return code;
   }

   // These two give 0 for progress, else 1.
   int Receive() {
      int progress = QUDB_S_FALSE;
      // Ends at the first whole message, leaving the rest with the connection until the caller has
      // read. A chunk may still bring several messages at once.
      for (; !_input->HasMessage(); progress = QUDB_S_OK) {
         uint32_t done;
         // A pending read must be completed, not started again, which Ovl would refuse as already
         // pending.
         OvlStatus const status = _isReadPending
                                     ? Ovl_CheckIoCompletion(_ovl, OVL_READ, &done)
                                     : Ovl_StartIo(_ovl, OVL_READ, _chunk, sizeof _chunk, &done);
         _isReadPending = status == OVL_STATUS_PENDING;
         if (_isReadPending) break;
         if (status != OVL_STATUS_SUCCESS)
            return QudbPipeStreamsIoError(status, QUDB_E_PIPE_READ_FAILED, "Couldn't read");
         _moved += done;
         // Goes through IfReady so that malformed input breaks the pipe. A result of 1 only means
         // that the message isn't whole yet.
         int const result =
            IfReady(true, [&] { return QudbPipeBuf_AddInput(_input.get(), _chunk, done); });
         if (result < 0) return result;
      }
      return progress;
   }

   // Goes on with the write that is pending, or begins.
   int Transmit(char const* failure) {
      QudbPipeBuf* const output = _output.get();
      // The old value tells the two callers apart: false from SendMessage, which begins a write,
      // true from Move, which resumes one.
      bool isPending = std::exchange(_isSending, true);
      for (int progress = QUDB_S_FALSE; QudbPipeBuf_GetNextUsed(output) > 0; progress = QUDB_S_OK) {
         uint32_t done;
         // Only the first turn can find a write pending. Later turns start a new one for what is
         // left: if 4096 of 10'000 bytes went out, the next covers 5904.
         OvlStatus const status = std::exchange(isPending, false)
                                     ? Ovl_CheckIoCompletion(_ovl, OVL_WRITE, &done)
                                     : Ovl_StartIo(_ovl, OVL_WRITE, QudbPipeBuf_GetNextBuf(output),
                                                   QudbPipeBuf_GetNextUsed(output), &done);
         // `_isSending` stays true, so Move comes back here and Write is refused until then.
         if (status == OVL_STATUS_PENDING) return progress;
         if (status != OVL_STATUS_SUCCESS)
            return QudbPipeStreamsIoError(status, QUDB_E_PIPE_WRITE_FAILED, failure);
         QudbPipeBuf_MovePos(output, done);
         _moved += done;
      }
      _isSending = false;
      QudbPipeBuf_Reset(output, 0, 0);
      return QUDB_S_OK;
   }

   int Move() {
      if (_isBroken) return QUDB_E_PIPE_BROKEN;
      int const received = Receive();
      if (received < 0 || !_isSending) return received;
      // Failures are negative, 0 is progress and 1 is none, so the smaller tells the more
      // important: 1 and 0 give 0, and a failed write outweighs a successful read.
      return std::min(received, Transmit("Couldn't complete write"));
   }

   int SendMessage(int mode) {
      // Without this an empty message would go out.
      if (QudbPipeBuf_IsEmpty(_output.get())) return QUDB_S_OK;
      int result = IfReady(!_isSending, [&] { return QudbPipeBuf_WriteEOM(_output.get()); });
      if (result >= 0) result = Transmit("Couldn't initiate write");
      if (result < 0) return result;
      // Transmit may have returned 1 for a write that is merely pending, which counts as success
      // here.
      if (mode == QUDB_FLUSH_START) return QUDB_S_OK;
      if (mode != QUDB_FLUSH_UNTIL_SENT && mode != QUDB_FLUSH_UNTIL_REPLY) Lib::NotImplemented();
      result = WaitAtMost(QUDB_BLOCK_WRITE, QUDB_PIPE_TIMEOUT_MS);
      if (result < 0 || mode == QUDB_FLUSH_UNTIL_SENT) return result;
      return WaitAtMost(QUDB_BLOCK_READ, QUDB_PIPE_TIMEOUT_MS);
   }

   int Wait(int which) { return WaitAtMost(which, QUDB_PIPE_NO_TIMEOUT); }

   // Looks before it sleeps: TLS may hold bytes for which the descriptor isn't readable.
   int WaitAtMost(int which, uint32_t timeoutMs) {
      if (which == QUDB_BLOCK_NONE) return QUDB_S_OK;
      bool const forWrite = which == QUDB_BLOCK_WRITE;
      auto const isOver = [&] { return forWrite ? !_isSending : _input->HasMessage(); };
      for (ProgressDeadline deadline(timeoutMs); !isOver();) {
         int const result = ProcessIO(this);
         if (result < 0) return result;
         if (isOver()) break;
         // Renews the deadline if enough bytes have moved since it was set. The first call always
         // sets it.
         int64_t const end = deadline.After(_moved);
         int64_t const left = end - System::GetMonotonicTime();
         if (left <= 0) return QUDB_E_TIMEOUT;
         pollfd ready = {Descriptor(forWrite), short(forWrite ? POLLOUT : POLLIN)};
         // The division rounds down, so 1 is added: with 400 microseconds left it would give 0,
         // and the loop would spin. With 250'000 left, 251 is cut to 100.
         poll(&ready, 1, int(std::min(left / 1000 + 1, kSliceMs)));
      }
      return QUDB_S_OK;
   }

   // Starts at 0, so a new pipe has no owner until the first Keep. The Drop that returns it to 0
   // deletes the pipe.
   std::atomic<int> _references = 0;
   OvlPipe* _ovl = nullptr;
   OwnedPipeBuf const _input{QudbPipeBuf_Alloc(false, false)};
   OwnedPipeBuf const _output{QudbPipeBuf_Alloc(true, false)};
   // Since both directions count, input also prolongs a wait to write.
   uint64_t _moved = 0;  // bytes, both ways
   bool _isReadPending = false;
   bool _isSending = false;
   bool _isBroken = false;
   // A member, not a local, because a pending read outlasts the call that started it.
   char _chunk[4096];
};

}

}

QudbPipe* QudbPipe_AllocOnStreams(uintptr_t handle, Bool isTls) {
   // If Open fails, the unique_ptr deletes the half-made pipe and the caller gets null.
   std::unique_ptr<Tavrik::Qudb::StreamPipe> pipe(new (std::nothrow) Tavrik::Qudb::StreamPipe);
   return pipe && pipe->Open(handle, isTls ? OVL_KIND_TLS : OVL_KIND_DESCRIPTOR) ? pipe.release()
                                                                                 : nullptr;
}
