#pragma once

#include <map>
#include <optional>
#include <string>

#include <tavrik/service/logger.h>
#include <tavrik/session.h>
#include <tavrik/system/rwLock.h>
#include <tavrik/weakLink.h>

#include "app/session/expiringObjects.h"
#include "app/session/sessionTicketData.h"

namespace Tavrik {

class SessionPoolImpl : public WeakLinkableImpl<System::RWLockableObjectImpl>,
                        public virtual SessionPool {
public:
   static constexpr char SESSION_TICKET_DATA_KEY[] = "SESSION_TICKET_DATA_KEY";

   SessionPoolImpl();

   void RegisterSession(Session* session) override;
   bool UnregisterSession(std::string const& id) override;
   bool LookupSession(std::string const& id, Ref<Session>& session) override;
   void GetSessionsForUser(std::string const& user, RefList<Session>& sessions) override;
   void GetAllSessions(RefList<Session>& sessions) override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;
   bool AcquireSessionTicket(std::string const& sessionId, std::string& ticket) override;
   bool UseSessionTicket(std::string const& ticket, Ref<Session>& session) override;

private:
   void ReapSessions();
   // With the lock held.
   void ScheduleReaping();

   // The session's ticket data, made when there is none. Throws InvalidStateException when the
   // session is closed.
   Ref<SessionTicketData> ObtainTicketData(Session* session);
   // Ends the ticket. Gives its session's id when it was still good.
   std::optional<std::string> TakeTicket(std::string const& ticket);
   void SessionTicketExpiredCb(std::string const& ticket);

   std::map<std::string, std::string> _tickets;  // to the ids of their sessions
   ExpiringObjects<Session> _sessions;
   Ref<Service::Logger> _logger;
};

}
