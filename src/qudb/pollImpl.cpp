/*
 * Lets the database watch descriptors through the process's thread pool. Register schedules a
 * pollable item that calls the given function, and Unregister or the last Release cancels it. The
 * list of registrations is guarded by a lock, which isn't held while an item is cancelled.
 */
#include <algorithm>
#include <atomic>
#include <vector>

#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/threadPool.h>

#include "qudb/tables.h"

namespace Tavrik::Qudb {

namespace {

class IQudbPollImpl : public IQudbPoll {
public:
   IQudbPollImpl() : IQudbPoll{AddRef, Release, Register, Unregister, nullptr, nullptr} {}

private:
   struct Callback {
      int flags;
      QudbPollFn fn;
      void* data;

      // Unregister has no handle, so a registration is known by its flags, function and data
      // together.
      bool operator==(Callback const&) const = default;
   };

   struct Registration {
      Callback callback;
      Ref<System::ScheduledItem> item;
   };

   static IQudbPollImpl& Of(IQudbPoll* poll) { return *static_cast<IQudbPollImpl*>(poll); }

   static void Cancel(System::ScheduledItem& item) try { item.Cancel(); } catch (...) {
      LogUnexpected("IQudbPollImpl");
      TAVRIK_NOT_REACHED();
   }

   static void AddRef(IQudbPoll* poll) { ++Of(poll)._refCount; }

   static void Release(IQudbPoll* poll) {
      if (--Of(poll)._refCount > 0) return;
      // The last reference has gone, so the list is read without the lock. The items are cancelled
      // before the object is deleted.
      for (Registration const& each : Of(poll)._registrations) Cancel(*each.item);
      delete &Of(poll);
   }

   static int Register(IQudbPoll* poll, int flags, QudbPollFn fn, void* data, int fd) try {
      // Only waiting for input is offered; a request that includes writing is turned down before
      // anything is scheduled.
      if (flags & QUDB_POLL_WRITE) return QUDB_E_NOT_IMPLEMENTED;
      System::Guard guard(Of(poll)._lock);
      auto& all = Of(poll)._registrations;
      all.reserve(all.size() + 1);  // what has been scheduled must get into the list
      Registration made{{flags, fn, data}};
      // The lock is held from here until the item is listed, so a callback that runs at once and
      // unregisters itself finds its entry.
      System::GetThreadPool()->SchedulePollable([fn, data] { fn(data); }, fd, made.item);
      all.push_back(std::move(made));
      return QUDB_S_OK;
   } catch (...) {
      return QUDB_E_FAIL;
   }

   static void Unregister(IQudbPoll* poll, int flags, QudbPollFn fn, void* data) {
      Ref<System::ScheduledItem> item;
      {
         System::Guard guard(Of(poll)._lock);
         auto& all = Of(poll)._registrations;
         // Of equal registrations, the oldest is removed, one for each call.
         auto const found =
            std::ranges::find(all, Callback{flags, fn, data}, &Registration::callback);
         if (found == all.end()) return;
         item.Swap(found->item);
         all.erase(found);
      }
      // Without the lock, so a callback that is running meanwhile can still register or
      // unregister.
      Cancel(*item);
   }

   std::atomic<int> _refCount = 0;
   System::NativeMutex _lock;
   std::vector<Registration> _registrations;  // oldest first
};

}

IQudbPoll* IQudbPoll_Alloc() {
   return new IQudbPollImpl;
}

}
