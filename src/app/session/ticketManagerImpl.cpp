/*
 * Keeps tickets by id until they are invalidated, refuse a further use or pass their date.
 * Validating and getting a ticket both look it up with Find and then spend a use with Use, which
 * drops a ticket that reports itself expired. Registering schedules ReapTickets, which removes
 * what is due and schedules itself again. Tickets are held by reference while they are called, as
 * another thread may remove them meanwhile.
 */
#include <algorithm>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>
#include <tavrik/ticket.h>

#include "app/session/expiringObjects.h"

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
   Ref<Ticket> Find(std::string const& id);
   // The caller holds the ticket. False when it has expired, and then it is removed.
   bool Use(Ticket* ticket, std::string const& id);
   void ReapTickets();
   // With the lock held.
   void ScheduleReaping();

   ExpiringObjects<Ticket> _tickets;
};

void GetTicketManager(Ref<TicketManager>& manager) {
   // Made on the first call and never destroyed, so it can still be used while other static
   // objects are being destroyed.
   static auto const& theManager = *new Ref<TicketManager>(new TicketManagerImpl);
   manager = theManager;
}

bool TicketManagerImpl::ValidateTicket(Ticket* ticket) {
   return ValidateTicket(ticket->GetOwner(), ticket->GetID());
}

// The owner is read first: once the last use is taken, another thread may end the ticket.
bool TicketManagerImpl::ValidateTicket(std::string const& owner, std::string const& id) {
   Ref<Ticket> const ticket = Find(id);
   if (!ticket) return false;
   bool const isOwner = ticket->GetOwner() == owner;
   // Use stands first, so a call with the wrong owner counts as a use too.
   return Use(ticket.Get(), id) && isOwner;
}

void TicketManagerImpl::RegisterTicket(Ticket* ticket) {
   std::string const id = ticket->GetID();
   // A negative date is filed as 0, so -1 means long past here and not without end.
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
   removed->Invalidate();
}

void TicketManagerImpl::GetTicket(std::string const& id, Ref<Ticket>& ticket) {
   // Emptied first, so the caller gets no old ticket when the id is unknown or the ticket has
   // expired.
   ticket.Reset();
   Ref<Ticket> const found = Find(id);
   if (found && Use(found.Get(), id)) ticket = found;
}

Ref<Ticket> TicketManagerImpl::Find(std::string const& id) {
   System::ReadGuard guard(*this);
   return Ref(_tickets.Find(id));
}

bool TicketManagerImpl::Use(Ticket* ticket, std::string const& id) {
   try {
      ticket->UseTicket();
      return true;
   } catch (TicketExpiredException const&) {
      {
         System::WriteGuard guard(*this);
         // Another thread may have removed this ticket and registered a new one under the same id,
         // which has to stay. The caller's reference keeps the removed ticket from being destroyed
         // under the lock.
         if (_tickets.Find(id) == ticket) _tickets.Remove(id);
      }
      ticket->Invalidate();
      return false;
   }
}

void TicketManagerImpl::ScheduleReaping() {
   _tickets.ScheduleReaping(MakeFunctor(this, &TicketManagerImpl::ReapTickets));
}

void TicketManagerImpl::ReapTickets() {
   RefVector<Ticket> expired;
   {
      System::WriteGuard guard(*this);
      // The time is read once, so tickets that fall due during the loop wait for the next reaping.
      int64_t const now = System::GetMonotonicTime();
      while (Ref<Ticket> ticket = _tickets.RemoveExpired(now)) expired.push_back(std::move(ticket));
      ScheduleReaping();
   }
   for (Ref<Ticket> const& ticket : expired) ticket->Invalidate();
}

}
