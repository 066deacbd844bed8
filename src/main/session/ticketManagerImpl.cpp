/*
 * Keeps the process's tickets by ID and invalidates them on request or once they expire.
 * Registering files a ticket with its expiration and schedules a reaping; a lookup also uses the
 * ticket, and drops it if that shows it has expired. The object's own read-write lock guards the
 * collection and is released before a ticket is used or invalidated.
 */
#include <algorithm>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>
#include <tavrik/ticket.h>

#include "main/session/expiringObjects.h"

namespace Tavrik {

// No ticket is called under the lock.
class TicketManagerImpl : public System::RWLockableObjectImpl, public virtual TicketManager {
public:
   bool ValidateTicket(Ticket* ticket) override;
   bool ValidateTicket(std::string const& owner, std::string const& id) override;
   void InvalidateTicket(Ticket* ticket) override;
   void RegisterTicket(Ticket* ticket) override;
   void GetTicket(std::string const& id, Ref<Ticket>& ticket) override;

private:
   void ReapTickets();
   // With the lock held.
   void ScheduleReaping();

   ExpiringObjects<Ticket> _tickets;
};

void GetTicketManager(Ref<TicketManager>& manager) {
   // Never deleted, so the manager stays usable while static objects are destroyed at exit.
   static auto const& theManager = *new Ref<TicketManager>(new TicketManagerImpl);
   manager = theManager;
}

bool TicketManagerImpl::ValidateTicket(Ticket* ticket) {
   return ValidateTicket(ticket->GetOwner(), ticket->GetID());
}

bool TicketManagerImpl::ValidateTicket(std::string const& owner, std::string const& id) {
   Ref<Ticket> ticket;
   // The lookup uses the ticket, so an expired one comes back null and isn't valid.
   GetTicket(id, ticket);
   return ticket && ticket->GetOwner() == owner;
}

void TicketManagerImpl::RegisterTicket(Ticket* ticket) {
   std::string const id = ticket->GetID();
   int64_t const expiration = std::max(ticket->GetExpirationDate(), 0LL);
   System::WriteGuard guard(*this);
   if (_tickets.Find(id)) throw AlreadyExistsException();
   _tickets.File(id, ticket, expiration);
   ScheduleReaping();
}

void TicketManagerImpl::InvalidateTicket(Ticket* ticket) {
   std::string const id = ticket->GetID();
   Ref<Ticket> removed;
   {
      System::WriteGuard guard(*this);
      removed = _tickets.Remove(id);
   }
   if (!removed) throw NotFoundException();
   // This is what was filed under the ID, which may be another object than the argument.
   removed->Invalidate();
}

void TicketManagerImpl::GetTicket(std::string const& id, Ref<Ticket>& ticket) {
   ticket.Reset();
   Ref<Ticket> found;
   {
      System::ReadGuard guard(*this);
      found = Ref(_tickets.Find(id));
   }
   if (!found) return;
   try {
      found->UseTicket();
      ticket = found;
   } catch (TicketExpiredException const&) {
      {
         System::WriteGuard guard(*this);
         // The lock was released meanwhile, so another ticket may have been registered under this
         // ID; only the expired one goes.
         if (found == _tickets.Find(id)) _tickets.Remove(id);
      }
      found->Invalidate();
   }
}

void TicketManagerImpl::ScheduleReaping() {
   _tickets.ScheduleReaping(MakeFunctor(this, &TicketManagerImpl::ReapTickets));
}

void TicketManagerImpl::ReapTickets() {
   // Holds the removed tickets until the lock is released, since the manager's own reference is
   // gone.
   RefVector<Ticket> expired;
   {
      System::WriteGuard guard(*this);
      int64_t const now = System::GetMonotonicTime();
      while (Ref<Ticket> ticket = _tickets.RemoveExpired(now)) expired.push_back(std::move(ticket));
      ScheduleReaping();
   }
   for (Ref<Ticket> const& ticket : expired) ticket->Invalidate();
}

}
