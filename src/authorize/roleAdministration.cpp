// The manager's operations on roles and privileges.

#include <tavrik/authorize/authorizeManager.h>
#include <tavrik/stringUtil.h>

#include "authorize/change.h"
#include "authorize/userCache.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

using System::Guard;

namespace {

// Ascending.
std::vector<int> GetRolesByName(Roles const& roles, std::string const& name) {
   // Upper-casing both sides makes the search blind to case: "editor" finds "Editor". Several ids
   // can come back, since a taken name doesn't stop a role from being made.
   std::string const wanted = StringUtil::ToUpper(name);
   std::vector<int> ids;
   for (auto const& [id, role] : roles.GetRoles())
      if (StringUtil::ToUpper(role.name) == wanted) ids.push_back(id);
   return ids;
}

// Only a warning: the callers go on after it, so names may repeat and the id alone tells roles
// apart.
void LogTakenName(Service::Logger* logger, std::string const& name) {
   TAVRIK_LOG(logger, warning, "Role with name '%1' already exists", LoggedText(name));
}

// Throws for an unknown id as well, through GetRole. The reference points into the registry's map
// and ends when SetRoles or DeleteRole erases that id.
Role const& GetChangeableRole(Roles const& roles, int id) {
   Role const& role = roles.GetRole(id);
   if (role.IsSystem()) throw AuthSystemRoleException();
   return role;
}

// The set makes the lookup by id cheap and drops repeated ids.
std::set<std::string> GetStoredPrivileges(StorageProvider& storage, int roleId) {
   std::list<std::string> ids;
   storage.ReadRolePrivileges(roleId, ids);
   return {ids.begin(), ids.end()};
}

// Compares with what is stored, not with the role: a privilege that the application adds later
// doesn't come back to the roles that have held it, but its links are there. The system privileges
// are never stored.
void StorePrivileges(StorageProvider& storage, Roles const& roles, int roleId,
                     PrivSet const& privileges) {
   // Read once before the first write. The loop looks at each id once, so its own writes can't
   // make this set stale for a later step.
   std::set<std::string> const stored = GetStoredPrivileges(storage, roleId);
   for (auto const& [id, privilege] : roles.GetPrivilegesById()) {
      bool const isHeld = privileges.test(privilege->index);
      // Only differences are written: held but not stored is inserted, stored but not held is
      // deleted. A link of a privilege that isn't defined now is not visited and stays.
      if (privilege->IsSystem() || isHeld == stored.contains(id)) continue;
      RequireStored(isHeld ? storage.InsertRolePrivilege(roleId, id)
                           : storage.DeleteRolePrivilege(roleId, id));
   }
}

// Calls `visit` with the entity's id and the entry.
template <class Visit>
void ForEntriesWithRole(ACLMap& lists, int roleId, Visit visit) {
   // The entry is passed by reference, so a visitor may change it, even its role. It must not add
   // or erase entries, as that would upset the running loops.
   for (auto& [entityId, list] : lists)
      for (ACE& entry : list.entries)
         if (entry.roleId == roleId) visit(entityId, entry);
}

// Has to run before the entries are changed or erased, since it finds them by the role id that
// they still carry.
Principals GetHolders(ACLMap& lists, int roleId) {
   Principals holders;
   ForEntriesWithRole(lists, roleId, [&](auto const&, ACE const& entry) { holders.Add(entry); });
   return holders;
}

// Reaches the users that the cache knows at this moment; groups are not among them.
Principals GetEverybody(UserCache const& userCache) {
   Principals everybody;
   for (auto const& [name, user] : userCache.GetUsers()) everybody.users.insert(name);
   return everybody;
}

}

void AuthorizeManager::GetRoles(RoleResult& result) {
   Guard guard(*this);
   for (auto const& [id, role] : _roleRegistry->GetRoles()) {
      // A list for each role, made anew in each round, because the result takes it by a reference
      // that it may write to.
      std::list<std::string> privIds = _roleRegistry->GetPrivilegeIds(role.privileges);
      result.Add(id, role.name, role.IsSystem(), privIds);
   }
}

void AuthorizeManager::GetRole(int id, std::string& name, bool& isSystem,
                               std::list<std::string>& privIds) {
   Guard guard(*this);
   // An unknown id throws here, before any of the caller's variables has been touched.
   Role const& role = _roleRegistry->GetRole(id);
   name = role.name;
   isSystem = role.IsSystem();
   privIds = _roleRegistry->GetPrivilegeIds(role.privileges);
}

// In the transaction.
void AuthorizeManager::CreateRoleInt(std::string const& name, PrivSet const& privs, int id,
                                     Change& change) {
   // The role in memory gets the system privileges, while the storage gets none of them:
   // StorePrivileges skips them whatever the set says. The role's record goes in before the links
   // that name its id.
   change.roles[id] = {id, name, WithSystemPrivileges(privs)};
   RequireStored(_storageProvider->InsertRole(MakeRef<RoleData>(id, name).Get()));
   StorePrivileges(*_storageProvider, *_roleRegistry, id, privs);
}

void AuthorizeManager::CreateRole(std::string const& name, PrivSet const& privs, int& id) {
   Guard guard(*this);
   if (!GetRolesByName(*_roleRegistry, name).empty()) LogTakenName(_logger.Get(), name);
   if (name.empty()) throw AuthInvalidRoleNameException();
   Change change;
   Apply(change, [&] {
      // The caller's id is written last, so a throw while the role is being stored leaves it as it
      // was.
      int newId = 0;
      RequireStored(_storageProvider->NewRoleId(newId));
      // An entry in change.roles under a known id means a replacement, as in ModifyRole. Without
      // this test a new role could push out an old one.
      if (_roleRegistry->FindRole(newId)) throw AuthAlreadyExistsException();
      CreateRoleInt(name, privs, newId, change);
      id = newId;
   });
}

void AuthorizeManager::CreateRoleWithId(std::string const& name, PrivSet const& privs, int id) {
   Guard guard(*this);
   if (!GetRolesByName(*_roleRegistry, name).empty()) LogTakenName(_logger.Get(), name);
   // The built-in roles are in the registry too, so their ids are refused like those of any other
   // role.
   if (_roleRegistry->FindRole(id)) throw AuthAlreadyExistsException();
   if (name.empty()) throw AuthInvalidRoleNameException();
   Change change;
   Apply(change, [&] { CreateRoleInt(name, privs, id, change); });
}

void AuthorizeManager::ModifyRole(int id, std::string const& name, PrivSet& privs) {
   Guard guard(*this);
   Role const& role = GetChangeableRole(*_roleRegistry, id);
   // The role finds itself when its name stays or changes only in case, hence the comparison of
   // ids.
   for (int namesake : GetRolesByName(*_roleRegistry, name))
      if (namesake != id) LogTakenName(_logger.Get(), name);
   if (name.empty()) throw AuthInvalidRoleNameException();

   // The caller gets the widened set back through its own variable.
   privs = WithSystemPrivileges(privs);
   Change change{.concerned = GetHolders(*_ACLs, id), .changesPrivileges = true};
   change.roles[id] = {id, name, privs};
   Apply(change, [&] {
      StorePrivileges(*_storageProvider, *_roleRegistry, id, privs);
      // An exact comparison, so that "editor" to "Editor" is stored too. It relies on the registry
      // still holding the old role while this runs.
      if (name != role.name)
         RequireStored(_storageProvider->UpdateRole(MakeRef<RoleData>(id, name).Get()));
   });
}

void AuthorizeManager::RemoveRole(int id, bool failIfUsed) {
   Guard guard(*this);
   // Called for its exceptions alone.
   GetChangeableRole(*_roleRegistry, id);
   Change change{.lists = _ACLs->CopyListsWithRole(id), .removedRole = id};
   if (failIfUsed && !change.lists.empty()) throw AuthRolePermissionsExistException();

   // Taken before the next loop, which removes the very entries that name the holders.
   change.concerned = GetHolders(change.lists, id);
   for (auto& [entityId, list] : change.lists)
      std::erase_if(list.entries, [&](ACE const& entry) { return entry.roleId == id; });
   Apply(change, [&] {
      // Walks the manager's own lists, because the copies in the change have already lost these
      // entries and with them the ids to delete.
      ForEntriesWithRole(*_ACLs, id, [&](auto const&, ACE const& entry) {
         RequireStored(_storageProvider->DeleteACE(entry.id));
      });
      // Also those that aren't defined now: the next role with this id would get them at a restart.
      for (std::string const& privilege : GetStoredPrivileges(*_storageProvider, id))
         RequireStored(_storageProvider->DeleteRolePrivilege(id, privilege));
      // Last, after the entries and links that refer to the role.
      RequireStored(_storageProvider->DeleteRole(id));
   });
}

void AuthorizeManager::MoveRolePermissions(int fromRoleId, int toRoleId) {
   Guard guard(*this);
   Role const& from = _roleRegistry->GetRole(fromRoleId);
   Role const& to = _roleRegistry->GetRole(toRoleId);
   // Both references point into one map, so equal addresses mean equal ids.
   if (&from == &to) throw AuthSameRoleException();
   // Refused for the source whatever other Admin entries there are.
   if (fromRoleId == ROLE_ADMIN_ID) throw AuthMinimumAdminPermissionException();
   _roleRegistry->RequireGrantable(toRoleId);

   Change change{.lists = _ACLs->CopyListsWithRole(fromRoleId)};
   // Before the move, while the entries still carry the old role.
   change.concerned = GetHolders(change.lists, fromRoleId);
   Apply(change, [&] {
      ForEntriesWithRole(change.lists, fromRoleId, [&](std::string const& entityId, ACE& entry) {
         // Changes the copy first, so that the record made from it carries the new role. The
         // emptied role itself stays.
         entry.roleId = toRoleId;
         RequireStored(_storageProvider->UpdateACE(entry.ToRecord(entityId).Get()));
      });
   });
}

void AuthorizeManager::GetPrivileges(PrivilegeResult& result) {
   Guard guard(*this);
   for (auto const& privilege : _roleRegistry->GetPrivilegeList())
      result.Add(privilege->id, privilege->entityDependent, privilege->groupId,
                 privilege->GetName());
}

void AuthorizeManager::GetPrivilege(std::string privId, std::string& groupId, std::string& name) {
   Guard guard(*this);
   Privilege const& privilege = _roleRegistry->GetPrivilege(privId);
   groupId = privilege.groupId;
   // The name is what follows the group and one separator: "Host.Restart" in group "Host" gives
   // "Restart".
   name = privilege.GetName();
}

void AuthorizeManager::AddPrivileges(std::list<PrivilegeDef> const& defs) {
   Guard guard(*this);
   // The whole list is tested before anything is added. An id that occurs twice within the list
   // passes here, and the registry takes its first definition.
   for (PrivilegeDef const& def : defs)
      if (_roleRegistry->FindPrivilege(def.id)) throw AuthAlreadyExistsException();
   // Gathered beforehand, so that a failure here leaves the privileges as they were.
   Principals const everybody = GetEverybody(*_userCache);
   _roleRegistry->AddPrivileges(defs);
   NotifyChange(everybody, true);
}

void AuthorizeManager::RemovePrivileges(std::list<PrivilegeDef> const& defs) {
   Guard guard(*this);
   // One system privilege in the list stops the removal of all the others too. Unknown ids pass,
   // and the registry skips them.
   for (PrivilegeDef const& def : defs) {
      Privilege const* const privilege = _roleRegistry->FindPrivilege(def.id);
      if (privilege && privilege->IsSystem()) throw AuthSystemPrivilegeException();
   }
   Principals const everybody = GetEverybody(*_userCache);
   _roleRegistry->RemovePrivileges(defs);
   NotifyChange(everybody, true);
}

}
