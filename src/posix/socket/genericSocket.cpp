/*
 * Implements the holder of a descriptor and the two-way stream built on it. Calls take their own
 * share of the descriptor under a small lock and work with that share, so Close can drop the
 * holder's one while they are still inside. A synchronous call claims its direction in
 * SyncOperation under the stream's lock, then tries and waits without the lock, and gives the
 * direction back in End. An asynchronous call claims it likewise, registers with the thread pool
 * and finishes in ReadCb or WriteCb.
 */
#include "posix/socket/genericSocket.h"

#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <new>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/threadPool.h"
#include "posix/socket/tcpLog.h"
#include "system/stream/spareErrors.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

void GenericSocketPosix::CreateSocket() {
   if (HoldDescriptor()) throw AlreadyInitializedException();
   TAVRIK_ASSERT(_type == SOCKET_UNIX);
   // Non-blocking, because the streams try first and wait only when the kernel has nothing to give
   // or no room.
   Socket made(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
   if (made.fd == -1) throw SystemException(SystemErrorCode());
   Attach(made);
}

void GenericSocketPosix::Attach(int descriptor) {
   TakeUrgentBytesInline(descriptor);
   // Allocated before the lock is taken and before anything changes, so a failure here leaves the
   // holder without a descriptor.
   auto made = std::make_shared<SharedDescriptor>(descriptor);
   Guard guard(_descriptorLock);
   TAVRIK_ASSERT_TEXT(!_descriptor, "INVALID_SOCKET == _sock");
   _descriptor = std::move(made);
}

void GenericSocketPosix::Attach(Socket& socket) {
   Attach(socket.fd);
   // Comes last: if the other overload throws, the caller's Socket still has the descriptor.
   socket.Release();
}

void GenericSocketPosix::CloseSocket() {
   // Swapped out under the lock and closed outside it. A second call finds null and returns, so
   // the destructor may follow an explicit Close.
   std::shared_ptr<SharedDescriptor> closed;
   {
      Guard guard(_descriptorLock);
      closed.swap(_descriptor);
   }
   if (!closed) return;
   TAVRIK_LOG(GetTCPLog(), info, "close(%1)", closed->Get());
   closed->Close();
}

void GenericSocketPosix::SetReuseAddr() {
   // Needs a descriptor, so call it after CreateSocket or Attach. The temporary share lasts to the
   // end of the statement.
   System::SetReuseAddr(HoldDescriptor()->Get());
}

std::shared_ptr<SharedDescriptor> GenericSocketPosix::HoldDescriptor() const {
   Guard guard(_descriptorLock);
   return _descriptor;
}

std::string GenericSocketPosix::ToStringInt() const {
   auto const descriptor = HoldDescriptor();
   return "Socket(fd=" + std::to_string(descriptor ? descriptor->Get() : Descriptor::kNone) + ")";
}

void GenericStreamPosix::Attach(int descriptor) {
   TAVRIK_ASSERT(!_isConnected);
   GenericSocketPosix::Attach(descriptor);
   // Set only after the descriptor is in place; a stream whose Attach threw still counts as
   // unconnected.
   _isConnected = true;
}

void GenericStreamPosix::Attach(Socket& socket) {
   Attach(socket.fd);
   socket.Release();
}

std::shared_ptr<SharedDescriptor> GenericStreamPosix::CheckHandle() {
   auto descriptor = HoldDescriptor();
   // The flag refuses a socket that has been created but not connected. After Close it is still
   // true, and the missing descriptor refuses the call.
   if (!descriptor || !_isConnected) throw NotInitializedException();
   return descriptor;
}

// A synchronous call's use of its direction. It keeps the timeout itself: the ticker needs a
// worker, and all of them may be in such calls.
class GenericStreamPosix::SyncOperation {
public:
   // Claims the direction as its last step, so a constructor that throws has nothing to undo. With
   // leastLength 0 an empty read is accepted; with 1 an empty write is an invalid argument. No
   // destructor gives the direction back: End must be called.
   SyncOperation(GenericStreamPosix& stream, AsyncState& async, int length, int leastLength)
      : _stream(stream), _async(async) {
      Guard guard(_stream);
      CheckStart(async);
      if (HasUncollectedResult(async)) throw InProgressException();
      if (length < leastLength) throw InvalidArgumentException();
      descriptor = _stream.CheckHandle();
      _stream.StartOperation(async);
   }

   // As SharedDescriptor::Wait, with a deadline of the caller's own beside the stream's timeout.
   int Wait(int events, int64_t limit = kNoDeadline) {
      for (;;) {
         // With limit 500 and deadline 300 the wait stops at 300; as 500 <= 300 is false, the
         // stream is asked to expire and the loop goes round. With limit 200 the ETIMEDOUT goes
         // back to the caller and the stream is left alone.
         int64_t const deadline = _async.deadline;
         int const error = descriptor->Wait(events, std::min(limit, deadline));
         if (error != ETIMEDOUT || limit <= deadline) return error;
         _stream.ExpireIfOverdue(_async);
      }
   }

   // Throws what the call has failed with. Closing ends it too, and then it matters why.
   void End(int error) {
      bool expired;
      {
         Guard guard(_stream);
         // Expiry is looked at before the error code, since an expired call may also come back
         // with ECANCELED, which would be reported as a plain cancellation.
         expired = EndOperation(_async);
      }
      if (expired) throw TimeoutException();
      if (error == ECANCELED) throw CanceledException();
      if (error) throw SystemException(error);
   }

   std::shared_ptr<SharedDescriptor> descriptor;

private:
   GenericStreamPosix& _stream;
   AsyncState& _async;
};

int GenericStreamPosix::Read(char* buffer, int length) {
   SyncOperation operation(*this, _asyncRead, length, 0);
   int received = 0, error;
   // On EAGAIN the result of the wait replaces the error: 0 means readable and leads to another
   // try, anything else ends the loop and goes to End.
   do error = operation.descriptor->ReadSome(buffer, length, received);
   while (error == EAGAIN && !(error = operation.Wait(POLLIN)));
   operation.End(error);
   return received;
}

bool GenericStreamPosix::WaitFor(AsyncState& async, int events, int64_t microseconds) {
   SyncOperation operation(*this, async, 0, 0);
   int const error = operation.Wait(events, DeadlineAfter(microseconds));
   // Running out of the caller's own patience is no failure: End gets 0 and the method returns
   // false. Other errors are thrown by End.
   operation.End(error == ETIMEDOUT ? 0 : error);
   return !error;
}

bool GenericStreamPosix::WaitReadable(int64_t microseconds) {
   return WaitFor(_asyncRead, POLLIN, microseconds);
}

bool GenericStreamPosix::WaitWritable(int64_t microseconds) {
   return WaitFor(_asyncWrite, POLLOUT, microseconds);
}

void GenericStreamPosix::Write(char const* buffer, int length) {
   SyncOperation operation(*this, _asyncWrite, length, 1);
   int error = 0;
   // Of 10 bytes the kernel may take 6; the next round offers the other 4. If it takes none
   // without an error, the wait for room comes first and the same 4 are offered again.
   for (size_t done = 0, written; !error && done < size_t(length); done += written) {
      iovec rest = {const_cast<char*>(buffer) + done, length - done};
      error = operation.descriptor->WriteSome({&rest, 1}, written);
      if (!error && !written) error = operation.Wait(POLLOUT);
   }
   operation.End(error);
}

size_t GenericStreamPosix::WriteSome(std::span<std::string_view const> pieces) {
   TAVRIK_ASSERT(pieces.size() <= kMaxPieces);
   iovec records[kMaxPieces];
   std::transform(pieces.begin(), pieces.end(), records, [](std::string_view piece) {
      return iovec{const_cast<char*>(piece.data()), piece.size()};
   });
   // The number of pieces serves as the length, so an empty span is refused. There is one try and
   // no wait: the result may be less than the total, or 0.
   SyncOperation operation(*this, _asyncWrite, int(pieces.size()), 1);
   if (IsClient()) _readItem.FollowThisThread();
   size_t written = 0;
   operation.End(operation.descriptor->WriteSome({records, pieces.size()}, written));
   return written;
}

// The caller's functor travels with the registration: a pool that ends lets go of both, and so of
// whatever refers back to the stream.
void GenericStreamPosix::AsyncRead(char* buffer, int length, ReadFunctor const& done) {
   Guard guard(*this);
   CheckStart(_asyncRead);
   auto const descriptor = CheckHandle();
   // Without a functor the result is kept for the caller to collect, as WaitRead does.
   StartOperation(_asyncRead, done.IsNull());
   // Registration can throw, for instance on a thread the pool doesn't accept. The claim is then
   // undone while the lock is still held, as the guard was declared earlier.
   Finally giveUp([this] { EndOperation(_asyncRead); });
   auto completion = [self = Ref<GenericStreamPosix>(this), done = ReadFunctor(done)](
                        int moved, void*, int, Exception* error) mutable {
      self->ReadCb(done, moved, error);
   };
   ThreadPoolPosix* const pool = ThreadPoolPosix::GetThreadPoolPosix();
   pool->AddIoWorker(new HandleReader(descriptor->Get(), std::move(completion), buffer, length),
                     _readItem);
   giveUp.Dismiss();
}

void GenericStreamPosix::ReadCb(ReadFunctor& done, int moved, Exception* error) {
   Guard guard(*this);
   // Cleared before the functor is invoked, which may start the next read and needs the ticket for
   // it.
   _readItem.Clear();
   _readFun.Swap(done);
   DoInvocation(true, moved, error);
}

void GenericStreamPosix::AsyncWrite(char const* buffer, int length, WriteFunctor const& done) {
   Guard guard(*this);
   CheckStart(_asyncWrite);
   if (length <= 0) throw InvalidArgumentException();
   CheckHandle();
   StartOperation(_asyncWrite, done.IsNull());
   Finally giveUp([this] { EndOperation(_asyncWrite); });
   RegisterWrite(done, buffer, length);
   giveUp.Dismiss();
}

// Call with the lock held. The functor is copied, not moved, so that WriteCb can still report to
// it when registration throws.
void GenericStreamPosix::RegisterWrite(WriteFunctor const& done, char const* buffer, int length) {
   auto const descriptor = HoldDescriptor();
   if (!descriptor) throw CanceledException();
   auto completion = [self = Ref<GenericStreamPosix>(this), done = WriteFunctor(done), buffer,
                      length](int moved, void*, int, Exception* error) mutable {
      self->WriteCb(done, moved, buffer, length, error);
   };
   ThreadPoolPosix* const pool = ThreadPoolPosix::GetThreadPoolPosix();
   pool->AddIoWorker(new HandleWriter(descriptor->Get(), std::move(completion), buffer, length),
                     _writeItem);
}

// The operation is complete when everything has been written. The rest is registered again, so that
// a slow peer holds nobody up.
void GenericStreamPosix::WriteCb(WriteFunctor& done, int moved, char const* buffer, int length,
                                 Exception* error) {
   std::unique_ptr<Exception> failure;
   Guard guard(*this);
   _writeItem.Clear();
   if (!error && moved < length) {
      // The outer try also covers Clone, which may itself run out of memory.
      try {
         try {
            // With length 100 and moved 30 this registers 70 bytes from buffer + 30. The direction
            // stays claimed, and the functor isn't invoked yet.
            return RegisterWrite(done, buffer + moved, length - moved);
         } catch (Exception const& thrown) {
            failure.reset(thrown.Clone());
            error = failure.get();
         }
      } catch (std::bad_alloc const&) {
         // The retry calls WriteCb, which takes the lock itself. It passes the same moved and no
         // error, so it comes back to the registration above.
         Unguard unguard(*this);
         bool const goesOn = TryAgainIfPossible([&] {
            return [self = Ref<GenericStreamPosix>(this), done = WriteFunctor(done), moved, buffer,
                    length]() mutable { self->WriteCb(done, moved, buffer, length, nullptr); };
         });
         if (goesOn) return;
         error = &SpareErrors::Get().outOfMemory;
      }
   }
   _writeFun.Swap(done);
   DoInvocation(false, error ? 0 : length, error);
}

void GenericStreamPosix::Close() {
   Guard guard(*this);
   CloseNoLock();
}

void GenericStreamPosix::CloseNoLock() {
   // The pool has done with the descriptor when these return.
   _readItem.Cancel();
   _writeItem.Cancel();
   // Must follow both cancellations: the pool was given the bare number, which can belong to
   // another connection as soon as it is closed.
   CloseSocket();
}

void GenericStreamPosix::EndOutput() {
   if (auto const descriptor = HoldDescriptor()) shutdown(descriptor->Get(), SHUT_WR);
}

bool GenericStreamPosix::HasPeerLeft() {
   auto const descriptor = HoldDescriptor();
   if (!descriptor) return true;
   pollfd entry = {descriptor->Get(), POLLRDHUP, 0};
   // No waiting. POLLHUP and POLLERR are reported unasked and count as well, and so does a peer
   // that has only ended its output.
   return poll(&entry, 1, 0) > 0;
}

size_t GenericStreamPosix::CountUnsent() {
   auto const descriptor = HoldDescriptor();
   int unsent = 0;
   // 0 also stands for a closed stream and for a descriptor that can't answer.
   return descriptor && ioctl(descriptor->Get(), SIOCOUTQ, &unsent) == 0 ? unsent : 0;
}

}
