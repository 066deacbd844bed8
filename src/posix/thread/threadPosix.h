#pragma once

#include <pthread.h>

#include <cstdint>

#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/thread.h>

#include "posix/thread/tlsObjects.h"

namespace Tavrik::System {

// Instrumented code needs more stack than was asked for.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int64_t kStackScale = 8;
#else
constexpr int64_t kStackScale = 1;
#endif

class ThreadPosix : public ObjectImpl, public virtual Thread {
public:
   // Starts a detached thread that runs the function once. An exception that leaves the function
   // ends the process. When no thread can be started, SystemException leaves `thread` as it was.
   static void CreateThread(Functor<void> const& function, int64_t stackSizeKb,
                            Ref<Thread>& thread);
   // The same, but not detached: somebody has to join the thread.
   static void CreateJoinableThread(Functor<void> const& function, int64_t stackSizeKb);

   void Sleep(int64_t microseconds) override;
   void Wait(int fd) override { TimedWait(fd, -1); }
   bool TimedWait(int fd, int64_t microseconds) override;
   Object* GetTls(TlsKey key) override { return _objects.Get(key); }
   void SetTls(TlsKey key, Object* object) override { _objects.Set(key, object); }

private:
   friend struct ThreadPosixPrivate;

   TlsObjects _objects;
};

}
