#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include <tavrik/lib/wqPool.h>

#include "posix/descriptor.h"

// The records in the memory pool hold what a waker needs, and no function.

struct WQPoolRegistration {
   PoolWord entry;
   std::atomic<uint32_t> pending;
   uint64_t serial;  // its place with the watcher
};

namespace Tavrik::Qudb {

// One for each pair of address space and poll object.
struct WaitEntry {
   PoolWord next;
   int32_t addrSpaceId;
   uint64_t process;
   uint32_t watcherId;
   uint32_t registrations;
   std::atomic<uint32_t> armed;  // the poll object has the descriptor
   std::atomic<uint32_t> isFailureLogged;
   char fifo[256];  // empty in a pool without a name
};

// Frees the data of a pool whose last registration ended during a callback.
void FinishFreeing(WQPool* wqp);

// An entry's other half, in its own process: the descriptor, the poll object and the functions. A
// callback holds on to this alone. It touches the pool's memory only under the lock and only while
// there are registrations, so the pool may go while one is still running.
class Watcher {
public:
   // Fills in the entry's id. Null without a descriptor.
   static std::shared_ptr<Watcher> Create(WaitEntry* entry, IQudbPoll* poll);
   // Null when the entry is another process's.
   static std::shared_ptr<Watcher> Of(WaitEntry const* entry);

   Watcher(WaitEntry* entry, IQudbPoll* poll, System::Descriptor signal);
   ~Watcher();

   IQudbPoll* Poll() const { return _poll; }

   // 0, or the poll object's refusal.
   int Add(WQPoolRegistration* registration, QudbPollFn fn, void* data);
   void Remove(WQPoolRegistration const* registration);
   // True when there are no registrations: the entry may go then, and the watcher is done.
   bool CloseIfUnused();
   // False when no callback is running. Else the last of them calls FinishFreeing.
   bool FreePoolAfterCallbacks(WQPool const& wqp);

   // Asks a poll object that has refused once more.
   bool WakeUp();
   static bool WakeUpOtherProcess(WaitEntry* entry);

private:
   struct Call {
      WQPoolRegistration* registration;
      QudbPollFn fn;
      void* data;
   };

   static void OnReadable(void* id);
   void Dispatch();
   void* PollData() const { return reinterpret_cast<void*>(uintptr_t(_id)); }
   // With the lock:
   int Arm();
   void Renew();
   Call const* TakePending(uint64_t& before);

   IQudbPoll* const _poll;
   System::Descriptor const _signal;
   uint32_t _id = 0;

   std::mutex _lock;
   WaitEntry* _entry;  // null once closed
   std::map<uint64_t, Call> _calls;
   uint64_t _lastSerial = 0;
   int _dispatching = 0;
   std::optional<WQPool> _poolToFree;
};

}
