#include "posix/socket/sharedDescriptor.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <cerrno>

#include <tavrik/assert.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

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
   SetNonBlocking(descriptor);
   _descriptor.Reset(descriptor);
}

void SharedDescriptor::Close() {
   Guard guard(_lock);
   _closed = true;
   for (Wakeup* thread : _waiting) thread->Signal();
}

int SharedDescriptor::Wait(int events) {
   Wakeup* wakeup = Wakeup::OfThisThread();
   if (!wakeup) return errno;
   {
      Guard guard(_lock);
      if (_closed) return ECANCELED;
      _waiting.push_back(wakeup);
   }
   pollfd entries[] = {{Get(), short(events), 0}, {wakeup->Get(), POLLIN, 0}};
   int result;
   do result = poll(entries, 2, -1);
   while (result < 0 && errno == EINTR);
   int const error = result < 0 ? errno : 0;
   {
      Guard guard(_lock);
      std::erase(_waiting, wakeup);
   }
   if (!_closed) return error;
   wakeup->Clear();
   return ECANCELED;
}

int SharedDescriptor::Read(char* buffer, int length, int& received) {
   received = 0;
   if (length == 0) return 0;
   while (!_closed) {
      ssize_t const result = ReadNow(Get(), buffer, length);
      if (result >= 0) {
         received = int(result);
         return 0;
      }
      if (errno == EINTR) continue;
      if (errno != EAGAIN) return errno;
      if (int error = Wait(POLLIN)) return error;
   }
   return ECANCELED;
}

int SharedDescriptor::WriteAll(char const* buffer, int length) {
   while (length > 0) {
      iovec rest = {const_cast<char*>(buffer), size_t(length)};
      size_t written;
      if (int error = WriteSome({&rest, 1}, written)) return error;
      buffer += written;
      length -= int(written);
      if (written > 0) continue;
      if (int error = Wait(POLLOUT)) return error;
   }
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
   if (result < 0) return errno == EAGAIN ? 0 : errno;
   written = result;
   return 0;
}

}
