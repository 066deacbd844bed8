/*
 * Keeps the tickets a session has outstanding, counts them for the statistics and, when the
 * session closes, has the pool use up those that are left.
 */
#include "app/session/sessionTicketData.h"

#include <tavrik/exception.h>

#include "app/session/sessionPoolImpl.h"
#include "main/logger/defaultLogger.h"

namespace Tavrik {

SessionTicketData::SessionTicketData(SessionPoolImpl* owner) : _owner(owner) {}

void SessionTicketData::AddTicket(std::string const& ticket) {
   System::WriteGuard guard(*this);
   if (_closed) throw InvalidStateException();
   _ticketIds.insert(ticket);
}

void SessionTicketData::RemoveTicket(std::string const& ticket) {
   {
      System::WriteGuard guard(*this);
      if (_ticketIds.erase(ticket)) return;
   }
   TAVRIK_LOG(Service::HoldDefaultLogger(), error, "session ticket not found during removal");
}

void SessionTicketData::SessionClosed() {
   std::set<std::string> tickets;
   {
      // Marking and copying under one lock leaves no gap: a ticket is either in the copy or
      // refused by AddTicket. The pool is called without the lock, since UseSessionTicket may come
      // back to RemoveTicket, which locks and changes the set.
      System::WriteGuard guard(*this);
      _closed = true;
      tickets = _ticketIds;
   }
   Ref<SessionPoolImpl> owner;
   if (!_owner.Promote(owner)) return;
   Ref<Session> session;
   for (std::string const& ticket : tickets) owner->UseSessionTicket(ticket, session);
}

void SessionTicketData::GetStats(PerfCounter::LwStatsBuilder& builder) {
   long long outstanding;
   {
      System::ReadGuard guard(*this);
      outstanding = _ticketIds.size();
   }
   builder.Insert("SessionTicket/OutstandingTickets", outstanding);
}

}
