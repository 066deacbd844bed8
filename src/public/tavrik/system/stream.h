#pragma once

#include <cstdint>
#include <typeinfo>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/bindingInfo.h>

namespace Tavrik::System {

// A two-way conversation in bytes: a connection, a pipe, or one of these wrapped into another
// stream. One read and one write may be outstanding at a time. Any thread may use a stream;
// asynchronous operations are started on a thread that is enlisted in a thread pool.
//
// An asynchronous operation uses the caller's buffer until it has completed. Its functor runs once,
// on a worker of the pool and never inside the call that started it, with no lock held: it may use
// the stream in every way, for instance start the next operation. The stream and the exception it
// gets are borrowed for the call; the exception is null on success. A stream lives at least until
// its operations have completed.
//
// Whoever passes an empty functor has to collect the result with a wait: a worker waits for that.
//
// Refused in the caller's thread: InProgressException while the same direction is in use,
// InvalidStateException after a wait without functor has timed out, NotInitializedException when
// the stream is not connected or closed.
class TAVRIK_API Stream : public virtual Object {
public:
   using WriteFunctor = Functor<void, Stream*, Exception*>;
   using ReadFunctor = Functor<void, Stream*, Exception*, int>;

   // Returns when every byte is on its way. Nothing to write is an InvalidArgumentException.
   virtual void Write(char const* buffer, int length) = 0;
   virtual void AsyncWrite(char const* buffer, int length, WriteFunctor const& done) = 0;
   // These wait for the outstanding write, and throw what it has failed with. Called inside the
   // write's functor they return at once. A wait that times out leaves an operation with a functor
   // as it is; without one the direction cannot be used again.
   virtual void WaitWrite() = 0;
   virtual void TimedWaitWrite(int64_t microseconds) = 0;

   // Returns what there is, at most `length` bytes; 0 is the end of the stream.
   virtual int Read(char* buffer, int length) = 0;
   // A length of 0 tells when the next read will not have to wait.
   virtual void AsyncRead(char* buffer, int length, ReadFunctor const& done) = 0;
   virtual int WaitRead() = 0;
   virtual int TimedWaitRead(int64_t microseconds) = 0;

   // Inside a completion: whether a wait has collected its result. Elsewhere WrongThreadException.
   virtual bool HasWriteCompleted() = 0;
   virtual bool HasReadCompleted() = 0;

   // Limits every operation of the direction; negative means no limit. One that takes longer fails
   // with a TimeoutException, and the stream is closed. That never happens early: an asynchronous
   // operation gets the time rounded up to five seconds, and up to five more. The calling thread
   // has to be enlisted in a thread pool.
   virtual void SetWriteTimeout(int64_t microseconds) = 0;
   virtual void SetReadTimeout(int64_t microseconds) = 0;

   // What is outstanding fails with "Operation was canceled". What has been written still arrives,
   // unless the peer has sent what nobody has read: that resets a TCP connection. Behind an answer
   // the library therefore lingers, but not for a host program's own kind of stream: the Close of
   // that has to do so itself.
   virtual void Close() = 0;

   // Both stay null when the stream has no information of the type.
   virtual void GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                               Ref<BindingInfo>& peer) = 0;
};

}
