#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include <tavrik/system/nativeMutex.h>

#include "posix/descriptor.h"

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
   // ECANCELED after Close.
   int Wait(int events);

   // One read() of what there is, once there is something. Returns 0 or the error number.
   int Read(char* buffer, int length, int& received);
   // Writes everything. Returns 0 or the error number; then a part may have been written.
   int WriteAll(char const* buffer, int length);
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
