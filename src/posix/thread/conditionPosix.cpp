/*
 * Puts the library's condition on top of a pthread one. Both kinds of wait go through WaitOnce,
 * which clears the mutex's owner for the time of the wait and restores it afterwards. A timed wait
 * first turns its duration into an absolute instant. Pthread error codes become SystemExceptions,
 * except in the destructor, which ends the process.
 */
#include "posix/thread/conditionPosix.h"

#include <ctime>
#include <limits>

#include <tavrik/system/systemException.h>

#include "posix/thread/mutexImpl.h"

namespace Tavrik::System {

static void ThrowOnError(int error) {
   if (error) throw SystemException(error);
}

ConditionPosix::ConditionPosix() {
   pthread_condattr_t attributes;
   ThrowOnError(pthread_condattr_init(&attributes));
   // DeadlineIn reads the same clock. By default a condition goes by the wall clock, against which
   // these deadlines would mean nothing.
   int error = pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
   if (!error) error = pthread_cond_init(&_condition, &attributes);
   pthread_condattr_destroy(&attributes);
   ThrowOnError(error);
}

ConditionPosix::~ConditionPosix() {
   int error = pthread_cond_destroy(&_condition);
   if (error) PlatformAssertFailed("0 == error", __FILE__, __LINE__);
}

static MutexImpl* AsMutexImpl(Mutex* mutex) {
   auto* mutexImpl = dynamic_cast<MutexImpl*>(mutex);
   TAVRIK_ASSERT_TEXT(mutexImpl, "mutexImpl != __null");
   return mutexImpl;
}

int ConditionPosix::WaitOnce(MutexImpl* mutex, timespec const* deadline) {
   NativeMutex& native = mutex->_mutex;
   TAVRIK_ASSERT_TEXT(native.IsLocked(), "mutexImpl->_mutex._owner == self");
   pthread_t self = native.Owner();
   // Cleared while the mutex is still held: during the wait other threads lock it and become its
   // owner. When pthread returns, on a timeout too, this thread has the mutex again.
   native.SetOwner(0);
   int result = deadline ? pthread_cond_timedwait(&_condition, &native._mutex, deadline)
                         : pthread_cond_wait(&_condition, &native._mutex);
   TAVRIK_ASSERT_TEXT(native.Owner() == 0, "mutexImpl->_mutex._owner == 0");
   native.SetOwner(self);
   return result;
}

void ConditionPosix::Wait(Mutex* mutex) {
   ThrowOnError(WaitOnce(AsMutexImpl(mutex), nullptr));
}

// The instant so many microseconds from now; the end of time when that is out of range.
static timespec DeadlineIn(int64_t microseconds) {
   timespec now;
   if (clock_gettime(CLOCK_MONOTONIC, &now)) throw SystemException(SystemErrorCode());
   int64_t sum;
   // At 5.3 s, 900000 more make 6200000: 6 s and 200000000 ns. The greatest int64_t overflows and
   // is cut to 9223372036854 s and 775807000 ns. A negative sum becomes 0, an instant already
   // past.
   if (__builtin_add_overflow(now.tv_sec * int64_t{1000000} + now.tv_nsec / 1000, microseconds,
                              &sum))
      sum = microseconds < 0 ? 0 : std::numeric_limits<int64_t>::max();
   if (sum < 0) sum = 0;
   timespec deadline;
   int64_t const lastSecond = std::numeric_limits<time_t>::max();
   deadline.tv_sec = std::min(sum / 1000000, lastSecond);
   deadline.tv_nsec = sum % 1000000 * 1000;
   return deadline;
}

bool ConditionPosix::TimedWait(Mutex* mutex, int64_t microseconds) {
   MutexImpl* mutexImpl = AsMutexImpl(mutex);
   timespec const deadline = DeadlineIn(microseconds);
   int result;
   // The deadline is absolute, so a repeated wait doesn't start the time afresh.
   do result = WaitOnce(mutexImpl, &deadline);
   while (result == EINTR);
   if (result == ETIMEDOUT) return false;
   ThrowOnError(result);
   // Also true for a wake-up without a signal; the caller must check what it waits for again.
   return true;
}

void ConditionPosix::Signal() {
   ThrowOnError(pthread_cond_signal(&_condition));
}

void ConditionPosix::Broadcast() {
   ThrowOnError(pthread_cond_broadcast(&_condition));
}

}
