#pragma once

#include <set>
#include <string>

#include <tavrik/session.h>
#include <tavrik/system/rwLock.h>
#include <tavrik/weakLink.h>

namespace Tavrik {

class SessionPoolImpl;

// What a session knows of its own tickets, so that they end with it.
class SessionTicketData : public System::RWLockableObjectImpl, public virtual SessionObject {
public:
   explicit SessionTicketData(SessionPoolImpl* owner);

   // Throws InvalidStateException once the session has closed.
   void AddTicket(std::string const& ticket);
   void RemoveTicket(std::string const& ticket);

   void SessionClosed() override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

private:
   std::set<std::string> _ticketIds;
   bool _closed = false;
   // A pool that ends may let go of the last reference to the session.
   WeakRef<SessionPoolImpl> const _owner;
};

}
