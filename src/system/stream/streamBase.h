#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include <tavrik/system/mutex.h>
#include <tavrik/system/stream.h>
#include <tavrik/weakLink.h>

#include "system/time/deadline.h"

namespace Tavrik::System {

class SharedDescriptor;

// What all streams have in common: the state of each direction's one operation, the delivery of its
// result, the waits and the timeouts. Subclasses move the bytes.
//
// The object's own lock guards all of it. A subclass, with the lock held:
// - begins an operation with StartOperation and starts the I/O; when that fails it calls
//   EndOperation;
// - reports the end of an asynchronous one once, on a worker of the pool, with DoInvocation, which
//   takes the caller's functor out of _readFun or _writeFun; that of a synchronous one with
//   EndOperation;
// - implements CloseNoLock, after which the outstanding operations must still end, with an error.
class StreamBase : public WeakLinkableImpl<WaitableObjectImpl>, public virtual Stream {
public:
   StreamBase() = default;

   void FinalDecRef(std::type_info const& type) override;

   void WaitWrite() override;
   int WaitRead() override;
   void TimedWaitWrite(int64_t microseconds) override;
   int TimedWaitRead(int64_t microseconds) override;
   bool HasWriteCompleted() override { return HasCompletedInt(false); }
   bool HasReadCompleted() override { return HasCompletedInt(true); }
   void SetReadTimeout(int64_t microseconds) override { SetTimeoutInt(_asyncRead, microseconds); }
   void SetWriteTimeout(int64_t microseconds) override { SetTimeoutInt(_asyncWrite, microseconds); }
   // Knows only the information that others have left with the stream.
   void GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                       Ref<BindingInfo>& peer) override;

   // Writes the pieces one behind the other, as far as that goes without waiting, and returns how
   // many bytes that was. At most kMaxPieces, none of them empty. Over a stream of the host's own
   // kind it is nothing, always: go on with AsyncWrite. The next write, of any kind, has to go on
   // with the bytes that weren't counted: a stream may have begun with them.
   static constexpr size_t kMaxPieces = 16;
   virtual size_t WriteSome(std::span<std::string_view const> pieces) = 0;

   // Waits in the caller's thread until a Read would not have to: for a byte, the end or a failure.
   // False when the time has run out, which leaves the stream as it was; a negative time means no
   // limit. In all else it is a Read: it is refused, cancelled and timed out like one. A stream
   // that can't tell says true at once.
   virtual bool WaitReadable(int64_t /*microseconds*/) { return true; }
   // The same for a write: until WriteSome may get further.
   virtual bool WaitWritable(int64_t /*microseconds*/) { return true; }
   // For those who write one thing in several calls, each of which has the whole write timeout.
   // When that has passed since `begin`, it closes the stream and throws, as one long call would.
   void LimitWrite(int64_t begin);

   virtual void CloseNoLock() = 0;
   // Tells the peer that no more bytes will come; reading goes on. A stream that can't do that does
   // nothing.
   virtual void EndOutput() {}
   // For those who write whole messages, also unasked: from now on a small write doesn't wait until
   // the peer has acknowledged the one before.
   virtual void SendWithoutDelay() {}
   // Whether the peer has ended its output, without reading or waiting. A stream that can't tell
   // says no.
   virtual bool HasPeerLeft() { return false; }
   // How many of the written bytes the kernel still keeps, since the peer has not taken them. A
   // stream that can't tell says none.
   virtual size_t CountUnsent() { return 0; }
   // What the bytes of this stream, or of the one that it wraps, go through. The descriptor stays
   // open for as long as the result is held. Null when the stream is closed or has none.
   virtual std::shared_ptr<SharedDescriptor> HoldDescriptor() { return nullptr; }

   // For the timeout ticker. Counts one tick without the lock: true when Expire has to be called.
   bool CountTick();
   // Closes the stream if an operation's time is still over. The description is for the log.
   void Expire(std::string const& description);

   // Set by the authentication server on streams that it makes from connections handed over to it.
   Ref<BindingInfo> _authdBindingInfo;

protected:
   // Tells a completion's functor whether a wait has collected the result meanwhile. Lives on the
   // stack of DoInvocation.
   class CompletingState;

   struct AsyncState {
      enum State {
         NONE,
         PENDING,     // an operation is outstanding
         COMPLETING,  // its result is being delivered, or waits for somebody to collect it
         TIMEDOUT     // nobody will collect it: unusable for good
      };

      std::atomic<State> state = NONE;
      int xferedBytes = 0;
      CompletingState* completingState = nullptr;
      std::atomic<int64_t> timeout = -1;  // microseconds; negative: none
      // When the operation's time is over: as the ticker counts it, and exactly.
      std::atomic<int> ticksLeft = 0;
      std::atomic<int64_t> deadline = kNoDeadline;
      bool expired = false;  // the stream has been closed because this operation took too long
      Exception* exception = nullptr;
      bool waiting = false;     // for a result, or a result for being collected
      bool noCallback = false;  // a wait has to collect the result
   };

   // Throws InvalidStateException or InProgressException when the direction can't take another one.
   static void CheckStart(AsyncState const& async);
   static bool HasUncollectedResult(AsyncState const& async) {
      return async.state == AsyncState::COMPLETING && async.noCallback;
   }
   // The direction is pending from now on. Call CheckStart before.
   void StartOperation(AsyncState& async, bool noCallback = false);
   // Of one that was synchronous or never began. True when its timeout has ended it.
   static bool EndOperation(AsyncState& async);
   // Without the lock, for a synchronous call that has waited until its deadline: does what the
   // ticker would, unless a new timeout has moved the deadline.
   void ExpireIfOverdue(AsyncState& async);

   // Delivers the result: to the functor, with the lock released, or to a wait. The caller keeps
   // the error, which is null on success.
   void DoInvocation(bool isRead, int result, Exception* error);

   AsyncState _asyncWrite;
   WriteFunctor _writeFun;
   AsyncState _asyncRead;
   ReadFunctor _readFun;

private:
   static void StartCountdown(AsyncState& async);
   static void CheckWait(AsyncState const& async);
   void CallFunctor(bool isRead, int result, Exception* error);
   int WaitIOInt(bool isRead, int64_t microseconds);
   bool HasCompletedInt(bool isRead);
   void SetTimeoutInt(AsyncState& async, int64_t microseconds);

   std::atomic<bool> _registeredWithTicker = false;
};

}
