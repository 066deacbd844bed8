// The manager's answers: from the user's cache if they are there, else under the manager's lock.

#include <unordered_set>

#include <tavrik/assert.h>
#include <tavrik/authorize/authorizeManager.h>

#include "authorize/userCache.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

using System::Guard;

namespace {

bool IsAnonymous(std::string_view privId) {
   return privId == kAnonymousPrivilege;
}

// Who is behind a session, read once for a whole check.
class Caller {
public:
   // A null session counts as unrestricted. A session whose data is no AuthorizeSessionObject ends
   // up neither unrestricted nor with a user, so CheckCached grants it the anonymous privilege and
   // nothing else.
   Caller(Session* session, UserCache const& userCache) : isUnrestricted(!session) {
      if (session) session->GetAuthData(_data);
      if (auto const* login = AuthorizeSessionObject::From(_data.Get())) {
         isUnrestricted = login->IsUnrestricted();
         user = login->GetUserData(userCache);
      }
   }

   bool isUnrestricted;
   UserData* user = nullptr;

private:
   // Held as long as the Caller, because `user` was reached through it.
   Ref<SessionAuthData> _data;
};

std::string IdOf(AuthEntity* entity) {
   TAVRIK_ASSERT_TEXT(entity, "entity != __null");
   return entity->GetId();
}

// No answer when it takes the manager's lock to find one. Writes nothing that users share.
std::optional<bool> CheckCached(Roles const& roles, UserData* user, AuthEntity* entity,
                                std::string const& privId) {
   if (IsAnonymous(privId)) return true;
   // An answer, not a gap: callers rely on it to dereference the user once they get no answer from
   // here.
   if (!user) return false;
   Privilege const* const privilege = roles.GetStaticPrivilege(privId);
   if (!privilege) return std::nullopt;
   std::string const entityId = IdOf(entity);
   // Such a privilege also depends on the parent, and the parent chain isn't known here.
   if (privilege->entityDependent && !entity->IsIndependent()) return std::nullopt;
   std::optional<bool> const isHeld = user->HasCachedPrivilege(entityId, privilege->index);
   // Asked last, so that the bit can't have been another privilege's.
   return privilege->isRemoved ? std::nullopt : isHeld;
}

// Asks the model for chains before the manager's lock is taken, so that a slow model holds nobody
// else up.
class EarlyChains {
public:
   // Asks at once, so construct it before taking the lock, with every id that Of will be called
   // for.
   EarlyChains(AppModelProvider& model, UserCache const& userCache, std::list<std::string> ids)
      : _model(model), _userCache(userCache), _ids(std::move(ids)) {
      Ask();
   }

   // With the lock. A decision from before a move would stay in the cache that the move has
   // emptied.
   ParentChain const& Of(std::string const& entityId) {
      // A new count means that the chains may predate a move, so all of them are fetched again,
      // this time under the lock. The reference returned is good until the next such fetch.
      if (_moveCount != _userCache.GetMoveCount()) Ask();
      return _chains[entityId];
   }

private:
   void Ask() {
      // Read before the model is asked. If the count is 4 here and a move makes it 5 during the
      // query, Of sees the difference; read afterwards, it would be 5 and the old chains would
      // pass for new.
      _moveCount = _userCache.GetMoveCount();
      _chains.clear();
      _model.GetParentChain(_ids, 1, _chains);
   }

   AppModelProvider& _model;
   UserCache const& _userCache;
   std::list<std::string> const _ids;
   unsigned _moveCount;
   Chains _chains;
};

}

// Builds the new tree completely before publishing it, so an exception on the way leaves the
// user's present state alone. The caller must hold the lock.
void AuthorizeManager::ComputePermissionTree(UserData& user) {
   TAVRIK_ASSERT(IsLocked());
   TAVRIK_LOG(_logger, info, "[Auth]: User %1", LoggedText(user.GetName()));
   EntryMatcher matcher(*_userDirectory, _logger.Get(), user.GetName(), user.GetToken(),
                        user.GetMatchedGroups());
   auto tree =
      std::make_unique<PermissionTree>(*_ACLs, *_roleRegistry, matcher, *_appModelProvider);
   // Read after the tree has been built with the matcher, so that groups matched on the way are
   // included. Audience uses them to recognize the user when an entry of such a group changes.
   user.SetMatchedGroups(matcher.GetMatchedGroups());
   user.Publish(std::move(tree));
}

// Null for a user who has logged out.
PermissionTree* AuthorizeManager::GetTree(UserData& user) {
   // Rebuilds what NotifyChange has withdrawn or failed to recompute. Needs the lock, as
   // ComputePermissionTree does.
   if (!user.GetTree() && user.IsRegistered()) ComputePermissionTree(user);
   return user.GetTree();
}

bool AuthorizeManager::HasEntityPrivilegeInt(UserData& user, AuthEntity& entity,
                                             std::string const& entityId, ParentChain const& chain,
                                             std::string const& privId) {
   // Expects the lock, and a chain that is current under it. An entity-dependent privilege must be
   // held on the parent as well as on the entity: if the parent lacks it, the answer is no
   // whatever the entity's own entries say. An independent entity, or one without first ancestors,
   // skips the parent.
   if (IsAnonymous(privId)) return true;
   PermissionTree* const tree = GetTree(user);
   if (!tree) return false;
   Privilege const& privilege = _roleRegistry->GetPrivilege(privId);
   auto const holds = [&](EntityAccess const* access) {
      return access && access->test(privilege.index);
   };
   // The parent's decision is not cached: it depends on this child's second ancestors.
   if (privilege.entityDependent && !entity.IsIndependent() && !chain.firstAncestors.empty() &&
       !holds(tree->GetAccessForParent(chain)))
      return false;
   // The decision stays in the user's cache, where CheckCached can find it next time without the
   // lock.
   return holds(user.Decide(entityId, chain));
}

bool AuthorizeManager::HasEntityPrivilegeNoCache(UserData& user, AuthEntity* entity,
                                                 std::string const& privId) {
   std::list<std::string> ids;
   std::string const& entityId = ids.emplace_back(IdOf(entity));
   Chains chains;
   // Callers here hold the lock, which NotifyEntityMove also needs, so no move can be handled
   // between this query and the decision. That is why EarlyChains isn't needed.
   _appModelProvider->GetParentChain(ids, 1, chains);
   return HasEntityPrivilegeInt(user, *entity, entityId, chains[entityId], privId);
}

bool AuthorizeManager::HasEntityPrivilege(Session* session, AuthEntity* entity,
                                          std::string const& privId) {
   Caller const caller(session, *_userCache);
   if (caller.isUnrestricted) return true;
   // Past this line the user can't be null, since CheckCached answers for a missing one.
   if (auto const isHeld = CheckCached(*_roleRegistry, caller.user, entity, privId)) return *isHeld;
   Guard guard(*this);
   return HasEntityPrivilegeNoCache(*caller.user, entity, privId);
}

bool AuthorizeManager::HasEntityPrivilege(std::string const& user, AuthEntity* entity,
                                          std::string const& privId) {
   if (IsAnonymous(privId)) return true;
   // Without a name, or as the anonymous user, only the anonymous privilege is held, and that was
   // answered above.
   if (user.empty() || user == kAnonymousUser) return false;
   Guard guard(*this);
   UserData* const userData = _userCache->Get(user);
   if (auto const isHeld = CheckCached(*_roleRegistry, userData, entity, privId)) return *isHeld;
   return HasEntityPrivilegeNoCache(*userData, entity, privId);
}

bool AuthorizeManager::HasEntityPrivilegeList(Session* session, CheckList const& checks,
                                              int& index) {
   // On refusal `index` is the position of the check that failed, and after a full pass it equals
   // the number of checks. It is left untouched when the caller is unrestricted or the list is
   // empty.
   Caller const caller(session, *_userCache);
   if (caller.isUnrestricted || checks.empty()) return true;

   for (index = 0; index < std::ssize(checks); ++index) {
      auto const& [entity, privId] = checks[index];
      auto const isHeld = CheckCached(*_roleRegistry, caller.user, entity.Get(), privId);
      // The first check that the cache can't answer ends this loop. With three checks, of which
      // the cache grants 0 and doesn't know 1, `index` stops at 1 and the rest is 1 and 2. If 2 is
      // then refused, `index` is 2.
      if (!isHeld.has_value()) break;
      if (!*isHeld) return false;
   }
   if (index == std::ssize(checks)) return true;

   auto const rest = std::span(checks).subspan(index);
   std::list<std::string> ids;
   std::unordered_set<std::string> listed;
   for (auto const& [entity, privId] : rest)
      if (auto const [id, isNew] = listed.insert(IdOf(entity.Get())); isNew) ids.push_back(*id);
   // One query covers all remaining entities, each listed once, before the lock is taken.
   EarlyChains chains(*_appModelProvider, *_userCache, std::move(ids));

   Guard guard(*this);
   for (auto const& [entity, privId] : rest) {
      std::string const entityId = entity->GetId();
      if (!HasEntityPrivilegeInt(*caller.user, *entity, entityId, chains.Of(entityId), privId))
         return false;
      ++index;
   }
   return true;
}

bool AuthorizeManager::HasPrivilege(Session* session, std::string const& privId) {
   Caller const caller(session, *_userCache);
   if (caller.isUnrestricted || IsAnonymous(privId)) return true;
   Guard guard(*this);
   int const index = _roleRegistry->GetPrivilege(privId).index;
   // Without a user, or with one who has logged out, there is no tree and the answer is no.
   PermissionTree const* const tree = caller.user ? GetTree(*caller.user) : nullptr;
   return tree && tree->HasPrivilege(index);
}

bool AuthorizeManager::HasRootAccess(Session* session) {
   Caller const caller(session, *_userCache);
   if (!caller.user) return caller.isUnrestricted;
   if (auto const hasAccess = caller.user->HasRootAccess()) return *hasAccess;
   if (IsLocked()) return false;  // a provider asks, about a user who is out of date
   Guard guard(*this);
   PermissionTree const* const tree = GetTree(*caller.user);
   return tree && tree->HasRootAccess();
}

void AuthorizeManager::GetEntityRoles(Session* session, AuthEntity* entity, std::list<int>& roles) {
   roles.clear();
   // The list stays empty here, although Caller would treat a null session as unrestricted.
   if (!session) return;
   Caller const caller(session, *_userCache);
   if (!caller.user) {
      roles = {caller.isUnrestricted ? ROLE_ADMIN_ID : ROLE_ANONYMOUS_ID};
      return;
   }
   std::string const entityId = IdOf(entity);
   if (auto cached = caller.user->GetCachedRoles(entityId)) {
      roles = std::move(*cached);
      return;
   }

   EarlyChains chains(*_appModelProvider, *_userCache, {entityId});
   Guard guard(*this);
   // The tree has to exist before Decide is asked. If Decide finds no access, the roles stay empty
   // as cleared above, which differs from the anonymous role of a user without a tree.
   if (!GetTree(*caller.user))
      roles = {ROLE_ANONYMOUS_ID};
   else if (EntityAccess const* access = caller.user->Decide(entityId, chains.Of(entityId)))
      roles.assign(access->roleIds.begin(), access->roleIds.end());
}

int AuthorizeManager::PrivIdToIndex(std::string privId) {
   Guard guard(*this);
   return _roleRegistry->GetPrivilege(privId).index;
}

}
