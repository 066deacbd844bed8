/*
 * Keeps sessions by id until they are unregistered or their expiration date passes, and closes
 * them then. Registering a session files it under its date and schedules ReapSessions, which takes
 * out what is due, closes it and schedules itself again. The pool's own read-write lock guards
 * what is filed. Sessions are closed after that lock is released, because the ticket data of a
 * closing session calls back into the pool, which locks again.
 */
#include "app/session/sessionPoolImpl.h"

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/system/clock.h>

#include "main/logger/unhandledException.h"

namespace Tavrik {

void CreateSessionPool(Ref<SessionPool>& pool) {
   pool = MakeRef<SessionPoolImpl>();
}

SessionPoolImpl::SessionPoolImpl() {
   Service::GetDefaultLogger()->CreateLogger("session pool", _logger);
}

// The date is read under the lock: of two threads that move it, the one that comes last files what
// both have left.
void SessionPoolImpl::RegisterSession(Session* session) {
   std::string const id = session->GetId();
   System::WriteGuard guard(*this);
   if (session->IsClosed()) return;
   Session* const known = _sessions.Find(id);
   TAVRIK_ASSERT_TEXT(!known || known == session, "it->second.first == session");
   int64_t const expiration = session->GetExpirationDate();
   // Filing comes before scheduling: when the thread has no pool and scheduling throws, the
   // session is already filed and a later reaping still finds it.
   _sessions.File(id, session, expiration);
   if (expiration >= 0) ScheduleReaping();  // which may need the thread's pool
}

bool SessionPoolImpl::UnregisterSession(std::string const& id) {
   Ref<Session> session;
   {
      System::WriteGuard guard(*this);
      // Removed before it is closed, so of two callers with the same id only one gets the session
      // and closes it.
      session = _sessions.Remove(id);
   }
   if (!session) return false;
   session->CloseSession();
   return true;
}

bool SessionPoolImpl::LookupSession(std::string const& id, Ref<Session>& session) {
   Ref<Session> found;
   {
      System::ReadGuard guard(*this);
      // The reference is taken under the lock; otherwise another thread could remove the session
      // and drop the last one first.
      found = Ref(_sessions.Find(id));
   }
   if (!found) return false;
   session = std::move(found);
   return true;
}

void SessionPoolImpl::GetAllSessions(RefList<Session>& sessions) {
   System::ReadGuard guard(*this);
   _sessions.AppendTo(sessions);
}

static Ref<SessionAuthData> GetAuthData(Session* session) {
   Ref<SessionAuthData> authData;
   session->GetAuthData(authData);
   return authData;
}

void SessionPoolImpl::GetSessionsForUser(std::string const& user, RefList<Session>& sessions) {
   RefList<Session> all;
   GetAllSessions(all);
   for (Ref<Session> const& session : all) {
      Ref<SessionAuthData> const authData = GetAuthData(session.Get());
      // A session without authentication data matches no user, not even the empty name. Matches
      // are added to what the list already holds.
      if (authData && authData->GetUser() == user) sessions.push_back(session);
   }
}

void SessionPoolImpl::GetStats(PerfCounter::LwStatsBuilder& builder) {
   RefList<Session> sessions;
   GetAllSessions(sessions);
   builder.Push("SessionPool");
   builder.Insert("NumSessions", sessions.size());
   builder.Push("Session");
   for (Ref<Session> const& session : sessions) {
      Ref<SessionAuthData> const authData = GetAuthData(session.Get());
      builder.Push("Id", session->GetId());
      builder.Push("Username", authData ? authData->GetUser() : "");
      session->GetStats(builder);
      builder.Pop();
      builder.Pop();
   }
   builder.Pop();
   builder.Pop();
}

void SessionPoolImpl::ScheduleReaping() {
   _sessions.ScheduleReaping(MakeFunctor(this, &SessionPoolImpl::ReapSessions));
}

void SessionPoolImpl::ReapSessions() {
   RefVector<Session> expired;
   {
      System::WriteGuard guard(*this);
      int64_t const now = System::GetMonotonicTime();
      while (Ref<Session> session = _sessions.RemoveExpired(now)) {
         // Somebody may have moved the date and be waiting for the lock, to register it. The date
         // of a closed session no longer counts.
         int64_t const expiration = session->GetExpirationDate();
         // With now at 5000, a date of 5000 or -1 sends an open session back to be filed, while
         // 4999 lets it close.
         bool const hasMoved = expiration < 0 || expiration >= now;
         if (hasMoved && !session->IsClosed())
            _sessions.File(session->GetId(), session.Get(), expiration);
         else
            expired.push_back(std::move(session));
      }
      ScheduleReaping();
   }
   for (Ref<Session> const& session : expired) {
      // One failure is logged, and the rest still close.
      try {
         session->CloseSession();
      } catch (...) {
         Service::LogUnhandledException(_logger, "Closing session " + session->GetId());
      }
   }
}

}
