#include <tavrik/lib/wqPool.h>

#include <cinttypes>
#include <cstdio>
#include <filesystem>

#include <tavrik/lib/qudb/result.h>
#include <tavrik/lib/sync.h>

#include "lib/qudb/containers/descriptor.h"
#include "lib/qudb/wakeUp/wakeUpFifos.h"
#include "lib/qudb/wakeUp/watcher.h"
#include "lib/sync/holder.h"

using namespace Tavrik::Qudb;

struct WQPoolData {
   PoolWord name;
   PoolWord entries;
   SyncRecMutex mutex;  // comes before the watchers' locks
   Bool freePending;
   uint32_t finishers;  // callbacks that will free the data when they end
};

namespace {

char constexpr kFifoStem[] = "wqppollWQ";

std::string FifoSuffix(uint64_t tag) {
   char suffix[20];
   std::snprintf(suffix, sizeof suffix, ".%" PRIx64, tag);
   return tag ? suffix : "";
}

class PoolGuard {
public:
   explicit PoolGuard(WQPool* wqp)
      : _mutex(&wqp->data->mutex), _held(Pool(&wqp->pool).Lock(_mutex)) {}
   ~PoolGuard() {
      if (_held) SyncRecMutex_Unlock(_mutex);
   }
   PoolGuard(PoolGuard const&) = delete;
   PoolGuard& operator=(PoolGuard const&) = delete;

   // False in a broken map.
   explicit operator bool() const { return _held; }

private:
   SyncRecMutex* const _mutex;
   bool const _held;
};

WaitEntry* EntryOf(WQPool* wqp, WQPoolRegistration const* registration) {
   return Pool(&wqp->pool).NonNullAt<WaitEntry>(registration->entry);
}

// Null for another address space.
std::shared_ptr<Watcher> OwnWatcher(WQPool* wqp, WaitEntry const* entry) {
   return entry->addrSpaceId == wqp->addrSpaceId ? Watcher::Of(entry) : nullptr;
}

WaitEntry* FindEntry(WQPool* wqp, IQudbPoll* poll) {
   Pool const pool(&wqp->pool);
   for (PoolWord at = wqp->data->entries; auto entry = pool.At<WaitEntry>(at); at = entry->next) {
      auto const watcher = OwnWatcher(wqp, entry);
      if (watcher && watcher->Poll() == poll) return entry;
   }
   return nullptr;
}

int AddEntry(WQPool* wqp, IQudbPoll* poll, WaitEntry*& entry) {
   Pool const pool(&wqp->pool);
   void* const block = pool.Allocate(sizeof(WaitEntry));
   if (!block) return NoMemory(pool);
   entry = new (block) WaitEntry{.next = wqp->data->entries,
                                 .addrSpaceId = wqp->addrSpaceId,
                                 .process = pool.IsShared() ? Tavrik::Lib::ThisProcess() : 0};
   if (char const* name = pool.Text(wqp->data->name)) {
      std::snprintf(entry->fifo, sizeof entry->fifo, "%s/%s%d.%p%s", name, kFifoStem,
                    wqp->addrSpaceId, block, FifoSuffix(pool.Tag()).c_str());
   }
   if (!Watcher::Create(entry, poll)) {
      pool.Free(entry);
      return QUDB_E_FAIL;
   }
   wqp->data->entries = pool.OffsetOf(entry);
   return QUDB_S_OK;
}

void RemoveEntry(WQPool* wqp, WaitEntry* entry) {
   Pool const pool(&wqp->pool);
   PoolWord* link = &wqp->data->entries;
   while (*link != pool.OffsetOf(entry)) link = &pool.NonNullAt<WaitEntry>(*link)->next;
   *link = entry->next;
   pool.Free(entry);
}

void FreeDataIfUnused(WQPool* wqp, uint32_t finished) {
   WQPoolData* const data = wqp->data;
   {
      PoolGuard const guard(wqp);
      if (!guard) return;
      data->freePending = true;
      data->finishers -= finished;
      if (data->entries || data->finishers > 0) return;
   }
   SyncRecMutex_Destroy(&data->mutex);
   Pool(&wqp->pool).FreeAt(data->name);
   Pool(&wqp->pool).Free(data);
}

}

namespace Tavrik::Qudb {

void FinishFreeing(WQPool* wqp) {
   FreeDataIfUnused(wqp, 1);
}

void RemoveWakeUpFifos(std::string const& directory, uint64_t tag) {
   std::string const suffix = FifoSuffix(tag);
   std::error_code error;
   for (std::filesystem::directory_iterator at(directory, error), end; at != end;
        at.increment(error)) {
      std::string const name = at->path().filename();
      if (name.starts_with(kFifoStem) && name.ends_with(suffix)) unlink(at->path().c_str());
   }
}

void RemoveAbandonedRegistration(WQPool* wqp, WQPoolRegistration* registration) {
   PoolGuard const guard(wqp);
   if (!guard) return;
   WaitEntry* const entry = EntryOf(wqp, registration);
   Pool(&wqp->pool).Free(registration);
   if (--entry->registrations > 0) return;
   if (*entry->fifo) unlink(entry->fifo);
   RemoveEntry(wqp, entry);
}

}

int WQPool_AllocPool(MemPool* pool, char const* name, WQPool** wqp) {
   int result = QUDB_E_NO_MEMORY;
   *wqp = AllocDescriptor<WQPool>(pool, [&](WQPool* made) {
      made->addrSpaceId = -1;
      result = WQPool_CreatePoolData(made, name);
      return result >= 0;
   });
   return result;
}

int WQPool_CreatePoolData(WQPool* wqp, char const* name) {
   if (name && std::strlen(name) > kMaxPoolName) return QUDB_E_BAD_ARG;
   Pool const pool(&wqp->pool);
   void* const block = pool.Allocate(sizeof(WQPoolData));
   char const* const copy = name ? pool.Copy(name) : nullptr;
   if (!block || (name && !copy)) {
      pool.Free(block);
      pool.Free(copy);
      return NoMemory(pool);
   }
   wqp->data = new (block) WQPoolData{.name = pool.OffsetOf(copy)};
   char mutexName[256] = "";
   if (name) {
      std::snprintf(mutexName, sizeof mutexName, "%s/wqpoolMx%d.%p", name, wqp->addrSpaceId,
                    static_cast<void*>(&wqp->data->mutex));
   }
   SyncRecMutex_Init(&wqp->data->mutex, mutexName);
   return QUDB_S_OK;
}

void WQPool_FreePool(WQPool* wqp) {
   if (!wqp) return;
   if (wqp->data) FreeDataIfUnused(wqp, 0);
   FreeDescriptor(wqp);
}

int WQPool_Register(WQPool* wqp, IQudbPoll* poll, QudbPollFn fn, void* data,
                    WQPoolRegistration** registration) {
   if (!poll || !fn) return QUDB_E_BAD_POINTER;
   Pool const pool(&wqp->pool);
   std::shared_ptr<Watcher> watcher;
   PoolGuard const guard(wqp);
   void* const block = guard ? pool.Allocate(sizeof(WQPoolRegistration)) : nullptr;
   if (!block) return NoMemory(pool);

   WaitEntry* entry = FindEntry(wqp, poll);
   int result = entry ? QUDB_S_OK : AddEntry(wqp, poll, entry);
   if (result >= 0) {
      auto const made = new (block) WQPoolRegistration{.entry = pool.OffsetOf(entry)};
      watcher = Watcher::Of(entry);
      result = watcher->Add(made, fn, data);
      if (result >= 0) {
         ++entry->registrations;
         *registration = made;
         return QUDB_S_OK;
      }
      if (watcher->CloseIfUnused()) RemoveEntry(wqp, entry);
   }
   pool.Free(block);
   return result;
}

int WQPool_Unregister(WQPool* wqp, WQPoolRegistration* registration) {
   WaitEntry* const entry = EntryOf(wqp, registration);
   auto const watcher = OwnWatcher(wqp, entry);
   if (!watcher) return QUDB_E_WRONG_PROCESS;

   // In a broken map only what belongs to this process is let go.
   PoolGuard const guard(wqp);
   watcher->Remove(registration);
   --entry->registrations;
   Pool(&wqp->pool).Free(registration);
   if (watcher->CloseIfUnused() && guard) {
      RemoveEntry(wqp, entry);
      if (wqp->data->freePending && watcher->FreePoolAfterCallbacks(*wqp)) ++wqp->data->finishers;
   }
   return QUDB_S_OK;
}

int WQPool_WakeUp(WQPool* wqp, WQPoolRegistration* registration) {
   registration->pending = 1;
   WaitEntry* const entry = EntryOf(wqp, registration);
   auto const watcher = Watcher::Of(entry);
   return (watcher ? watcher->WakeUp() : Watcher::WakeUpOtherProcess(entry)) ? QUDB_S_OK
                                                                             : QUDB_E_FAIL;
}

int WQPool_GetPoll(WQPool* wqp, WQPoolRegistration* registration, IQudbPoll** poll) {
   auto const watcher = OwnWatcher(wqp, EntryOf(wqp, registration));
   if (!watcher) return QUDB_E_WRONG_PROCESS;
   *poll = watcher->Poll();
   (*poll)->AddRef(*poll);
   return QUDB_S_OK;
}
