/*
 * Lets threads wait on and use a shared non-blocking descriptor, and lets another thread end those
 * waits. Wait enters the thread's eventfd in _waiting and polls it next to the descriptor; Close
 * marks the descriptor closed and signals each entry. Both touch that list under _lock, while
 * poll() itself runs unlocked. ReadSome and WriteSome don't wait, so a caller that must wait pairs
 * them with Wait.
 */
#include "posix/socket/sharedDescriptor.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/assert.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/shutdownPatience.h"
#include "posix/socket/socketUtil.h"
#include "system/perThread.h"

namespace Tavrik::System {

// Where a thread is reached while it waits. It belongs to the thread, so that neither a connection
// nor a wait costs a descriptor.
class SharedDescriptor::Wakeup : public ObjectImpl {
public:
   // Null when there is no descriptor left for it.
   static Wakeup* OfThisThread() {
      static PerThread<Wakeup> const wakeup;
      Wakeup& mine = wakeup.Get();
      if (!mine._event.IsOpen()) mine._event.Reset(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
      return mine._event.IsOpen() ? &mine : nullptr;
   }

   int Get() const { return _event.Get(); }
   void Signal() { eventfd_write(_event.Get(), 1); }
   void Clear() {
      eventfd_t count;
      eventfd_read(_event.Get(), &count);
   }

private:
   Descriptor _event;
};

SharedDescriptor::SharedDescriptor(int descriptor) {
   // Comes first because it may throw: the descriptor is then still the caller's to close.
   SetNonBlocking(descriptor);
   _descriptor.Reset(descriptor);
}

void SharedDescriptor::Close() {
   Guard guard(_lock);
   _closed = true;
   for (Wakeup* thread : _waiting) thread->Signal();
}

// A thread that can't be woken looks now and then whether the descriptor has been closed.
int SharedDescriptor::Wait(int events, int64_t deadline) {
   constexpr int64_t kLookAfter = 50'000, kLongestPoll = 3600'000'000;
   Wakeup* const wakeup = Wakeup::OfThisThread();
   if (wakeup) {
      Guard guard(_lock);
      _waiting.push_back(wakeup);
   }
   pollfd entries[] = {{Get(), short(events), 0}, {wakeup ? wakeup->Get() : -1, POLLIN, 0}};
   int64_t const start = GetMonotonicTime();
   int error = 0;
   // Looked at after the entry in _waiting: a Close before that is seen here, a later one signals
   // the thread.
   while (!_closed && !error) {
      int64_t const patience = ShutdownPatience::GetLeft(start);
      if (patience == 0) {
         error = ECANCELED;
         break;
      }
      int64_t const longest = std::min(patience, wakeup ? kLongestPoll : kLookAfter);
      int64_t const left = std::clamp<int64_t>(deadline - GetMonotonicTime(), 0, longest);
      // Rounds microseconds up to milliseconds, so that 1 gives 1 and not a busy loop of zero
      // timeouts; 0 stays 0 and gives one last look.
      int const ready = poll(entries, wakeup ? 2 : 1, int((left + 999) / 1000));
      if (ready > 0) break;
      if (ready < 0 && errno != EINTR) error = errno;
      if (ready == 0 && left == 0) error = ETIMEDOUT;
   }
   if (wakeup) {
      Guard guard(_lock);
      std::erase(_waiting, wakeup);
      // Signals come only from Close. One left behind would make this thread's next wait, on
      // another descriptor, end as if that were ready.
      if (_closed) wakeup->Clear();
   }
   return _closed ? ECANCELED : error;
}

int SharedDescriptor::ReadSome(char* buffer, int length, int& received) {
   received = 0;
   if (length == 0) return 0;
   ssize_t result;
   do {
      if (_closed) return ECANCELED;
      result = ReadNow(Get(), buffer, length);
   } while (result < 0 && errno == EINTR);
   if (result < 0) return errno;
   received = int(result);
   return 0;
}

int SharedDescriptor::WriteSome(std::span<iovec> pieces, size_t& written) {
   written = 0;
   ssize_t result;
   do {
      if (_closed) return ECANCELED;
      result = WriteNow(Get(), pieces);
   } while (result < 0 && errno == EINTR);
   TAVRIK_ASSERT_TEXT(result != 0, "thisWrite != 0");
   // A full buffer isn't an error here: the caller sees 0 with nothing written. ReadSome does
   // return EAGAIN, since there 0 with nothing received means the end.
   if (result < 0) return errno == EAGAIN ? 0 : errno;
   written = result;
   return 0;
}

}
