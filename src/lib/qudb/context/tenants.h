#pragma once

#include <vector>

#include "lib/qudb/database/database.h"

namespace Tavrik::Qudb {

// All who use one opening of a map's file: a process, and the children that it has forked. They
// hold a lock with this number, which ends with the last of them, whatever they leave behind.
// Process ids can't tell that: they come again, and may be out of sight.
struct Tenant {
   PoolWord next;
   uint32_t number;    // never comes again
   uint32_t contexts;  // that it has made, and that are still there
};

// This process's record, by the address at which it has the heap; 0 without one. The child of a
// fork goes on with its parent's, as with the mapping.
PoolWord TenantHere(MemPool const& heap);
// Only where there is none.
void SetTenantHere(MemPool const& heap, PoolWord tenant);
// Before the heap's address is free for another.
void ForgetTenantHere(MemPool const& heap);

std::vector<uint32_t> ListTenants(QudbDb* db);
// Null when the pool is full.
Tenant* NewTenant(QudbDb* db, uint32_t number);
// Under the lock.
void AddTenant(QudbDb* db, Tenant* tenant);
// With the contexts that they haven't freed.
void RemoveTenants(QudbDb* db, DbLock const& lock, std::vector<uint32_t> const& numbers);

}
