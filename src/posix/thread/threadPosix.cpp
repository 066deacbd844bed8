/*
 * Starts threads and gives a thread, whether started here or foreign, the object that
 * GetThisThread returns. The starter packs the function and a new object into a record; the new
 * thread takes over the record, ties the object to itself and runs the function. A foreign thread
 * gets its object when it first asks for it. When a thread ends, the platform's key destructor
 * releases the slot objects first and the reference to the thread object last.
 */
#include "posix/thread/threadPosix.h"

#include <poll.h>
#include <time.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/systemException.h>

#include "posix/user/impersonatorPosix.h"

namespace Tavrik::System {

namespace {

// Has to be filled in on the starting thread, since startsAsUser records the impersonation of
// whichever thread builds it.
struct StartRecord {
   Ref<ThreadPosix> thread;
   Functor<void> function;
   // To the system a new thread is the same user as the one that starts it, and for good.
   bool startsAsUser = ImpersonatorPosix::IsImpersonating();
};

// The pthread functions return their error number instead of setting errno.
void Check(int error) {
   if (error != 0) throw SystemException(error);
}

}

struct ThreadPosixPrivate {
   // The calling thread's object. The platform's value for the key holds the reference; its
   // destructor tells us when the thread ends.
   static thread_local ThreadPosix* current;

   static pthread_key_t GetPThreadKey() {
      // If creating the key throws, the static stays uninitialized and the next call tries again.
      static pthread_key_t const key = [] {
         pthread_key_t created;
         Check(pthread_key_create(&created, CleanupThisThread));
         return created;
      }();
      return key;
   }

   static void Adopt(Ref<ThreadPosix> const& thread) {
      // Comes first because it may throw: no reference has been counted by then, so none is lost.
      Check(pthread_setspecific(GetPThreadKey(), thread.Get()));
      thread->IncRef();
      current = thread.Get();
   }

   static void* ThreadBegin(void* startRecord) {
      std::unique_ptr<StartRecord> record(static_cast<StartRecord*>(startRecord));
      if (record->startsAsUser) ImpersonatorPosix::LeaveUser();
      Adopt(record->thread);
      record->function.Invoke();
      return nullptr;
   }

   // Destructors of slot objects still find this thread: `current` is cleared after them.
   static void CleanupThisThread(void* value) {
      auto thread = static_cast<ThreadPosix*>(value);
      thread->_objects.Cleanup();
      current = nullptr;
      thread->DecRef();
   }
};

thread_local ThreadPosix* ThreadPosixPrivate::current = nullptr;

static Ref<Thread> StartThread(Functor<void> const& function, int64_t stackSizeKb,
                               int detachState) {
   auto record = std::make_unique<StartRecord>(StartRecord{MakeRef<ThreadPosix>(), function});
   // Taken before the start: the new thread may have freed the record by the time pthread_create
   // returns.
   Ref<Thread> thread(record->thread);

   pthread_attr_t attributes;
   Check(pthread_attr_init(&attributes));
   Finally destroy([&] { pthread_attr_destroy(&attributes); });
   Check(pthread_attr_setstacksize(&attributes, stackSizeKb * 1024 * kStackScale));
   Check(pthread_attr_setdetachstate(&attributes, detachState));
   pthread_t id;
   // If this throws, the unique_ptr still owns the record and frees it together with the function.
   Check(pthread_create(&id, &attributes, ThreadPosixPrivate::ThreadBegin, record.get()));
   record.release();  // the new thread frees it
   return thread;
}

void ThreadPosix::CreateThread(Functor<void> const& function, int64_t stackSizeKb,
                               Ref<Thread>& thread) {
   thread = StartThread(function, stackSizeKb, PTHREAD_CREATE_DETACHED);
}

void ThreadPosix::CreateJoinableThread(Functor<void> const& function, int64_t stackSizeKb) {
   StartThread(function, stackSizeKb, PTHREAD_CREATE_JOINABLE);
}

void ThreadPosix::Sleep(int64_t microseconds) {
   TAVRIK_ASSERT(microseconds >= 0);
   timespec left = {};
   left.tv_sec = microseconds / 1000000;
   left.tv_nsec = microseconds % 1000000 * 1000;
   // When a signal interrupts it, nanosleep writes the rest to `left`, so the next round sleeps
   // just that.
   while (nanosleep(&left, &left) != 0)
      TAVRIK_ASSERT_TEXT(errno == EINTR, "(*__errno_location ()) == 4");
}

bool ThreadPosix::TimedWait(int fd, int64_t microseconds) {
   int64_t const start = GetMonotonicTime();
   // 30500 becomes 30000, and 500 becomes 0, which polls without waiting.
   int64_t const limit = microseconds / 1000 * 1000;  // whole milliseconds
   pollfd entry = {fd, POLLIN, 0};
   while (true) {
      // Counted from the start, so that interruptions do not prolong the wait: after 12000 of
      // 30000, 18000 are left.
      int64_t left = std::max<int64_t>(limit - (GetMonotonicTime() - start), 0);
      timespec timeout = {};
      timeout.tv_sec = left / 1000000;
      timeout.tv_nsec = left % 1000000 * 1000;
      int ready = ppoll(&entry, 1, microseconds < 0 ? nullptr : &timeout, nullptr);
      // A hang-up or an error on the descriptor also counts as ready, so true does not promise
      // data.
      if (ready >= 0) return ready > 0;
      if (errno != EINTR) throw SystemException(SystemErrorCode());
   }
}

Thread* GetThisThread() {
   // The key's own reference keeps the new object once the temporary one is gone.
   if (!ThreadPosixPrivate::current) ThreadPosixPrivate::Adopt(MakeRef<ThreadPosix>());
   return ThreadPosixPrivate::current;
}

int64_t GetThreadId() {
   return static_cast<uint64_t>(pthread_self());
}

bool ThisThreadExists() {
   return true;
}

}
