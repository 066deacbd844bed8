#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <unordered_map>

#include <tavrik/sessionMixin.h>

#include "posix/thread/briefLock.h"

namespace Tavrik::Soap {

class SessionImpl : public SessionMixin, public System::LockableObjectImpl {
public:
   SessionImpl(SessionPool* pool, int64_t lifetime) : SessionMixin(pool), _lifetime(lifetime) {}

   void CloseSession() override;
   long long GetConfiguredSessionLifeTime() override { return _lifetime; }
   void UpdateLastActive();

private:
   int64_t const _lifetime;
};

// Which session of the application's pool a SOAP id stands for, from its creation until it closes.
// Closing calls EraseSoapIdMapping, so no session is closed or released under the lock. The locks
// of the pool and of sessions are taken under it.
class SoapSessionMap {
public:
   static SoapSessionMap* GetInstance();

   void GetSessionLimits(int& timeoutMinutes, int& maxCount);
   // For sessions made from now on. 0 or less: the timeout stays, the count has no limit.
   void SetSessionLimits(int timeoutMinutes, int maxCount);

   bool GetTavrikSessionId(std::string const& soapId, std::string& poolId);
   // As CreateASession.
   std::string CreateSoapSession(Ref<SessionImpl>& out);
   void EraseSoapIdMapping(std::string const& soapId);

private:
   struct SessionEntry {
      std::string soapId;
      std::string poolId;
   };
   using Entries = std::list<SessionEntry>;
   struct Leftovers;

   SoapSessionMap() = default;

   bool Admit(std::string const& soapId, SessionImpl& session, SessionPool& pool);
   // These two under the write lock.
   bool ExpireUnauthenticatedSession(Leftovers& leftovers);
   void Erase(Entries::iterator entry);

   // No read-write lock: its every release would wake all who wait to make a session.
   System::BriefLock _lock;
   Entries _entries;  // the oldest first
   std::unordered_map<std::string, Entries::iterator> _bySoapId;
   int _timeoutMinutes = 30;
   int _maxCount = 500;
};

}
