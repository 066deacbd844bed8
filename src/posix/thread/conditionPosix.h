#pragma once

#include <pthread.h>

#include <tavrik/system/mutex.h>

namespace Tavrik::System {

class MutexImpl;

class ConditionPosix : public ObjectImpl, public virtual Condition {
public:
   ConditionPosix();
   ~ConditionPosix() override;

   void Wait(Mutex* mutex) override;
   bool TimedWait(Mutex* mutex, int64_t microseconds) override;
   void Signal() override;
   void Broadcast() override;

private:
   // Waits once, until the deadline if there is one, and returns the platform's result.
   int WaitOnce(MutexImpl* mutex, timespec const* deadline);

   pthread_cond_t _condition;
};

}
