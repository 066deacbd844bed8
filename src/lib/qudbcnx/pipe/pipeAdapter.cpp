/*
 * Presents a QudbPipe and an IQudbPoll as one reference-counted IQudbPipe2. Starting a send or
 * receive first moves data at once, and registers a poll callback only if that direction is still
 * not done. Every successful move rechecks both directions and drops the registrations that are
 * done, so an operation that finishes inside another call gets no callback. Only the reference
 * count is atomic; other calls on one adapter must not overlap.
 */
#include <atomic>
#include <initializer_list>
#include <new>
#include <utility>

#include <tavrik/lib/qudb/pipe.h>

#include "lib/qudbcnx/pipe/tableSlot.h"

namespace Tavrik::Qudb {

namespace {

class PipeAdapter : public IQudbPipe2 {
public:
   // The slots are matched by position, so they must keep the order of the members of IQudbPipe2.
   PipeAdapter(QudbPipe* pipe, IQudbPoll* poll)
      : IQudbPipe2{kSlot<&PipeAdapter::Keep>,        kSlot<&PipeAdapter::Drop>,
                   kSlot<&PipeAdapter::Write>,       kSlot<&PipeAdapter::Read>,
                   kSlot<&PipeAdapter::ReadAsNew>,   kSlot<&PipeAdapter::SendAndWait>,
                   kSlot<&PipeAdapter::AwaitInput>,  kSlot<&PipeAdapter::BeginSend>,
                   kSlot<&PipeAdapter::BeginRecv>,   kSlot<&PipeAdapter::Check>,
                   kSlot<&PipeAdapter::AwaitOutput>, kSlot<&PipeAdapter::State>},
        _pipe(pipe),
        _poll(poll) {
      pipe->AddRef(pipe);
      poll->AddRef(poll);
   }
   ~PipeAdapter() {
      // Both registrations must go while _poll is still held, or the poll could call back for a
      // pipe that no longer exists.
      Unregister(_send);
      Unregister(_recv);
      _pipe->Release(_pipe);
      _poll->Release(_poll);
   }

private:
   struct Direction {
      int const pollFlag;
      // The bit of State() that shows the operation has nothing left to wait for.
      unsigned const doneBit;
      QudbPollFn fn = nullptr;  // while an operation is initiated
      void* data = nullptr;
   };

   IQudbPipe2* Keep() {
      ++_references;
      return this;
   }
   void Drop() {
      if (--_references == 0) delete this;
   }

   unsigned State() {
      // The pipe knows nothing of the last three bits: they come from what has been written since
      // the last flush and from the registrations kept here.
      return _pipe->GetIoState(_pipe) | (_hasUnsent ? QUDB_IO_UNSENT : 0u) |
             (_recv.fn ? QUDB_IO_RECV_INITIATED : 0u) | (_send.fn ? QUDB_IO_SEND_INITIATED : 0u);
   }
   bool IsDone(Direction const& direction) { return State() & direction.doneBit; }

   int Write(char const* text) {
      int const result = _pipe->WriteStr(_pipe, text);
      if (result >= 0) _hasUnsent = true;
      return result;
   }
   int Read(char* buffer, size_t size) { return _pipe->ReadStr(_pipe, buffer, size); }
   int ReadAsNew(MemPool* pool, char** text) { return _pipe->AllocReadStr(_pipe, pool, text); }

   // 0 when there is nothing to wait for, 1 when `fn` will be called.
   int Register(Direction& direction, QudbPollFn fn, void* data) {
      if (IsDone(direction)) return QUDB_S_OK;
      int const descriptor = _pipe->GetEvent(_pipe, &direction == &_send);
      int const result = _poll->Register(_poll, direction.pollFlag, fn, data, descriptor);
      if (result < 0) return result;
      // Set only once the poll has accepted, so after a failure the direction still counts as not
      // initiated.
      direction.fn = fn;
      direction.data = data;
      return QUDB_S_FALSE;
   }

   void Unregister(Direction& direction) {
      // Clearing fn first makes a repeated call do nothing. The poll gets the same flag, function
      // and data as at registration.
      if (QudbPollFn const fn = std::exchange(direction.fn, nullptr))
         _poll->Unregister(_poll, direction.pollFlag, fn, direction.data);
   }

   // After the pipe has worked, with that result: it moves both directions, whichever was meant.
   int QudbPipe2OnPipeCheckCallbacks(int result) {
      // After a failure the registrations stay, until a later move finds them done or the
      // destructor drops them.
      if (result < 0) return result;
      for (Direction* direction : {&_send, &_recv}) {
         if (IsDone(*direction)) Unregister(*direction);
      }
      // A break is reported only after finished directions have been unregistered.
      return State() & QUDB_IO_BROKEN ? QUDB_E_PIPE_BROKEN : QUDB_S_OK;
   }
   int Move() { return QudbPipe2OnPipeCheckCallbacks(_pipe->ProcessIO(_pipe)); }
   int Await(int which, uint32_t timeoutMs) {
      return QudbPipe2OnPipeCheckCallbacks(_pipe->BlockTimeout(_pipe, which, timeoutMs));
   }

   int Flush() {
      int const result = _pipe->Flush(_pipe, QUDB_FLUSH_START);
      // From here on the flushed bytes are tracked by QUDB_IO_WRITE_IDLE, not by this flag.
      if (result >= 0) _hasUnsent = false;
      return result;
   }

   int SendAndWait(uint32_t timeoutMs) {
      int const result = Flush();
      return result < 0 ? result : Await(QUDB_BLOCK_WRITE, timeoutMs);
   }
   int AwaitInput(uint32_t timeoutMs) { return Await(QUDB_BLOCK_READ, timeoutMs); }
   int AwaitOutput(uint32_t timeoutMs) {
      // Without an initiated send there is nothing to wait for, even if text is still unflushed.
      return _send.fn ? Await(QUDB_BLOCK_WRITE, timeoutMs) : QUDB_S_OK;
   }

   int BeginSend(QudbPollFn fn, void* data) {
      if (!fn) return QUDB_E_BAD_ARG;
      // A second send is refused before the flush, so newly written text stays marked as unsent.
      int const result = _send.fn ? QUDB_E_IN_PROGRESS : Flush();
      return result < 0 ? result : Register(_send, fn, data);
   }
   int BeginRecv(QudbPollFn fn, void* data) {
      if (!fn) return QUDB_E_BAD_ARG;
      // Moving data first may make input readable, and then no callback is registered. It may also
      // finish a send and take away that callback.
      int const result = _recv.fn ? QUDB_E_IN_PROGRESS : Move();
      return result < 0 ? result : Register(_recv, fn, data);
   }

   int Check(QudbPipe2CompletionType type) {
      Direction const& direction = type == QUDB_PIPE2_SEND ? _send : _recv;
      // No fn means that another call has already taken this completion. If a send callback comes
      // when only half the bytes have gone, the result is QUDB_S_FALSE and the registration stays
      // for the rest.
      int const result = direction.fn ? Move() : QUDB_E_BAD_STATE;
      return result < 0 ? result : IsDone(direction) ? QUDB_S_OK : QUDB_S_FALSE;
   }

   QudbPipe* const _pipe;
   IQudbPoll* const _poll;
   // Starts at 0, so whoever receives a new adapter must add the first reference; the Drop that
   // returns to 0 deletes it.
   std::atomic<int> _references = 0;
   Direction _send{QUDB_POLL_WRITE, QUDB_IO_WRITE_IDLE};
   Direction _recv{QUDB_POLL_READ, QUDB_IO_READABLE};
   bool _hasUnsent = false;
};

}

}

IQudbPipe2* QudbPipe2_AllocOnPipe(QudbPipe* pipe, IQudbPoll* poll) {
   return pipe && poll ? new (std::nothrow) Tavrik::Qudb::PipeAdapter(pipe, poll) : nullptr;
}
