#include "lib/qudb/context/tenants.h"

#include <pthread.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "lib/qudb/context/context.h"

namespace Tavrik::Qudb {

namespace {

struct TenantsHere {
   std::mutex lock;
   std::map<PoolWord, PoolWord> byHeap;
};

TenantsHere& AllHere() {
   static TenantsHere& all = *new TenantsHere;
   return all;
}

// The child of a fork would else wait for ever when another thread has the lock at that moment,
// and all other processes for the child, which has the database's.
[[gnu::constructor]] void KeepUsableInForkedChildren() {
   auto const unlock = [] { AllHere().lock.unlock(); };
   pthread_atfork([] { AllHere().lock.lock(); }, unlock, unlock);
}

// What they have made last lies first.
void RemoveContexts(QudbDb* db, DbLock const& lock, PoolWord self, Tenant& tenant) {
   for (PoolWord at = db->data->contexts; at != 0 && tenant.contexts > 0;) {
      auto const context = PoolOf(db).NonNullAt<QudbCtxData>(at);
      at = context->next;
      if (context->tenant != self) continue;
      if (context->otherUsers.Read() == 0) {
         DestroyAbandonedContext(db, context, lock);
      } else {
         context->tenant = 0;
         --tenant.contexts;
      }
   }
}

}

PoolWord TenantHere(MemPool const& heap) {
   if (heap.heap == 0) return 0;
   std::lock_guard const guard(AllHere().lock);
   auto const found = AllHere().byHeap.find(heap.heap);
   return found == AllHere().byHeap.end() ? 0 : found->second;
}

void SetTenantHere(MemPool const& heap, PoolWord tenant) {
   std::lock_guard const guard(AllHere().lock);
   if (tenant != 0) {
      AllHere().byHeap[heap.heap] = tenant;
   } else {
      AllHere().byHeap.erase(heap.heap);
   }
}

std::vector<uint32_t> ListTenants(QudbDb* db) {
   std::vector<uint32_t> numbers;
   numbers.reserve(64);  // before the lock: see QudbMemMap::MoveIn
   DbLock const lock(db);
   for (PoolWord at = lock ? db->data->tenants : 0; auto const tenant = PoolOf(db).At<Tenant>(at);
        at = tenant->next)
      numbers.push_back(tenant->number);
   return numbers;
}

Tenant* NewTenant(QudbDb* db, uint32_t number) {
   auto const tenant = PoolOf(db).New<Tenant>();
   if (tenant) tenant->number = number;
   return tenant;
}

void AddTenant(QudbDb* db, Tenant* tenant) {
   tenant->next = std::exchange(db->data->tenants, PoolOf(db).OffsetOf(tenant));
}

void RemoveTenants(QudbDb* db, DbLock const& lock, std::vector<uint32_t> const& numbers) {
   Pool const pool = PoolOf(db);
   for (PoolWord* link = &db->data->tenants; auto const tenant = pool.At<Tenant>(*link);) {
      if (std::ranges::count(numbers, tenant->number) > 0) {
         RemoveContexts(db, lock, *link, *tenant);
         *link = tenant->next;
         pool.Free(tenant);
      } else {
         link = &tenant->next;
      }
   }
}

}
