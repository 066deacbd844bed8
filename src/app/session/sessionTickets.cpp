/*
 * Issues tickets for sessions, redeems them and ends them when their time is up. A ticket is
 * recorded twice: in the pool's map, which decides whether it is good, and in its session's ticket
 * data, which ends it with the session. Redeeming, expiry and closing all go through
 * UseSessionTicket, where TakeTicket lets just one of them have the ticket.
 */
#include <tavrik/exception.h>
#include <tavrik/service/app.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/threadPool.h>

#include "app/session/sessionPoolImpl.h"

// The pool's tickets: one-time texts that stand for a session. No session is called under the lock.
namespace Tavrik {

static int64_t ReadTicketTimeout() {
   int seconds = 120;
   if (Service::Config* config = Service::GetApp()->GetConfig()) {
      Ref<Service::Config::View> settings;
      config->GetMainView(settings);
      settings->Get("tavrik/sessionTicketTimeoutSeconds", &seconds);
   }
   // Widened before multiplying: 3600 seconds make 3'600'000'000 microseconds, more than a 32-bit
   // int holds.
   return int64_t(seconds) * 1000000;
}

static Ref<SessionTicketData> FindTicketData(Session* session) {
   Ref<SessionObject> object;
   session->LookupObject(SessionPoolImpl::SESSION_TICKET_DATA_KEY, object);
   return Ref(NarrowToType<SessionTicketData>(object.Get()));
}

Ref<SessionTicketData> SessionPoolImpl::ObtainTicketData(Session* session) {
   // Whether this thread or a faster one has set the data, the next round finds it, so all threads
   // share one object. A closed session ends the loop with the exception from SetObject.
   for (;;) {
      if (Ref<SessionTicketData> data = FindTicketData(session)) return data;
      try {
         session->SetObject(SESSION_TICKET_DATA_KEY, MakeRef<SessionTicketData>(this).Get());
      } catch (AlreadyExistsException const&) {  // another thread has been faster
      }
   }
}

bool SessionPoolImpl::AcquireSessionTicket(std::string const& sessionId, std::string& ticket) {
   int64_t const timeout = ReadTicketTimeout();
   Ref<Session> session;
   if (!LookupSession(sessionId, session)) return false;

   std::string const issued = StringUtil::GenerateUuid();
   try {
      Ref<SessionTicketData> const data = ObtainTicketData(session.Get());
      {
         System::WriteGuard guard(*this);
         // The map comes first. In the other order, a session closing in between would find
         // nothing in the map to take, and the ticket would be entered after its session had
         // closed.
         _tickets[issued] = sessionId;
      }
      data->AddTicket(issued);  // from here on, the session takes the ticket along when it closes
   } catch (InvalidStateException const&) {
      // Does nothing when the exception came before the ticket was in the map.
      TakeTicket(issued);
      TAVRIK_LOG(_logger, error, "failed to add session ticket data to session %1", sessionId);
      return false;
   }
   ticket = issued;

   // The timer keeps the pool alive and is not cancelled when the ticket is used. It then finds
   // nothing left to take.
   auto const expire = [self = Ref(this), issued] { self->SessionTicketExpiredCb(issued); };
   Ref<System::ScheduledItem> timer;
   System::GetThreadPool()->ScheduleTimer(expire, timeout, timer);
   return true;
}

bool SessionPoolImpl::UseSessionTicket(std::string const& ticket, Ref<Session>& session) {
   std::optional<std::string> const sessionId = TakeTicket(ticket);
   if (!sessionId) {
      TAVRIK_LOG(_logger, trivia, "attempt to use invalid ticket %1", ticket);
      return false;
   }
   if (!LookupSession(*sessionId, session)) return false;
   try {
      if (Ref<SessionTicketData> data = FindTicketData(session.Get())) data->RemoveTicket(ticket);
   } catch (InvalidStateException const&) {
      TAVRIK_LOG(_logger, trivia, "session %1 invalidated while using ticket", *sessionId);
      return false;
   }
   TAVRIK_LOG(_logger, trivia, "used ticket for session %1", *sessionId);
   return true;
}

std::optional<std::string> SessionPoolImpl::TakeTicket(std::string const& ticket) {
   System::WriteGuard guard(*this);
   // Finding and removing are one step under the write lock, so a second caller with the same
   // ticket gets nothing.
   auto const taken = _tickets.extract(ticket);
   if (taken.empty()) return std::nullopt;
   return taken.mapped();
}

void SessionPoolImpl::SessionTicketExpiredCb(std::string const& ticket) {
   TAVRIK_LOG(_logger, trivia, "session ticket expired");
   Ref<Session> session;
   UseSessionTicket(ticket, session);
}

}
