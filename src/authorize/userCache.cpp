#include "authorize/userCache.h"

#include <tavrik/service/app.h>

namespace Tavrik::Authorize {

using System::Guard;

UserData::UserData(std::string const& user, System::AuthTokenHelper* token)
   : _user(user), _token(token) {
   Service::Config* const config = Service::GetApp()->GetConfig();
   if (!config) return;
   Ref<Service::Config::View> view;
   config->GetMainView(view);
   view->Get("tavrik/authorize/maxEntityCache", &_maxEntityCache);
}

std::optional<std::list<int>> UserData::GetCachedRoles(std::string const& entityId) {
   Guard guard(_cacheLock);
   EntityAccess const* const access = _tree ? _tree->GetCachedAccess(entityId) : nullptr;
   if (!access) return std::nullopt;
   return std::list<int>(access->roleIds.begin(), access->roleIds.end());
}

std::optional<bool> UserData::HasRootAccess() {
   Guard guard(_cacheLock);
   return _tree ? std::optional(_tree->HasRootAccess()) : std::nullopt;
}

void UserData::Publish(std::unique_ptr<PermissionTree> tree) noexcept {
   Guard guard(_cacheLock);
   _tree.swap(tree);
}

std::unique_ptr<PermissionTree> UserData::Withdraw() noexcept {
   Guard guard(_cacheLock);
   return std::move(_tree);
}

EntityAccess const* UserData::Decide(std::string const& entityId, ParentChain const& chain) {
   EntityAccess const* const access = _tree->GetAccessForEntity(entityId, chain);
   if (!access) return nullptr;
   Guard guard(_cacheLock);
   _tree->SetCachedAccess(entityId, access, _maxEntityCache);
   return access;
}

void UserData::ClearCache() noexcept {
   Guard guard(_cacheLock);
   if (_tree) _tree->ClearCache();
}

UserData* UserCache::Get(std::string const& user) const {
   auto const found = _users.find(user);
   return found == _users.end() ? nullptr : found->second.Get();
}

void UserCache::Register(UserData& user) {
   _users.try_emplace(user.GetName(), &user);
   ++user._sessionCount;
}

// No change reaches a user who has left, so a check that is still under way must find no tree.
void UserCache::Release(UserData& user) noexcept {
   if (--user._sessionCount > 0) return;
   user.Withdraw();
   _users.erase(user.GetName());
}

void UserCache::WithdrawTrees() noexcept {
   for (auto const& [name, user] : _users) user->Withdraw();
}

void UserCache::ClearCaches() noexcept {
   ++_moveCount;
   for (auto const& [name, user] : _users) user->ClearCache();
}

void AuthorizeSessionObject::SessionClosed() {
   if (!_userData || _isReleased) return;
   Guard guard(_userCache->GetLock());
   Release();
}

void AuthorizeSessionObject::Release() noexcept {
   if (!_isReleased.exchange(true) && _userData) _userCache->Release(*_userData);
}

}
