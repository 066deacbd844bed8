#pragma once

#include <string>
#include <typeinfo>

#include <tavrik/object.h>
#include <tavrik/perfCounter/lwStats.h>
#include <tavrik/ref.h>
#include <tavrik/system/bindingInfo.h>

namespace Tavrik {

// What a component keeps in a session, under a key of its own.
class TAVRIK_API SessionObject : public virtual Object,
                                 public virtual PerfCounter::LwStatsProvider {
public:
   // Once, when the session closes or ends; no lock is held. What it throws is logged, and the
   // other objects are told all the same.
   virtual void SessionClosed() = 0;
};

// Says who has logged in.
class TAVRIK_API SessionAuthData : public virtual SessionObject {
public:
   virtual std::string GetUser() = 0;
};

// One client's conversation with the service, across many requests and connections. Most sessions
// live in a SessionPool, which closes them when they expire. Times are those of GetMonotonicTime,
// in microseconds. Any thread. Whatever has no value yet is empty, null or 0.
//
// A pool asks for the id, the closed state and the expiration date under its own lock:
// implementations answer without calling out.
class TAVRIK_API Session : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual std::string GetId() = 0;

   // The two ends of a connection that the session was used on. `kind` is the typeid of
   // System::TCPBindingInfo, NamedPipeBindingInfo or SSLBindingInfo: the first pair of that kind is
   // the answer, and both ends are null when there is none.
   virtual void GetBindingInfo(std::type_info const& kind, Ref<System::BindingInfo>& local,
                               Ref<System::BindingInfo>& peer) = 0;

   // Null while nobody has logged in. Data that is replaced is not told of the session's end.
   virtual void GetAuthData(Ref<SessionAuthData>& out) = 0;
   virtual void SetAuthData(SessionAuthData* data) = 0;

   virtual std::string GetUserAgent() = 0;
   virtual void SetUserAgent(std::string const& agent) = 0;

   // Null when there is nothing under that key.
   virtual void LookupObject(std::string const& key, Ref<SessionObject>& out) = 0;
   // Null removes, without telling the object. AlreadyExistsException when the key is taken: remove
   // first. InvalidStateException once the session is closed.
   virtual void SetObject(std::string const& key, SessionObject* object) = 0;

   virtual void SetLocale(Object* locale) = 0;
   // Borrowed: valid as long as the session, also when another thread sets a new one.
   virtual Object* GetLocale() = 0;

   // Once the expiration date is past.
   virtual bool HasExpired() = 0;
   // System::InfiniteTimeDuration, which a session starts with, means never.
   virtual long long GetExpirationDate() = 0;
   // Also brings an open session into its pool. WrongThreadException when the pool needs a timer
   // and the thread belongs to no thread pool; the date is set by then.
   virtual void SetExpirationDate(long long when) = 0;
   virtual long long LastActiveTime() = 0;

   // For good. Tells the session's objects in the order of their keys, then the authentication
   // data, and throws the first exception of theirs at the end. A second call does nothing. The
   // pool still knows the session: SessionPool::UnregisterSession removes and closes it.
   virtual void CloseSession() = 0;
   virtual bool IsClosed() = 0;

   // In microseconds; System::InfiniteTimeDuration when there is no limit.
   virtual long long GetConfiguredSessionLifeTime() = 0;

   // The locale with a reference of the caller's own.
   virtual void GetLocale(Ref<Object>& out) = 0;
};

// The live sessions of the process. It holds a reference to each until the session expires or is
// unregistered, and then closes it. Any thread.
class TAVRIK_API SessionPool : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   // Adds an open session, or files it under its new expiration date; Session::SetExpirationDate
   // calls this. Sessions that never expire need no thread pool, all others see there.
   virtual void RegisterSession(Session* session) = 0;
   // False when there is no such session. What CloseSession throws reaches the caller.
   virtual bool UnregisterSession(std::string const& id) = 0;
   // May find a session that is closed. Leaves `session` as it was when there is none.
   virtual bool LookupSession(std::string const& id, Ref<Session>& session) = 0;
   // Both append, in the order of the ids.
   virtual void GetSessionsForUser(std::string const& user, RefList<Session>& sessions) = 0;
   virtual void GetAllSessions(RefList<Session>& sessions) = 0;

   // A ticket stands for a session and works once, within "tavrik/sessionTicketTimeoutSeconds"
   // (120) and while the session is open. False when the session is unknown or closed. The thread
   // belongs to a thread pool.
   virtual bool AcquireSessionTicket(std::string const& sessionId, std::string& ticket) = 0;
   virtual bool UseSessionTicket(std::string const& ticket, Ref<Session>& session) = 0;
};

// Needs the default logger. The application has one already: Service::App::GetSessionPool.
TAVRIK_API void CreateSessionPool(Ref<SessionPool>& pool);

}
