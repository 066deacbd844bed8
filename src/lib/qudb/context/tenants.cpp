#include "lib/qudb/context/tenants.h"

#include <algorithm>
#include <atomic>

#include "lib/qudb/context/context.h"

namespace Tavrik::Qudb {

namespace {

// Without a lock: a process may fork at any moment, and whoever makes a context may hold locks that
// a host program's own fork handlers wait for.
struct TenantOfHeap {
   std::atomic<PoolWord> heap;  // 0: free for another
   std::atomic<PoolWord> tenant;
   TenantOfHeap* next;
};
std::atomic<TenantOfHeap*> allHere = nullptr;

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
   TenantOfHeap const* at = allHere;
   while (at && at->heap != heap.heap) at = at->next;
   return at ? at->tenant.load() : 0;
}

void SetTenantHere(MemPool const& heap, PoolWord tenant) {
   for (TenantOfHeap* at = allHere; at; at = at->next) {
      if (PoolWord none = 0; at->heap.compare_exchange_strong(none, heap.heap)) {
         at->tenant = tenant;
         return;
      }
   }
   auto const made = new TenantOfHeap{heap.heap, tenant, allHere};
   while (!allHere.compare_exchange_weak(made->next, made)) {
   }
}

void ForgetTenantHere(MemPool const& heap) {
   // Threads that have shared a handle may each have set one.
   for (TenantOfHeap* at = allHere; at; at = at->next) {
      if (at->heap != heap.heap) continue;
      at->tenant = 0;
      at->heap = 0;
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
