#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include <tavrik/system/nativeMutex.h>

#include "posix/descriptor.h"
#include "system/time/deadline.h"

namespace Tavrik::System {

// An open descriptor that several threads use, each through a shared_ptr of its own. The last one
// to let go closes it: until then its number can't turn into another connection's under anybody's
// hands.
//
// The descriptor is non-blocking from the beginning to the end. Who has to wait waits in poll(), in
// the calling thread and without any lock.
class SharedDescriptor {
public:
   // Takes the descriptor, unless it throws a SystemException.
   explicit SharedDescriptor(int descriptor);

   int Get() const { return _descriptor.Get(); }

   // Ends all waits, and every later one at once.
   void Close();
   bool IsClosed() const { return _closed; }

   // Waits for POLLIN or POLLOUT, or what poll() reports unasked. Returns 0 or the error number:
   // ECANCELED after Close or when the thread's ShutdownPatience is over, ETIMEDOUT when the
   // monotonic clock has reached the deadline.
   int Wait(int events, int64_t deadline = kNoDeadline);

   // One read() of what there is, without waiting. Returns 0 or the error number: EAGAIN when there
   // is nothing.
   int ReadSome(char* buffer, int length, int& received);
   // One write() of pieces that lie apart, none of them empty, without waiting. Returns 0 or the
   // error number.
   int WriteSome(std::span<iovec> pieces, size_t& written);

private:
   class Wakeup;

   Descriptor _descriptor;
   std::atomic<bool> _closed = false;
   NativeMutex _lock;
   std::vector<Wakeup*> _waiting;  // who waits in poll()
};

}
