#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/rwLock.h>

namespace Tavrik {

// Lets its owner do something, a limited number of times and for a limited time. Any thread.
class TAVRIK_API Ticket : public virtual Object {
public:
   virtual std::string GetOwner() = 0;
   virtual std::string GetID() = 0;
   // On the clock of GetMonotonicTime, in microseconds.
   virtual long long GetExpirationDate() = 0;
   // Takes one use. TicketExpiredException when none is left or the time is over.
   virtual void UseTicket() = 0;
   // The ticket counts as expired from now on, and forgets its owner and id.
   virtual void Invalidate() = 0;
};

// All of a ticket but its lock and its reference count, which System::RWLockableObjectImpl brings.
class TAVRIK_API TicketMixin : public virtual Ticket, public virtual System::RWLockableObject {
public:
   // The id is a new random UUID.
   TicketMixin(std::string const& owner, int uses, long long expiration);
   TicketMixin(std::string const& owner, std::string const& id, int uses, long long expiration);

   std::string GetOwner() override;
   std::string GetID() override;
   long long GetExpirationDate() override;
   void UseTicket() override;
   void Invalidate() override;

   virtual ~TicketMixin() = default;

   // For a caller that holds the ticket's lock or is the only one to know the ticket.
   bool IsExpired();

private:
   std::string _owner;
   std::string _id;
   long long _expiration;
   int _uses;
};

// The tickets of the process, by id. A ticket that has expired is removed, and a ticket that is
// removed is invalidated, whoever else holds it. Any thread.
class TAVRIK_API TicketManager : public virtual Object {
public:
   // Whether there is such a ticket and it is that owner's. Takes one use in either case.
   virtual bool ValidateTicket(Ticket* ticket) = 0;
   virtual bool ValidateTicket(std::string const& owner, std::string const& id) = 0;
   // Removes the ticket with this one's id. NotFoundException when there is none.
   virtual void InvalidateTicket(Ticket* ticket) = 0;
   // AlreadyExistsException when the id is taken. The calling thread belongs to a thread pool.
   virtual void RegisterTicket(Ticket* ticket) = 0;
   // Takes one use. Null when there is no such ticket or it has expired.
   virtual void GetTicket(std::string const& id, Ref<Ticket>& ticket) = 0;
};

TAVRIK_API void GetTicketManager(Ref<TicketManager>& manager);

}
