#pragma once

#include <string>
#include <utility>
#include <vector>

#include <tavrik/atomic.h>
#include <tavrik/session.h>
#include <tavrik/system/mutex.h>

namespace Tavrik {

// All of a session but its lock and its reference count:
//
//    class MySession : public SessionMixin, public System::LockableObjectImpl { ... };
//
// Whoever makes a session sets its expiration date to bring it into the pool, once a Ref holds it.
// The pool takes the session's lock under its own: nobody calls a pool with a session locked.
class TAVRIK_API SessionMixin : public virtual Session, public virtual System::LockableObject {
public:
   // The id is a new UUID. The pool may be null.
   explicit SessionMixin(SessionPool* pool);
   SessionMixin() : SessionMixin(nullptr) {}

   std::string GetId() override { return _id; }
   void GetBindingInfo(std::type_info const& kind, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override;
   void GetAuthData(Ref<SessionAuthData>& out) override;
   void SetAuthData(SessionAuthData* data) override;
   std::string GetUserAgent() override;
   void SetUserAgent(std::string const& agent) override;
   void LookupObject(std::string const& key, Ref<SessionObject>& out) override;
   void SetObject(std::string const& key, SessionObject* object) override;
   void SetLocale(Object* locale) override;
   Object* GetLocale() override;
   bool HasExpired() override;
   long long GetExpirationDate() override;
   void SetExpirationDate(long long when) override;
   long long LastActiveTime() override;
   void CloseSession() override;
   bool IsClosed() override { return _closed.Read() != 0; }
   long long GetConfiguredSessionLifeTime() override;
   void GetLocale(Ref<Object>& out) override;

   // Closes a session that is still open.
   virtual ~SessionMixin();

   // Those of the session's objects.
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

   // Adds the ends of one more connection, for GetBindingInfo. Ignored when one of them is null.
   void AddBindingInfo(System::BindingInfo* localBinding, System::BindingInfo* peerBinding);

protected:
   // Tells all of them, logs what they throw, and throws the first of it again. Only for a session
   // that is closed.
   void NotifySessionClosed(RefMap<std::string, SessionObject>& objects, SessionObject* authData);

   long long _lastActive;  // under the session's lock

private:
   using Binding = std::pair<Ref<System::BindingInfo>, Ref<System::BindingInfo>>;  // local, peer

   template <class T>
   T Read(T const& member);
   template <class T>
   void Replace(T& member, T value);

   Ref<SessionAuthData> _authData;
   std::string _userAgent;
   RefMap<std::string, SessionObject> _objects;
   Ref<Object> _locale;
   RefSet<Object> _lentLocales;  // their borrowers may still use them
   std::vector<Binding> _bindings;
   std::string const _id;
   long long _expiration;
   Ref<SessionPool> const _pool;
   Atomic<int> _closed;
};

}
