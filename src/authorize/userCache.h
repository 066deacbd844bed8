#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include <tavrik/session.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/nativeMutex.h>

#include "authorize/permissionTree.h"

namespace Tavrik::Authorize {

// A user who has logged in; all the user's sessions share it. Without a published tree the user is
// out of date, or has logged out.
//
// Which tree is published, and its cache, change under both the manager's lock and the user's own,
// so either will do to read them. The rest of the tree is under the manager's lock.
class UserData : public ObjectImpl {
public:
   // Reads the limit of the cache from the application's settings.
   UserData(std::string const& user, System::AuthTokenHelper* token);

   std::string const& GetName() const { return _user; }
   System::AuthTokenHelper* GetToken() const { return _token.Get(); }

   // Without the manager's lock. No answer when nothing is cached or published.
   std::optional<bool> HasCachedPrivilege(std::string const& entityId, int index) {
      System::Guard guard(_cacheLock);
      EntityAccess const* const access = _tree ? _tree->GetCachedAccess(entityId) : nullptr;
      return access ? std::optional((*access)[index]) : std::nullopt;
   }
   std::optional<std::list<int>> GetCachedRoles(std::string const& entityId);
   std::optional<bool> HasRootAccess();

   // With the manager's lock.
   bool IsRegistered() const { return _sessionCount > 0; }
   PermissionTree* GetTree() const { return _tree.get(); }
   // When the last tree was made. They outlive it: the next one may be due while the directory
   // can't tell.
   std::set<std::string> const& GetMatchedGroups() const { return _matchedGroups; }
   void SetMatchedGroups(std::set<std::string> groups) { _matchedGroups = std::move(groups); }
   void Publish(std::unique_ptr<PermissionTree> tree) noexcept;
   std::unique_ptr<PermissionTree> Withdraw() noexcept;
   // The published tree's decision, which is cached from now on. Null when there is none.
   EntityAccess const* Decide(std::string const& entityId, ParentChain const& chain);
   void ClearCache() noexcept;

private:
   friend class UserCache;

   System::NativeMutex _cacheLock;
   std::unique_ptr<PermissionTree> _tree;
   std::set<std::string> _matchedGroups;
   std::string const _user;
   Ref<System::AuthTokenHelper> const _token;
   int _maxEntityCache = 1024;
   int _sessionCount = 0;
};

// The users who have a session. Under the manager's lock, which it shares, since sessions may
// outlive their manager.
class UserCache : public ObjectImpl {
public:
   explicit UserCache(Ref<System::Mutex> lock) : _lock(std::move(lock)) {}

   System::Mutex& GetLock() const { return *_lock; }
   RefMap<std::string, UserData> const& GetUsers() const { return _users; }
   // Null when the user has no session.
   UserData* Get(std::string const& user) const;
   // Count the user's sessions.
   void Register(UserData& user);
   void Release(UserData& user) noexcept;

   void WithdrawTrees() noexcept;
   // After a move: chains that were asked for before are outdated, like the decisions from them.
   void ClearCaches() noexcept;
   // How often that has happened. Needs no lock.
   unsigned GetMoveCount() const { return _moveCount; }

private:
   Ref<System::Mutex> const _lock;
   RefMap<std::string, UserData> _users;
   std::atomic<unsigned> _moveCount = 0;
};

// One login, attached to its session. Nothing of it changes but the mark that it is over.
class AuthorizeSessionObject final : public SessionAuthData, public ObjectImpl {
public:
   // Without user data it is unrestricted.
   AuthorizeSessionObject(std::string const& user, UserCache* userCache, UserData* userData)
      : _user(user), _userCache(userCache), _userData(userData) {}

   // Null for data of another kind.
   static AuthorizeSessionObject* From(SessionAuthData* data) {
      // A dynamic_cast across the virtual bases would take as long as the rest of a check.
      if (!data || typeid(*data) != typeid(AuthorizeSessionObject)) return nullptr;
      return static_cast<AuthorizeSessionObject*>(data);
   }

   void SessionClosed() override;
   std::string GetUser() override { return _userData && _isReleased ? std::string() : _user; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   bool IsUnrestricted() const { return !_userData && !_isReleased; }
   // Null unless the login still counts in that registry.
   UserData* GetUserData(UserCache const& userCache) const {
      return _userCache == &userCache && !_isReleased ? _userData.Get() : nullptr;
   }
   // Ends the rights. Unless it is unrestricted, the registry's lock is held.
   void Release() noexcept;

private:
   std::string const _user;
   Ref<UserCache> const _userCache;
   Ref<UserData> const _userData;
   std::atomic<bool> _isReleased = false;
};

}
