#pragma once

#include <cstdint>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/perfCounter/lwStats.h>
#include <tavrik/system/scheduledItem.h>
#include <tavrik/system/thread.h>

namespace Tavrik::System {

// The engine that runs all asynchronous work: worker threads take items from one queue, and idle
// workers or the poll thread complete I/O registrations and timers into that queue. Every functor
// runs on a worker, with no pool lock held. An item that throws is logged, and the worker goes on.
// Handles are set before their functions can run. A process runs one pool at a time: the next one
// may be made when all threads of the last one have ended.
//
// At tens of thousands of quick items a second, each of a few workers keeps to its own connections.
// An item that blocks just then delays those by two milliseconds, or by up to sixty if the queue
// has a backlog too; and what it schedules may start in another order.
//
// Items belong to two groups that are limited apart: I/O (completions and pollables) and tasks
// (work items and timers). So ten work items that block hold up every timer, and all other work
// items, until one of them returns. What may block for long belongs on a dedicated thread.
//
// The settings, which an application reads below "tavrik/threadPool", with their defaults:
//
//    MaxThreads                     25     workers
//    NumKeepAlive                   8      workers that stay however long they are idle
//    ThreadCheckTimeSecs            600    any other ends when it has been idle for so long
//    ThreadStackSizeKb              256    32 to 2048; of dedicated threads too
//    IoMax, TaskMax                 200, 10   items of the group that may run at once
//    IoMin, TaskMin                 2, 2   workers that the other group must leave to this one
//    MaxFdsPerThread                -1     when positive, the whole process's limit of descriptors
//    catchWorkItemExceptions        true   false: an item that throws ends the process
//    generateExceptionOnWorkItem    false  for tests, with catching off: throws after a task,
//    generateExceptionOnIoHandler   false  or after an I/O item
//    stressPartialWrites            false  for tests: asynchronous writes go out in halves
class TAVRIK_API ThreadPool : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   // An item queued after RequestShutdown may never run.
   virtual void ScheduleWorkItem(Functor<void> const& function) = 0;
   // The item owns `error`, which may be null, and deletes it after the call.
   virtual void ScheduleIOCompletion(Exception* error, int value,
                                     Functor<void, Exception*, int> const& function) = 0;
   // Runs the function once. A negative delay throws InvalidArgumentException.
   virtual void ScheduleTimer(Functor<void> const& function, int64_t delayMicroseconds,
                              Ref<ScheduledItem>& handle) = 0;
   // Runs the function once, when the descriptor becomes readable; not at all when cancelled. The
   // descriptor must stay open until this call has returned, even if the function has run or the
   // handle has been cancelled on another thread meanwhile.
   virtual void SchedulePollable(Functor<void> const& function, int fd,
                                 Ref<ScheduledItem>& handle) = 0;

   // Binds the calling thread to this pool, so that GetThreadPool works there. Calls nest.
   virtual void EnlistThisThread() = 0;
   virtual void DelistThisThread() = 0;

   // Lends the calling thread as one more worker. Call again while it returns true: false means
   // that shutdown was requested.
   virtual bool ThreadRun() = 0;

   // Takes locks: not for signal handlers. Returns at once.
   virtual void RequestShutdown() = 0;
   virtual bool IsShuttingDown() = 0;
   // True when all workers and the poll thread have ended. A negative time means no limit.
   virtual bool WaitShutdown(int64_t microseconds) = 0;

   // A thread of its own for one function, enlisted while it runs. Shutdown does not wait for it.
   virtual void CreateDedicatedThread(Functor<void> const& function, Ref<Thread>& thread) = 0;
};

// The calling thread's pool, borrowed. Throws WrongThreadException on a thread that is not
// enlisted.
TAVRIK_API ThreadPool* GetThreadPool();
TAVRIK_API bool IsEnlisted();

}
