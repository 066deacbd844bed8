#pragma once

#include <atomic>
#include <cstdint>

#include <tavrik/ref.h>

namespace Tavrik::System {

class ThreadPoolPosix;

// Names the latest registration of somebody who registers again and again. Unlike a handle it is
// no new object each time, and it holds on to its pool in between. Its owner guards it.
class IoTicket {
public:
   IoTicket();
   ~IoTicket();

   // The registration has completed.
   void Clear() { _number = 0; }
   // As ScheduledItem::Cancel, unless it is clear. Lets go of the pool.
   void Cancel();
   // The answer to what the calling thread is sending will concern the connection that it serves:
   // the next registrations had best complete on the same worker. Only about speed; needs no guard.
   void FollowThisThread();

private:
   friend class ThreadPoolPosix;

   Ref<ThreadPoolPosix> _pool;
   int _fd = -1;
   int _events = 0;
   int64_t _number = 0;
   std::atomic<int> _followed = -1;  // a lane, or none
};

}
