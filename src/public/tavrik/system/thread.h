#pragma once

#include <cstdint>

#include <tavrik/object.h>
#include <tavrik/system/tls.h>

namespace Tavrik::System {

// What belongs to one thread. GetTls and SetTls are for that thread only.
class TAVRIK_API Thread : public virtual Object {
public:
   virtual void Sleep(int64_t microseconds) = 0;
   // Waits until the descriptor is ready for reading, which includes errors and hang-ups.
   virtual void Wait(int fd) = 0;
   // False when the time ran out; a negative time means no limit.
   virtual bool TimedWait(int fd, int64_t microseconds) = 0;
   // Null when the slot is empty. The slot keeps its reference until it is set again or the thread
   // ends.
   virtual Object* GetTls(TlsKey key) = 0;
   virtual void SetTls(TlsKey key, Object* object) = 0;
};

// The calling thread's object, made on first use. Not counted; valid while the thread runs.
TAVRIK_API Thread* GetThisThread();
TAVRIK_API int64_t GetThreadId();
TAVRIK_API bool ThisThreadExists();

}
