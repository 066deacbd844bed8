#include "soap/sessionMap.h"

#include <utility>

#include <tavrik/service/app.h>
#include <tavrik/soap/session.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

namespace Tavrik::Soap {

namespace {

constexpr int64_t kMicrosecondsPerMinute = 60'000'000;

// Kept in a session, to learn of its end. Nobody finds a closed session any more, and no limit
// counts it: the pool would only keep it until its time is over.
class SoapSessionObj : public ObjectImpl, public virtual SessionObject {
public:
   SoapSessionObj(std::string const& soapId, std::string const& poolId, SessionPool* pool)
      : _soapId(soapId), _poolId(poolId), _pool(pool) {}

   void SessionClosed() override {
      SoapSessionMap::GetInstance()->EraseSoapIdMapping(_soapId);
      if (_pool) _pool->UnregisterSession(_poolId);
   }

   void GetStats(PerfCounter::LwStatsBuilder& builder) override {
      builder.Push("SoapSession/Id", _soapId.substr(0, kPublishedLength));
      builder.Insert("Count", 1);
      builder.Pop();
   }

private:
   // With the whole id, who reads the statistics could take the session over.
   static constexpr size_t kPublishedLength = 8;

   std::string const _soapId, _poolId;
   Ref<SessionPool> const _pool;  // null once the application has let go of it
};

}

void SessionImpl::CloseSession() {
   Ref const self(this);  // the caller may have borrowed the session from the pool
   SessionMixin::CloseSession();
}

void SessionImpl::UpdateLastActive() {
   System::Guard guard(_mutex);
   _lastActive = System::GetMonotonicTime();
}

// What making room leaves to be done when the lock is gone.
struct SoapSessionMap::Leftovers {
   ~Leftovers() {
      for (Ref<Session> const& session : expired) {
         try {
            pool.UnregisterSession(session->GetId());
         } catch (...) {  // the session has logged it, and it is no fault of the newcomer
         }
      }
   }

   SessionPool& pool;
   RefVector<Session> expired;
   RefVector<Object> seen;  // ours may be the last references
};

SoapSessionMap* SoapSessionMap::GetInstance() {
   static auto* const map = new SoapSessionMap;
   return map;
}

void SoapSessionMap::GetSessionLimits(int& timeoutMinutes, int& maxCount) {
   System::Guard guard(_lock);
   timeoutMinutes = _timeoutMinutes;
   maxCount = _maxCount;
}

void SoapSessionMap::SetSessionLimits(int timeoutMinutes, int maxCount) {
   System::Guard guard(_lock);
   if (timeoutMinutes > 0) _timeoutMinutes = timeoutMinutes;
   _maxCount = maxCount;
}

bool SoapSessionMap::GetTavrikSessionId(std::string const& soapId, std::string& poolId) {
   System::Guard guard(_lock);
   auto const found = _bySoapId.find(soapId);
   if (found == _bySoapId.end()) return false;
   poolId = found->second->poolId;
   return true;
}

std::string SoapSessionMap::CreateSoapSession(Ref<SessionImpl>& out) {
   out = nullptr;
   int timeoutMinutes, maxCount;
   GetSessionLimits(timeoutMinutes, maxCount);
   SessionPool* const pool = Service::GetApp()->GetSessionPool();
   auto session = MakeRef<SessionImpl>(pool, timeoutMinutes * kMicrosecondsPerMinute);
   std::string soapId = StringUtil::GenerateUuid();
   session->SetObject("soapSessionId",
                      MakeRef<SoapSessionObj>(soapId, session->GetId(), pool).Get());
   try {
      if (!Admit(soapId, *session, *pool)) return {};
   } catch (...) {
      pool->UnregisterSession(session->GetId());  // the session's end then erases its id
      throw;
   }
   out = std::move(session);
   return soapId;
}

// Room is made and taken under one lock: nobody else gets it, or finds the map full meanwhile.
bool SoapSessionMap::Admit(std::string const& soapId, SessionImpl& session, SessionPool& pool) {
   Leftovers leftovers{pool};
   Entries entry = {{soapId, session.GetId()}};
   System::Guard guard(_lock);
   while (_maxCount > 0 && std::cmp_greater_equal(_entries.size(), _maxCount))
      if (!ExpireUnauthenticatedSession(leftovers)) return false;
   _bySoapId.emplace(soapId, entry.begin());
   _entries.splice(_entries.end(), entry);
   session.SetExpirationDate(System::GetMonotonicTime() + session.GetConfiguredSessionLifeTime());
   return true;
}

bool SoapSessionMap::ExpireUnauthenticatedSession(Leftovers& leftovers) {
   for (auto entry = _entries.begin(); entry != _entries.end(); ++entry) {
      Ref<Session> session;
      if (!leftovers.pool.LookupSession(entry->poolId, session)) continue;
      Ref<SessionAuthData> authData;
      session->GetAuthData(authData);
      if (!authData) {
         leftovers.expired.push_back(session);
         Erase(entry);
         return true;
      }
      leftovers.seen.insert(leftovers.seen.end(), {Ref<Object>(session), Ref<Object>(authData)});
   }
   return false;
}

void SoapSessionMap::EraseSoapIdMapping(std::string const& soapId) {
   System::Guard guard(_lock);
   if (auto const found = _bySoapId.find(soapId); found != _bySoapId.end()) Erase(found->second);
}

void SoapSessionMap::Erase(Entries::iterator entry) {
   _bySoapId.erase(entry->soapId);
   _entries.erase(entry);
}

bool GetExistingSession(std::string const& soapId, Ref<Session>& out) {
   std::string poolId;
   if (!SoapSessionMap::GetInstance()->GetTavrikSessionId(soapId, poolId) ||
       !Service::GetApp()->GetSessionPool()->LookupSession(poolId, out))
      return false;
   NarrowToType<SessionImpl>(out.Get())->UpdateLastActive();
   return true;
}

std::string CreateASession(Ref<Session>& out) {
   Ref<SessionImpl> session;
   std::string soapId = SoapSessionMap::GetInstance()->CreateSoapSession(session);
   out = session;
   return soapId;
}

}
