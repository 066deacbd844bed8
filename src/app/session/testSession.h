#pragma once

#include <functional>
#include <string>

#include <tavrik/sessionMixin.h>

// For tests of sessions and of what keeps them.
namespace Tavrik {

class TestSession : public SessionMixin, public System::LockableObjectImpl {
public:
   using SessionMixin::SessionMixin;
};

// Does what the test wants when its session closes. Serves as authentication data too.
class TestSessionObject : public ObjectImpl, public virtual SessionAuthData {
public:
   explicit TestSessionObject(
      std::function<void()> closed = [] {}, std::string user = "")
      : _closed(std::move(closed)), _user(std::move(user)) {}

   void SessionClosed() override { _closed(); }
   std::string GetUser() override { return _user; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   std::function<void()> const _closed;
   std::string const _user;
};

}
