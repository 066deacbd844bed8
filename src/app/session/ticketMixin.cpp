/*
 * Keeps a ticket's owner, ID, remaining uses and date behind the object's read-write lock. A use
 * takes the write lock, checks that the ticket still holds and counts down, so two threads cannot
 * both take the last one.
 */
#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/lib/uuid.h>
#include <tavrik/system/clock.h>
#include <tavrik/ticket.h>

#include "lib/misc/heapText.h"

namespace Tavrik {

static std::string MakeTicketId() {
   Lib::HeapText const id(UUID_CreateRandom());
   TAVRIK_ASSERT(id);
   return id.get();
}

TicketMixin::TicketMixin(std::string const& owner, int uses, long long expiration)
   : TicketMixin(owner, MakeTicketId(), uses, expiration) {}

TicketMixin::TicketMixin(std::string const& owner, std::string const& id, int uses,
                         long long expiration)
   : _owner(owner), _id(id), _expiration(expiration), _uses(uses) {}

std::string TicketMixin::GetOwner() {
   System::ReadGuard guard(*this);
   return _owner;
}

std::string TicketMixin::GetID() {
   System::ReadGuard guard(*this);
   return _id;
}

long long TicketMixin::GetExpirationDate() {
   System::ReadGuard guard(*this);
   return _expiration;
}

void TicketMixin::UseTicket() {
   System::WriteGuard guard(*this);
   if (IsExpired()) throw TicketExpiredException();
   _uses--;
}

void TicketMixin::Invalidate() {
   System::WriteGuard guard(*this);
   _owner.clear();
   _id.clear();
   _expiration = 0;
   _uses = 0;
}

// Takes no lock itself; UseTicket calls it with the write guard held. A date of 500 still holds at
// time 500 and is over at 501.
bool TicketMixin::IsExpired() {
   return _uses < 1 || _expiration < System::GetMonotonicTime();
}

}
