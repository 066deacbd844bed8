#include <tavrik/sessionMixin.h>

#include <exception>

#include <tavrik/assert.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "app/session/namedObjects.h"
#include "main/logger/defaultLogger.h"
#include "main/logger/unhandledException.h"

namespace Tavrik {

SessionMixin::SessionMixin(SessionPool* pool)
   : _lastActive(System::GetMonotonicTime()),
     _id(StringUtil::GenerateUuid()),
     _expiration(System::InfiniteTimeDuration),
     _pool(pool) {}

SessionMixin::~SessionMixin() {
   if (!_closed.CompareAndSwap(0, 1)) return;
   try {
      NotifySessionClosed(_objects, _authData.Get());
   } catch (...) {  // logged; there is no caller to tell
   }
}

template <class T>
T SessionMixin::Read(T const& member) {
   System::Guard guard(*this);
   return member;
}

// The old value ends with the parameter, after the lock.
template <class T>
void SessionMixin::Replace(T& member, T value) {
   System::Guard guard(*this);
   std::swap(member, value);
}

void SessionMixin::GetAuthData(Ref<SessionAuthData>& out) {
   out = Read(_authData);
}

void SessionMixin::SetAuthData(SessionAuthData* data) {
   Replace(_authData, Ref(data));
}

std::string SessionMixin::GetUserAgent() {
   return Read(_userAgent);
}

void SessionMixin::SetUserAgent(std::string const& agent) {
   Replace(_userAgent, agent);
}

void SessionMixin::SetLocale(Object* locale) {
   Replace(_locale, Ref(locale));
}

Object* SessionMixin::GetLocale() {
   System::Guard guard(*this);
   if (_locale) _lentLocales.insert(_locale);
   return _locale.Get();
}

void SessionMixin::GetLocale(Ref<Object>& out) {
   out = Read(_locale);
}

long long SessionMixin::LastActiveTime() {
   return Read(_lastActive);
}

long long SessionMixin::GetConfiguredSessionLifeTime() {
   return System::InfiniteTimeDuration;
}

long long SessionMixin::GetExpirationDate() {
   return Read(_expiration);
}

void SessionMixin::SetExpirationDate(long long when) {
   Replace(_expiration, when);
   if (_pool && !IsClosed()) _pool->RegisterSession(this);
}

bool SessionMixin::HasExpired() {
   long long const expiration = GetExpirationDate();
   return expiration != System::InfiniteTimeDuration && System::GetMonotonicTime() > expiration;
}

void SessionMixin::LookupObject(std::string const& key, Ref<SessionObject>& out) {
   Ref<SessionObject> found;
   {
      System::Guard guard(*this);
      found = FindNamedObject(_objects, key);
   }
   out = std::move(found);
}

void SessionMixin::SetObject(std::string const& key, SessionObject* object) {
   Ref<SessionObject> removed;
   System::Guard guard(*this);
   if (IsClosed()) throw InvalidStateException();
   removed = SetNamedObject(_objects, key, object);
}

void SessionMixin::AddBindingInfo(System::BindingInfo* localBinding,
                                  System::BindingInfo* peerBinding) {
   if (!localBinding || !peerBinding) return;
   System::Guard guard(*this);
   _bindings.emplace_back(localBinding, peerBinding);
}

template <class Kind>
static bool AreBoth(System::BindingInfo* local, System::BindingInfo* peer) {
   return dynamic_cast<Kind*>(local) && dynamic_cast<Kind*>(peer);
}

static bool AreBothOfKind(std::type_info const& kind, System::BindingInfo* local,
                          System::BindingInfo* peer) {
   if (kind == typeid(System::TCPBindingInfo)) return AreBoth<System::TCPBindingInfo>(local, peer);
   if (kind == typeid(System::NamedPipeBindingInfo))
      return AreBoth<System::NamedPipeBindingInfo>(local, peer);
   if (kind == typeid(System::SSLBindingInfo)) return AreBoth<System::SSLBindingInfo>(local, peer);
   TAVRIK_NOT_IMPLEMENTED();
}

void SessionMixin::GetBindingInfo(std::type_info const& kind, Ref<System::BindingInfo>& local,
                                  Ref<System::BindingInfo>& peer) {
   for (auto const& [ownEnd, otherEnd] : Read(_bindings)) {
      if (!AreBothOfKind(kind, ownEnd.Get(), otherEnd.Get())) continue;
      local = ownEnd;
      peer = otherEnd;
      return;
   }
   local.Reset();
   peer.Reset();
}

void SessionMixin::GetStats(PerfCounter::LwStatsBuilder& builder) {
   for (auto const& [key, object] : Read(_objects)) object->GetStats(builder);
}

void SessionMixin::CloseSession() {
   Ref<Service::Logger> const logger = Service::HoldDefaultLogger();
   if (!logger) throw NotInitializedException();
   TAVRIK_LOG(logger, verbose, "CloseSession called for session id=%1", GetId());

   RefMap<std::string, SessionObject> objects;
   Ref<SessionAuthData> authData;
   bool isFirst;
   {
      System::Guard guard(*this);
      objects.swap(_objects);
      authData.Swap(_authData);
      isFirst = _closed.CompareAndSwap(0, 1);
   }
   if (isFirst) NotifySessionClosed(objects, authData.Get());
}

void SessionMixin::NotifySessionClosed(RefMap<std::string, SessionObject>& objects,
                                       SessionObject* authData) {
   TAVRIK_ASSERT_TEXT(_closed.Read(), "_closed");
   std::exception_ptr firstError;
   auto const notify = [&](std::string const& name, SessionObject* object) {
      try {
         object->SessionClosed();
      } catch (...) {
         if (!firstError) firstError = std::current_exception();
         Service::LogUnhandledException(Service::HoldDefaultLogger(),
                                        "Closing " + name + " of session " + _id);
      }
   };
   for (auto const& [key, object] : objects) notify(key, object.Get());
   if (authData) notify("the authentication data", authData);
   if (firstError) std::rethrow_exception(firstError);
}

}
