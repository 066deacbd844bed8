#pragma once

#include <mutex>
#include <set>

#include <tavrik/qudb/qudbSvc.h>

#include "calls.h"

namespace Soak {

// A database of this process that has mounted the host's calls. It throws what connecting throws.
class Subscriber {
public:
   explicit Subscriber(int port);
   ~Subscriber();

   // The calls in the copy. They are then unset at the host, as far as it can be reached.
   std::vector<CallId> Collect();

private:
   Ref<Qudb::QudbSvc> _service;
   std::string _connection;
};

// What clients were told, and what was found of it, over all lives of a host.
class Ledger {
public:
   // These two for any thread.
   CallId NewCall() { return ++_lastId; }
   void Answered(CallId id);

   // Takes in the subscriber's copy and the journals. A journal is deleted only when all its calls
   // have been in a copy, so that the host's next life brings back the others.
   void Audit(Subscriber& subscriber);
   // Requires that every answered call turns up in both. Returns their number.
   size_t Settle(Subscriber& subscriber);

private:
   void AuditJournal(std::string const& path);

   std::atomic<CallId> _lastId = 0;
   std::mutex _mutex;
   std::set<CallId> _answered;  // under the mutex
   std::set<CallId> _journaled, _copied;
};

}
