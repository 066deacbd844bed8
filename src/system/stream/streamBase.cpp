/*
 * Takes each direction's operation from NONE through PENDING and COMPLETING back to NONE.
 * DoInvocation publishes a result, then calls the functor or stays until WaitIOInt has collected
 * it; each side wakes the other with Broadcast under the object's lock. Timeouts come from
 * outside: CountTick counts without the lock, Expire closes the stream, and the completion that
 * follows is turned into a timeout by DoInvocation.
 */
#include "system/stream/streamBase.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"
#include "system/stream/spareErrors.h"
#include "system/stream/timeoutTicker.h"

namespace Tavrik::System {

// A thread may be completing operations of several streams, one inside the other.
class StreamBase::CompletingState {
public:
   CompletingState(StreamBase* stream, bool isRead) : isRead(isRead), _stream(stream) {
      TAVRIK_ASSERT_TEXT(!Find(stream), "sCompletingState == __null");
      sInnermost = this;
   }
   // Markers form a stack for each thread, so they must end in the reverse order, on the thread
   // that made them.
   ~CompletingState() { sInnermost = _outer; }

   static CompletingState* Find(StreamBase* stream) {
      CompletingState* found = sInnermost;
      while (found && found->_stream != stream) found = found->_outer;
      return found;
   }

   bool const isRead;
   bool completed = false;  // a wait has collected the result

private:
   static thread_local CompletingState* sInnermost;

   StreamBase* const _stream;
   // Initialized before the constructor's body puts this marker on top, so it holds the one below.
   CompletingState* const _outer = sInnermost;
};

thread_local StreamBase::CompletingState* StreamBase::CompletingState::sInnermost = nullptr;

// The first tick may come at once, so it doesn't count.
static int TicksOf(int64_t timeout) {
   constexpr int64_t kTick = TimeoutTicker::kTickMicroseconds;
   if (timeout < 0) return 0;
   // Rounded up, plus one: a timeout of exactly two ticks gives 3, a microsecond more gives 4, and
   // zero gives 1.
   return std::min<int64_t>(timeout / kTick + (timeout % kTick != 0) + 1,
                            std::numeric_limits<int>::max());
}

void StreamBase::StartCountdown(AsyncState& async) {
   async.ticksLeft.store(TicksOf(async.timeout), std::memory_order_relaxed);
   async.deadline.store(DeadlineAfter(async.timeout), std::memory_order_relaxed);
}

void StreamBase::CheckStart(AsyncState const& async) {
   if (async.state == AsyncState::TIMEDOUT) throw InvalidStateException();
   if (async.state == AsyncState::PENDING) throw InProgressException();
}

void StreamBase::StartOperation(AsyncState& async, bool noCallback) {
   // The DoInvocation that delivers the old result is still waiting for a collector. Clearing
   // `waiting` lets it go.
   if (HasUncollectedResult(async)) {  // and nobody will collect it now
      async.waiting = false;
      Broadcast();
   }
   async.noCallback = noCallback;
   StartCountdown(async);
   // Stored last, with release: CountTick reads without the lock, and once it sees PENDING it must
   // also see the new countdown.
   async.state.store(AsyncState::PENDING, std::memory_order_release);
}

bool StreamBase::EndOperation(AsyncState& async) {
   async.state.store(AsyncState::NONE, std::memory_order_release);
   // Resets the flag, or the next operation would be reported as timed out.
   return std::exchange(async.expired, false);
}

void StreamBase::DoInvocation(bool isRead, int result, Exception* error) {
   AsyncState& async = isRead ? _asyncRead : _asyncWrite;
   // A wait has given this operation up, so the result is dropped and the state stays as it is.
   if (async.state == AsyncState::TIMEDOUT) return;
   TAVRIK_ASSERT_TEXT(async.state == AsyncState::PENDING, "async.state == AsyncState::PENDING");

   std::shared_ptr<Exception> timeout;
   // Expire has closed the stream, so whatever the I/O reported, even success, becomes a timeout
   // with 0 bytes. `timeout` is declared before `finish` and so outlives the wait for a collector,
   // who reads the plain pointer.
   if (std::exchange(async.expired, false)) {
      timeout = MakeError(&SpareErrors::timedOut);
      error = timeout.get();
      result = 0;
   }
   CompletingState marker(this, isRead);
   async.exception = error;
   async.xferedBytes = result;
   async.completingState = &marker;
   async.state.store(AsyncState::COMPLETING, std::memory_order_release);
   Broadcast();

   // The functor may have started the next operation, which may even have completed elsewhere.
   auto isCurrent = [&] {
      return async.state == AsyncState::COMPLETING && async.completingState == &marker;
   };
   // Runs with the lock held, also after the functor. It must not leave while a wait is about to
   // collect: that one still uses the marker and the error. Without a waiter, the result is
   // dropped here.
   Finally finish([&] {
      while (isCurrent() && async.waiting) Wait();
      if (isCurrent()) async.state = AsyncState::NONE;
      if (async.completingState == &marker) async.completingState = nullptr;
   });
   if (async.noCallback)
      async.waiting = true;
   else
      CallFunctor(isRead, result, error);
}

void StreamBase::CallFunctor(bool isRead, int result, Exception* error) {
   // Taken out of the members before the lock is released, because the functor may start the next
   // operation, which puts its own functor there.
   ReadFunctor readFun;
   WriteFunctor writeFun;
   if (isRead)
      readFun.Swap(_readFun);
   else
      writeFun.Swap(_writeFun);

   // The functors end before the lock is taken again, together with all that they hold.
   Unguard unguard(*this);
   try {
      if (isRead)
         std::exchange(readFun, {}).Invoke(this, error, result);
      else
         std::exchange(writeFun, {}).Invoke(this, error);
   } catch (Exception const& thrown) {
      Ref<Service::Logger> const log = Service::HoldDefaultLogger();
      if (isRead)
         TAVRIK_LOG(log, panic, "Unexpected exception in readFun.Invoke: %1 : %2", thrown.what(),
                    thrown.Where());
      else
         TAVRIK_LOG(log, panic, "Unexpected exception in writeFun.Invoke: %1", thrown.what());
   }
}

// COMPLETING passes, so a result that came before the wait can still be collected.
void StreamBase::CheckWait(AsyncState const& async) {
   if (async.state == AsyncState::TIMEDOUT) throw InvalidStateException();
   if (async.state == AsyncState::NONE) throw NotInProgressException();
}

int StreamBase::WaitIOInt(bool isRead, int64_t microseconds) {
   AsyncState& async = isRead ? _asyncRead : _asyncWrite;
   // Taken before the lock, so that the time spent getting it counts too.
   int64_t const start = GetMonotonicTime();
   Guard guard(*this);
   CheckWait(async);
   bool const hasFunctor = async.state == AsyncState::PENDING && !async.noCallback;
   // An operation with a functor admits one waiter at a time.
   if (hasFunctor && async.waiting) throw InProgressException();
   async.waiting = true;
   // When the wait fails on an operation without a functor, nobody is left to collect the result,
   // and the direction becomes TIMEDOUT. One with a functor stays pending and is still delivered.
   Finally leave([&] {
      if (async.state == AsyncState::PENDING && async.noCallback)
         async.state = AsyncState::TIMEDOUT;
      async.waiting = false;
      Broadcast();  // the worker that completes the operation may wait for us
   });

   while (async.state == AsyncState::PENDING) {
      // A pool that is shutting down may complete nothing any more, and waits for this thread.
      constexpr int64_t kLookAfter = 1000000;
      if (IsEnlisted() && GetThreadPool()->IsShuttingDown()) throw CanceledException();
      int64_t const left =
         microseconds < 0 ? kLookAfter : microseconds - (GetMonotonicTime() - start);
      // With 0 this is a mere look: a result that is there is returned, a pending operation throws
      // at once.
      if (left <= 0) throw TimeoutException();
      // Waits in slices, to notice a shutdown: 2.5 seconds become 1, 1 and 0.5, unless a Broadcast
      // comes earlier.
      TimedWait(std::min(left, kLookAfter));
   }
   CheckWait(async);  // somebody else may have taken the result
   async.completingState->completed = true;
   async.completingState = nullptr;
   async.state = AsyncState::NONE;
   // The error belongs to the completing worker, which can't go on before this thread releases the
   // lock.
   if (async.exception) async.exception->Throw();
   return async.xferedBytes;
}

void StreamBase::WaitWrite() {
   WaitIOInt(false, -1);
}

int StreamBase::WaitRead() {
   return WaitIOInt(true, -1);
}

void StreamBase::TimedWaitWrite(int64_t microseconds) {
   // WaitIOInt would take a negative time as no limit.
   if (microseconds < 0) throw InvalidArgumentException();
   WaitIOInt(false, microseconds);
}

int StreamBase::TimedWaitRead(int64_t microseconds) {
   if (microseconds < 0) throw InvalidArgumentException();
   return WaitIOInt(true, microseconds);
}

bool StreamBase::HasCompletedInt(bool isRead) {
   Guard guard(*this);
   // Markers are kept for each thread, so this works only inside the functor, on the thread that
   // runs it.
   CompletingState const* marker = CompletingState::Find(this);
   if (!marker || marker->isRead != isRead) throw WrongThreadException();
   return marker->completed;
}

void StreamBase::SetTimeoutInt(AsyncState& async, int64_t microseconds) {
   // The next operation starts its own countdown.
   if (_registeredWithTicker && async.timeout == microseconds && async.state != AsyncState::PENDING)
      return;
   {
      Guard guard(*this);
      // An operation that is pending now gets the whole new time, counted from here.
      async.timeout = microseconds;
      StartCountdown(async);
      if (microseconds < 0 || _registeredWithTicker) return;
   }
   // Done once, at the first timeout that isn't negative, and kept until FinalDecRef. If the
   // timeout is later removed, CountTick passes the direction by.
   TimeoutTicker::GetTicker().RegisterStream(this);
   _registeredWithTicker = true;
}

void StreamBase::FinalDecRef(std::type_info const& type) {
   // Before the base class goes on, as the ticker must not call a stream that has ended.
   if (_registeredWithTicker) TimeoutTicker::GetTicker().UnregisterStream(this);
   WeakLinkableImpl::FinalDecRef(type);
}

// An Expire that fails, for lack of memory, is called for again at the next tick.
bool StreamBase::CountTick() {
   auto count = [](AsyncState& async) {
      if (async.state != AsyncState::PENDING || async.timeout < 0) return false;
      // From 3, the ticks leave 2, 1 and 0, and the third returns true. The exchange fails if a
      // new countdown was stored meanwhile, so that one isn't overwritten with an old count.
      int left = async.ticksLeft;
      while (left > 0 && !async.ticksLeft.compare_exchange_weak(left, left - 1)) continue;
      return left <= 1;
   };
   // Both are counted first: with the calls inside the `||`, a write that is over would keep the
   // read from being counted.
   bool const write = count(_asyncWrite), read = count(_asyncRead);
   return write || read;
}

void StreamBase::Expire(std::string const& description) {
   // The operation may have ended since its last tick, and the next one may have begun.
   bool isOver = false;
   auto expire = [&](AsyncState& async) {
      if (async.state != AsyncState::PENDING || async.ticksLeft || async.timeout < 0) return 0;
      isOver = true;
      // Returns the ticks for the log line. A repeated call for the same operation closes the
      // stream again but logs nothing.
      return std::exchange(async.expired, true) ? 0 : TicksOf(async.timeout);
   };
   int write, read;
   {
      Guard guard(*this);
      write = expire(_asyncWrite);
      read = expire(_asyncRead);
      // Ends the operations of both directions, but only the one marked `expired` is reported as a
      // timeout.
      if (isOver) CloseNoLock();
   }
   Ref<Service::Logger> const log = Service::HoldDefaultLogger();
   for (auto const& [name, ticks] : {std::pair("Write", write), {"Read", read}})
      if (ticks)
         TAVRIK_LOG(log, warning, "%1 timeout after approximately %2ms. Closing stream %3", name,
                    ticks * int64_t{5000}, description);
}

void StreamBase::ExpireIfOverdue(AsyncState& async) {
   {
      Guard guard(*this);
      if (GetMonotonicTime() < async.deadline) return;
      // Expire looks at the ticks, not at the deadline, so they are used up here.
      async.ticksLeft = 0;
   }
   Expire(ToString());
}

void StreamBase::LimitWrite(int64_t begin) {
   {
      Guard guard(*this);
      if (_asyncWrite.timeout < 0 || GetMonotonicTime() - begin < _asyncWrite.timeout) return;
      CheckStart(_asyncWrite);
      // Between two calls no write is outstanding, and Expire acts only on a pending one. So one
      // without any I/O is started, expired and ended again.
      StartOperation(_asyncWrite);
      _asyncWrite.ticksLeft = 0;
   }
   Expire(ToString());
   Guard guard(*this);
   EndOperation(_asyncWrite);
   throw TimeoutException();
}

void StreamBase::GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                                Ref<BindingInfo>& peer) {
   // Null for any other type.
   local = type == typeid(Authd::AuthdBindingInfo) ? _authdBindingInfo : nullptr;
   peer = nullptr;
}

}
