// The manager's operations on access entries.

#include <algorithm>

#include <tavrik/authorize/authorizeManager.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>

#include "authorize/change.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

using System::Guard;

namespace {

void Report(ACE const& entry, AuthEntity* entity, ACEResult& result) {
   result.Add(entry.id, entity, entry.principal, entry.isGroup, entry.roleId, entry.propagate);
}

// Reports the entries that `isWanted` takes. It doesn't see those of an entity that has gone.
template <class Predicate>
void GetACEsFromACL(AppModelProvider& model, std::string const& entityId, ACL const& list,
                    ACEResult& result, Predicate isWanted) {
   Ref<AuthEntity> entity;
   // An empty list is tested first, which spares the model a lookup.
   if (list.entries.empty() || !model.LookupEntity(entityId, entity) || !entity->IsValid()) return;
   for (ACE const& entry : list.entries)
      if (isWanted(entry)) Report(entry, entity.Get(), result);
}

// The principals that a nearer entry has spoken for.
class SeenPrincipals {
public:
   // False when it was there.
   bool Add(ACE const& entry) {
      // Case is ignored, but the kind counts: users "Ops" and "ops" are one principal, while a
      // group "ops" is another.
      return _seen.emplace(StringUtil::ToLower(entry.principal), entry.isGroup).second;
   }

private:
   std::set<std::pair<std::string, bool>> _seen;
};

// Whether principals are gone, or known by another name. Remembers what the directory has said.
class Verdicts {
public:
   explicit Verdicts(UserDirectory& directory) : _directory(directory) {}

   // No answer when the directory can't tell now.
   std::optional<bool> IsBad(ACE const& entry) {
      std::pair const key(entry.principal, entry.isGroup);
      if (auto const known = _isBad.find(key); known != _isBad.end()) return known->second;
      std::string name;
      try {
         name = _directory.NormalizeUserName(entry.principal, entry.isGroup);
      } catch (AuthUserUnresolvedException const&) {
         // Not remembered, so the next entry with this principal asks the directory again.
         return std::nullopt;
      } catch (AuthUserNotFoundException const&) {
         return _isBad[key] = true;
      }
      // A different spelling is fine as long as the directory holds both names equal; a principal
      // "ops" that now comes back as an unequal "ops2" is bad. An empty name counts as no
      // evidence, so the entry isn't bad.
      return _isBad[key] = !name.empty() && !_directory.IsUserEqual(entry.principal, name);
   }

private:
   UserDirectory& _directory;
   std::map<std::pair<std::string, bool>, bool> _isBad;
};

}

// The entry, without an id yet.
ACE AuthorizeManager::ValidateNewACE(AuthEntity& entity, std::string const& principal, bool isGroup,
                                     int roleId, bool propagate, bool& unresolved) {
   if (!entity.IsValid()) throw AuthEntityNotFoundException(entity.GetId());
   // The id stays 0 until CreateACE gets one from storage. The stored name starts as the given one
   // and remains so if the directory can't resolve it.
   ACE entry{0, principal, principal, isGroup, roleId, propagate};
   unresolved = false;
   try {
      entry.storedPrincipal = _userDirectory->NormalizeUserName(principal, isGroup);
   } catch (AuthUserUnresolvedException const&) {
      // Only noted, so that a role that can't be granted or an entry that exists already is
      // reported first. CreateACE throws for it afterwards. A principal that doesn't exist isn't
      // caught here and ends the call.
      unresolved = true;
   }
   _roleRegistry->RequireGrantable(roleId);
   ACE const* const present = _ACLs->Of(entity.GetId()).FindEntry(entry.storedPrincipal, isGroup);
   // An entry with another role passes this test; AddACE refuses any entry that the list already
   // has for the given name.
   if (present && present->roleId == roleId) throw AuthAlreadyExistsException();
   return entry;
}

// Works on the list it is given, which in CreateACE is a copy. An unresolved principal is still
// added, without a group record, and it is up to the caller to accept that or not.
void AuthorizeManager::AddACE(ACL& list, ACE entry) {
   if (list.FindEntry(entry.principal, entry.isGroup)) throw AuthAlreadyExistsException();
   try {
      Ref<UserInfo> info;
      // Users are looked up too, though only a group's record is kept: a lookup that fails for a
      // reason other than an unresolved name keeps the entry out.
      _userDirectory->GetUserInfo(entry.principal, entry.isGroup, info);
      if (entry.isGroup) entry.group = info;
   } catch (AuthUserUnresolvedException const&) {
      TAVRIK_LOG(_logger, error, "[ACL] Adding unresolved permission for %1 \"%2\"",
                 entry.GetKind(), LoggedText(entry.principal));
   }
   list.AddACE(std::move(entry));
}

// Called before anything is stored or prepared for Apply, so a refusal leaves nothing to undo.
void AuthorizeManager::KeepLastFullAdmin(std::string const& principal, bool isGroup) {
   Ref<AuthEntity> root;
   _appModelProvider->GetRootEntity(root);
   if (_ACLs->IsLastFullAdminUser(root->GetId(), principal, isGroup))
      throw AuthMinimumAdminPermissionException();
}

void AuthorizeManager::CreateACE(AuthEntity* entity, std::string const& principal, bool isGroup,
                                 int roleId, bool propagate) {
   Guard guard(*this);
   bool unresolved;
   ACE const validated = ValidateNewACE(*entity, principal, isGroup, roleId, propagate, unresolved);
   KeepLastFullAdmin(validated.storedPrincipal, isGroup);
   if (unresolved) throw AuthUserUnresolvedException(principal, isGroup);

   std::string const entityId = entity->GetId();
   Change change;
   // A copy of the whole list, because Apply replaces lists as a whole. Until the commit the
   // manager goes on with the old one, and an exception before that simply drops the copy.
   ACL& list = change.lists[entityId] = _ACLs->Of(entityId);
   AddACE(list, validated);
   // Refers to the entry inside `change`, not to `validated`, so the id assigned during the
   // transaction also reaches memory.
   ACE& entry = *list.FindEntry(principal, isGroup);
   // Without its record the group would have no members, and a NoAccess no effect.
   if (isGroup && !entry.group) throw AuthUserUnresolvedException(principal, isGroup);
   change.concerned.Add(entry);
   Apply(change, [&] {
      // Must come before the record is made. If storage hands out 57, the entry's 0 becomes 57 and
      // both the record and the list in memory carry it; the other way round the record would be
      // stored with 0.
      RequireStored(_storageProvider->NewACEId(entry.id));
      RequireStored(_storageProvider->InsertACE(entry.ToRecord(entityId).Get()));
   });
}

void AuthorizeManager::ModifyACE(AuthEntity* entity, std::string const& principal, bool isGroup,
                                 int roleId, bool propagate) {
   Guard guard(*this);
   std::string const entityId = entity->GetId();
   Change change;
   // Taken from the present entry, before the copy is made. Role and propagation may change but
   // the principal doesn't, so the same users are concerned before and after.
   change.concerned.Add(_ACLs->GetEntry(entityId, principal, isGroup));
   _roleRegistry->RequireGrantable(roleId);
   KeepLastFullAdmin(principal, isGroup);

   ACL& list = change.lists[entityId] = _ACLs->Of(entityId);
   // Changed in place within the copy: id, stored name and group record stay, so storage updates
   // the existing record.
   ACE& entry = *list.FindEntry(principal, isGroup);
   entry.roleId = roleId;
   entry.propagate = propagate;
   Apply(change,
         [&] { RequireStored(_storageProvider->UpdateACE(entry.ToRecord(entityId).Get())); });
}

void AuthorizeManager::RemoveACE(AuthEntity* entity, std::string const& principal, bool isGroup) {
   Guard guard(*this);
   RemoveACEPrivate(*entity, principal, isGroup);
}

// Expects the lock, which RemoveACE and ValidateACEs take. Throws without having changed anything
// if the entry is missing or belongs to the last full administrator.
void AuthorizeManager::RemoveACEPrivate(AuthEntity& entity, std::string const& principal,
                                        bool isGroup) {
   std::string const entityId = entity.GetId();
   // Refers to the list in memory, not to the copy below. It is used up to the transaction and no
   // further, because Apply then replaces that list.
   ACE const& entry = _ACLs->GetEntry(entityId, principal, isGroup);
   KeepLastFullAdmin(principal, isGroup);

   Change change;
   ACL& list = change.lists[entityId] = _ACLs->Of(entityId);
   std::erase_if(list.entries, [&](ACE const& listed) { return listed.IsOf(principal, isGroup); });
   change.concerned.Add(entry);
   Apply(change, [&] { RequireStored(_storageProvider->DeleteACE(entry.id)); });
}

// The entity has gone whatever the storage says, so this is never rolled back.
void AuthorizeManager::RemoveAssociatedACL(std::string const& entityId) {
   Guard guard(*this);
   auto const list = _ACLs->find(entityId);
   // No entries, so no transaction and nobody to notify.
   if (list == _ACLs->end()) return;

   _storageProvider->BeginTransaction();
   try {
      Principals concerned;
      for (ACE const& entry : list->second.entries) {
         // A failed deletion is logged and the rest go on; the entry still disappears from memory
         // with the list.
         if (!_storageProvider->DeleteACE(entry.id))
            TAVRIK_LOG(_logger, error, "Failed to delete permission %1 from removed entity",
                       entry.id);
         // Collected before the list is erased, as NotifyChange needs the principals and the
         // entries are gone by then.
         concerned.Add(entry);
      }
      _ACLs->erase(list);
      NotifyChange(concerned, false);
   } catch (...) {
      // Even now the deletions made so far are kept, and the exception still reaches the caller.
      _storageProvider->CommitTransaction();
      throw;
   }
   _storageProvider->CommitTransaction();
}

void AuthorizeManager::ValidateACEs(ACEResult& result) {
   auto const remove = [&](AuthEntity& entity, ACE const& entry) {
      TAVRIK_LOG(_logger, error, "Bad %1 %2, removing", entry.GetKind(),
                 LoggedText(entry.principal));
      // Each expected failure is caught per entry, so one that can't be removed doesn't keep the
      // others from being checked. Only entries really removed are reported.
      try {
         RemoveACEPrivate(entity, entry.principal, entry.isGroup);
         // The entry belongs to the copy that the loop below walks, so it is still there after the
         // removal.
         Report(entry, &entity, result);
      } catch (AuthPermissionNotFoundException const&) {
         TAVRIK_LOG(_logger, error, "Failed to remove permission: not found");
      } catch (AuthMinimumAdminPermissionException const&) {
         TAVRIK_LOG(_logger, error,
                    "Failed to remove permission: would remove minimum administrator access");
      } catch (AuthStorageException const&) {
         TAVRIK_LOG(_logger, error, "Failed to remove permission: could not persist to storage");
      }
   };

   Guard guard(*this);
   Verdicts verdicts(*_userDirectory);
   for (auto const& [entityId, list] : ACLMap(*_ACLs)) {  // removals change the original
      Ref<AuthEntity> entity;
      if (!_appModelProvider->LookupEntity(entityId, entity)) {
         TAVRIK_LOG(_logger, error, "Unknown entity %1 while validating permissions",
                    LoggedText(entityId));
         // Entries of an entity that the model doesn't know are left as they are.
         continue;
      }
      for (ACE const& entry : list.entries) {
         std::optional<bool> const isBad = verdicts.IsBad(entry);
         if (!isBad.has_value()) {
            TAVRIK_LOG(_logger, error,
                       "Failed to conclusively determine user %1 while validating permissions, "
                       "aborting validation",
                       LoggedText(entry.principal));
            break;
         }
         if (*isBad) remove(*entity, entry);
      }
   }
}

void AuthorizeManager::GetACE(AuthEntity* entity, std::string principal, bool isGroup, int& roleId,
                              bool& propagate) {
   Guard guard(*this);
   ACE const& entry = _ACLs->GetEntry(entity->GetId(), principal, isGroup);
   roleId = entry.roleId;
   propagate = entry.propagate;
}

void AuthorizeManager::GetACEs(ACEResult& result) {
   Guard guard(*this);
   for (auto const& [entityId, list] : *_ACLs)
      GetACEsFromACL(*_appModelProvider, entityId, list, result, [](ACE const&) { return true; });
}

void AuthorizeManager::GetACEsByRole(int roleId, ACEResult& result) {
   Guard guard(*this);
   Role const& role = _roleRegistry->GetRole(roleId);
   for (auto const& [entityId, list] : *_ACLs)
      GetACEsFromACL(*_appModelProvider, entityId, list, result,
                     [&](ACE const& entry) { return entry.roleId == role.id; });
}

void AuthorizeManager::GetACEs(AuthEntity* entity, bool inherited, ACEResult& result) {
   Guard guard(*this);
   std::string const entityId = entity->GetId();
   SeenPrincipals own;
   // Fills `own` on the way, so the entity's own entries hide inherited ones of the same
   // principal.
   GetACEsFromACL(*_appModelProvider, entityId, _ACLs->Of(entityId), result,
                  [&](ACE const& entry) { return own.Add(entry); });
   if (!inherited) return;

   std::map<std::string, ParentChain> chains;
   _appModelProvider->GetParentChain({entityId}, 1, chains);
   ParentChain const& chain = chains[entityId];
   std::set<std::string> visited;
   for (auto const* ancestors : {&chain.firstAncestors, &chain.secondAncestors}) {
      // Each line of ancestors starts from the entity's own principals only, so an entry on one
      // line doesn't hide one on the other.
      SeenPrincipals seen = own;
      for (std::string const& id : *ancestors) {
         // With first ancestors A, B, Root and second ancestors C, B, Root, the second pass
         // reports C and stops at B, so B and Root aren't reported twice.
         if (!visited.insert(id).second) break;  // the second list joins the first
         // Add must be called first: an entry that doesn't propagate isn't reported, but it still
         // hides entries of its principal farther up the line.
         GetACEsFromACL(*_appModelProvider, id, _ACLs->Of(id), result,
                        [&](ACE const& entry) { return seen.Add(entry) && entry.propagate; });
      }
   }
}

}
