// How a change gets into storage, into memory and to the users.

#include "authorize/change.h"

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/authorize/authorizeManager.h>
#include <tavrik/finally.h>

#include "authorize/userCache.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

namespace {

// Finds out whether users are among some principals. Reads each group's record once.
class Audience {
public:
   Audience(UserDirectory& directory, Principals const& principals)
      : _directory(directory), _principals(principals) {}

   // Goes from cheap to costly: exact names, names that the directory holds equal, groups matched
   // when the user's tree was last computed, and last a membership query per group. The first hit
   // ends the search.
   bool Includes(UserData const& user) {
      auto const isUser = [&](std::string const& name) {
         return _directory.IsUserEqual(name, user.GetName());
      };
      auto const hasMatched = [&](std::string const& group) {
         return user.GetMatchedGroups().contains(group);
      };
      auto const isMember = [&](std::string const& group) { return IsMember(group, user); };
      return _principals.users.contains(user.GetName()) ||
             std::ranges::any_of(_principals.users, isUser) ||
             std::ranges::any_of(_principals.groups, hasMatched) ||
             std::ranges::any_of(_principals.groups, isMember);
   }
   // Then "no" may have been wrong.
   bool HasUnresolvedGroup() const { return _hasUnresolvedGroup; }

private:
   // Null for a group that doesn't exist or can't be resolved now.
   UserInfo* GetGroup(std::string const& name) {
      // A failed lookup leaves a null record in the map, so the group isn't asked for again and
      // has no members for the rest of this pass. The flag stays set, and NotifyChange makes up
      // for it.
      auto const [group, isNew] = _groups.try_emplace(name);
      try {
         if (isNew) _directory.GetUserInfo(name, true, group->second);
      } catch (AuthUserNotFoundException const&) {
      } catch (AuthUserUnresolvedException const&) {
         _hasUnresolvedGroup = true;
      }
      return group->second.Get();
   }

   bool IsMember(std::string const& name, UserData const& user) {
      UserInfo* const group = GetGroup(name);
      try {
         return group && _directory.IsGroupMember(group, user.GetName(), user.GetToken());
      } catch (AuthUserException const&) {
         return false;
      }
   }

   UserDirectory& _directory;
   Principals const& _principals;
   RefMap<std::string, UserInfo> _groups;
   bool _hasUnresolvedGroup = false;
};

}

// `store` runs in the transaction, and may complete the change with the ids that it gets there.
void AuthorizeManager::Apply(Change& change, std::function<void()> const& store) {
   _storageProvider->BeginTransaction();
   try {
      // Only `change` may be touched in here. Memory is still as it was, so a rollback is all that
      // a failure needs.
      store();
   } catch (...) {
      _storageProvider->RollbackTransaction();
      throw;
   }
   _storageProvider->CommitTransaction();

   // The lists and roles must be in place before NotifyChange, which computes new trees from them.
   // They are moved out of `change`, so references into it serve `store` and nothing later.
   _ACLs->Replace(std::move(change.lists));
   _roleRegistry->SetRoles(std::move(change.roles));
   if (change.removedRole) _roleRegistry->DeleteRole(*change.removedRole);
   NotifyChange(change.concerned, change.changesPrivileges);
}

// Whatever fails here, no tree from before the change stays with a user whom it may concern.
void AuthorizeManager::NotifyChange(Principals const& concerned, bool roleChange) {
   TAVRIK_ASSERT(IsLocked());
   std::set<std::string> affected;
   // Runs if the loop below throws, when some users haven't been looked at yet.
   Finally withdrawAll([&] { _userCache->WithdrawTrees(); });
   Audience audience(*_userDirectory, concerned);
   for (auto const& [name, user] : _userCache->GetUsers()) {
      if (!audience.Includes(*user)) continue;
      affected.insert(name);
      // All concerned users lose their trees before the first one is recomputed, so a later
      // failure leaves a user with no tree rather than an old one.
      user->Withdraw();
   }
   // Users caught only by this are neither recomputed here nor notified; GetTree rebuilds their
   // trees when they are next needed.
   if (audience.HasUnresolvedGroup()) _userCache->WithdrawTrees();
   withdrawAll.Dismiss();
   if (affected.empty()) return;

   for (std::string const& name : affected) {
      try {
         // A failure stays with this user: the tree remains withdrawn, and GetTree tries again at
         // the next question.
         ComputePermissionTree(*_userCache->Get(name));
      } catch (std::exception const& failure) {
         TAVRIK_LOG(_logger, warning,
                    "[Authorize] Failed to recalculate permissions for user session %1: %2",
                    LoggedText(name), LoggedText(failure.what()));
      }
   }
   try {
      _appModelProvider->NotifyEffectiveRoleChanges(affected, roleChange);
   } catch (std::exception const& failure) {
      TAVRIK_LOG(_logger, warning, "[Authorize] Failed to notify effective role changes: %1",
                 LoggedText(failure.what()));
   }
}

void AuthorizeManager::NotifyEntityMove(std::list<std::string> const& entityIds) {
   System::Guard guard(*this);
   // Anybody may have inherited from the old ancestors.
   _userCache->ClearCaches();

   std::set<std::string> affected;
   Finally withdrawAll([&] { _userCache->WithdrawTrees(); });
   for (auto const& [name, user] : _userCache->GetUsers()) {
      PermissionTree const* const published = user->GetTree();
      auto const hasEntry = [&](std::string const& id) { return published->HasEntry(id); };
      auto const leadsToEntry = [&](std::string const& id) { return published->LeadsToEntry(id); };
      // The null test comes first because both lambdas dereference the tree. A user without one
      // has nothing to correct.
      if (!published || std::ranges::none_of(entityIds, leadsToEntry)) continue;
      if (std::ranges::any_of(entityIds, hasEntry)) affected.insert(name);

      // Cached checks take no lock, so the tree is altered only while it is withdrawn. If the
      // reset throws, this tree is destroyed with its pointer and `withdrawAll` takes the others.
      std::unique_ptr<PermissionTree> tree = user->Withdraw();
      tree->ResetViewAccess(*_appModelProvider);
      user->Publish(std::move(tree));
   }
   withdrawAll.Dismiss();
   if (!affected.empty()) _appModelProvider->NotifyEffectiveRoleChanges(affected, false);
}

}
