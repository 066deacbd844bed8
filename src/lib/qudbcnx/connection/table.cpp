/*
 * Maps numeric ids to the connections it owns, so a callback can carry an id and find nothing once
 * its connection has left the map. Entered pairs a lookup, which takes a reference, with the
 * operation mutex, and gives both back when it ends. BeginServing and EndServing let one caller at
 * a time serve a connection and note requests that arrive meanwhile.
 */
#include <unordered_map>

#include "lib/qudbcnx/connection/connection.h"

namespace Tavrik::Qudb {

namespace {

struct Table {
   std::mutex mutex;  // a leaf
   std::unordered_map<uint32_t, std::unique_ptr<Connection>> connections;
   uint32_t lastId = 0;
};

Table& TheTable() {
   // Never deleted, so a callback that comes during process exit still finds a live mutex and map.
   static Table& table = *new Table;
   return table;
}

// A count of 0 stays 0. When another thread changes the count between read and swap, the swap
// fails and the loop reads again.
bool AtomicIncIfPositive(Atomic<uint32_t>& count) {
   for (uint32_t seen; (seen = count.Read()) > 0;) {
      if (count.CompareAndSwap(seen, seen + 1)) return true;
   }
   return false;
}

Connection* QudbCnxTableLookup(uint32_t id) {
   Table& table = TheTable();
   std::lock_guard const guard(table.mutex);
   auto const found = table.connections.find(id);
   if (found == table.connections.end()) return nullptr;
   return AtomicIncIfPositive(found->second->Record().refCount) ? found->second.get() : nullptr;
}

}

uint32_t QudbCnxTableInsert(std::unique_ptr<Connection> connection) {
   Table& table = TheTable();
   std::lock_guard const guard(table.mutex);
   // After 0xffffffff the counter wraps to 0, which is skipped, as are ids still in use.
   while (++table.lastId == 0 || table.connections.contains(table.lastId)) {
   }
   connection->Record().id = table.lastId;
   table.connections.emplace(table.lastId, std::move(connection));
   return table.lastId;
}

std::unique_ptr<Connection> QudbCnxTableRemove(uint32_t id) {
   std::lock_guard const guard(TheTable().mutex);
   // The id must be in the table: for an unknown one, extract gives an empty node, which has no
   // mapped value.
   return std::move(TheTable().connections.extract(id).mapped());
}

bool BeginServing(void* id) {
   Table& table = TheTable();
   std::lock_guard const guard(table.mutex);
   auto const found = table.connections.find(reinterpret_cast<uintptr_t>(id));
   if (found == table.connections.end()) return false;
   Connection& connection = *found->second;
   // Read before the exchange below sets it. A second caller gets false, and EndServing then tells
   // the one already serving to go round again.
   connection._mustServeAgain = connection._isServing;
   return !std::exchange(connection._isServing, true);
}

bool EndServing(void* id) {
   Table& table = TheTable();
   std::lock_guard const guard(table.mutex);
   auto const found = table.connections.find(reinterpret_cast<uintptr_t>(id));
   if (found == table.connections.end()) return false;
   found->second->_isServing = false;
   return std::exchange(found->second->_mustServeAgain, false);
}

std::unique_ptr<Connection> TakeIfRemovalRequested(void* id) {
   Table& table = TheTable();
   std::lock_guard const guard(table.mutex);
   auto const found = table.connections.find(reinterpret_cast<uintptr_t>(id));
   if (found == table.connections.end() || !found->second->Record().isRemovalRequested)
      return nullptr;
   return std::move(table.connections.extract(found).mapped());
}

// The table mutex is free again before this lock, so waiting for one busy connection does not hold
// up lookups of others.
Entered::Entered(uint32_t id) : _connection(QudbCnxTableLookup(id)) {
   if (_connection) _connection->_operationMutex.lock();
}

Entered::~Entered() {
   if (!_connection) return;
   _connection->_operationMutex.unlock();
   QudbCnxSafeRelease(&_connection->Record(), _connection->Db());
}

}
