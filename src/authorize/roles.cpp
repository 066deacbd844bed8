/*
 * Keeps the privileges and roles in memory, where a role's privileges are a bit set and each
 * privilege owns one index in it. Construction numbers the privileges first and then builds the
 * built-in roles from them. When privileges come or go later, the lists and the matching bit in
 * the roles change together, since an index can pass to another privilege. Additions are prepared
 * aside and then moved in, so a failure leaves the old state.
 */
#include "authorize/roles.h"

#include <algorithm>
#include <stdexcept>

#include <tavrik/assert.h>
#include <tavrik/authorize/authException.h>

namespace Tavrik::Authorize {

Privilege::Privilege(PrivilegeDef const& def, int index)
   : id(def.id), groupId(def.groupId), entityDependent(def.entityDependent), index(index) {
   // GetName cuts off the group and one character, so the id must begin with the group and have
   // something left after the separator.
   TAVRIK_ASSERT(id.find(groupId) == 0);
   TAVRIK_ASSERT(id.length() > groupId.length() + 1);
   TAVRIK_ASSERT(index < MAX_PRIVILEGES);
}

PrivSet WithSystemPrivileges(PrivSet privileges) {
   // The set is a copy, so the caller's own changes only if the result is assigned to it.
   privileges.set(kAnonymousIndex).set(kViewIndex).set(kReadIndex);
   return privileges;
}

Roles::Roles(AppModelProvider& model) {
   // Must come first, as Admin is given the privileges that are loaded here.
   LoadPrivileges(model);
   SetupDefaultRoles();
}

void Roles::LoadPrivileges(AppModelProvider& model) {
   std::list<PrivilegeDef> defs;
   model.GetPrivilegeDefs(defs);
   // Each goes to the front, so the last one named ends up first: Anonymous gets 1, View 2 and
   // Read 3, as the enum and IsSystem expect.
   for (char const* id : {kReadPrivilege, kViewPrivilege, kAnonymousPrivilege})
      defs.push_front({id, "System"});
   for (PrivilegeDef const& def : defs) {
      // Counts up before use, so index 0 is never given.
      _privilegeList.push_back(MakeRef<Privilege>(def, ++_highestIndex));
      _privilegesById[def.id] = _privilegeList.back();
   }
   // Both maps share the same objects. A removal marked later is therefore seen through this one
   // too, which itself stays as it is from here on.
   _staticPrivilegesById.insert(_privilegesById.begin(), _privilegesById.end());
}

void Roles::SetupDefaultRoles() {
   PrivSet privileges;
   // Copies the set as it stands at each call, so every role holds what the one before it held,
   // and NoAccess holds nothing.
   auto const add = [&](int id, char const* name) { _roles[id] = {id, name, privileges}; };
   add(ROLE_NO_ACCESS_ID, "NoAccess");
   privileges.set(kAnonymousIndex);
   add(ROLE_ANONYMOUS_ID, "Anonymous");
   privileges.set(kViewIndex);
   add(ROLE_VIEW_ID, "View");
   privileges.set(kReadIndex);
   add(ROLE_READ_ONLY_ID, "ReadOnly");
   for (auto const& [id, privilege] : _privilegesById) privileges.set(privilege->index);
   add(ROLE_ADMIN_ID, "Admin");
}

Privilege const* Roles::FindPrivilege(std::string const& id) const {
   // A privilege of the start that was removed may have been defined again as a new object, which
   // only the second map has.
   Privilege const* const original = GetStaticPrivilege(id);
   if (original && !original->isRemoved) return original;
   auto const found = _privilegesById.find(id);
   return found == _privilegesById.end() ? nullptr : found->second.Get();
}

Privilege const& Roles::GetPrivilege(std::string const& id) const {
   if (Privilege const* privilege = FindPrivilege(id)) return *privilege;
   throw AuthPrivilegeNotFoundException(id);
}

std::list<std::string> Roles::GetPrivilegeIds(PrivSet const& privileges) const {
   std::list<std::string> ids;
   for (auto const& [id, privilege] : _privilegesById)
      if (privileges.test(privilege->index)) ids.push_back(id);
   return ids;
}

// Those that were never given come first: a caller may still have a set with a freed one.
std::list<int> Roles::GetFreeIndexes() const {
   PrivSet taken;
   for (auto const& privilege : _privilegeList) taken.set(privilege->index);
   std::list<int> indexes;
   // With 6 as the highest index given and 5 free again, the order is 7 and up, then 5.
   for (int index = _highestIndex + 1; index < MAX_PRIVILEGES; ++index) indexes.push_back(index);
   for (int index = 1; index <= _highestIndex; ++index)
      if (!taken.test(index)) indexes.push_back(index);
   return indexes;
}

void Roles::AddPrivileges(std::list<PrivilegeDef> const& defs) {
   std::list<int> indexes = GetFreeIndexes();
   RefList<Privilege> added;
   RefMap<std::string, Privilege> addedById;
   for (PrivilegeDef const& def : defs) {
      if (_privilegesById.contains(def.id) || addedById.contains(def.id)) continue;
      if (indexes.empty()) throw std::out_of_range("bitset::set");
      // Up to here only local lists change, so running out of indexes throws with nothing added.
      addedById[def.id] = added.emplace_back(MakeRef<Privilege>(def, indexes.front()));
      indexes.pop_front();
   }

   for (auto const& privilege : added) {
      // Clears the bit in the other roles as well as setting it for Admin, since a role may have
      // been stored with a stale bit.
      for (auto& [id, role] : _roles) role.privileges.set(privilege->index, id == ROLE_ADMIN_ID);
      _highestIndex = std::max(_highestIndex, privilege->index);
   }
   // Moves the nodes without allocating, so nothing can fail between the two containers.
   _privilegeList.splice(_privilegeList.end(), added);
   _privilegesById.merge(addedById);
}

void Roles::RemovePrivileges(std::list<PrivilegeDef> const& defs) noexcept {
   for (PrivilegeDef const& def : defs) {
      auto const removed = _privilegesById.extract(def.id);
      // An unknown id, or one listed twice, has nothing left to remove.
      if (!removed) continue;
      // Tells those who find the object through GetStaticPrivilege, without the lock, that its
      // index no longer counts.
      removed.mapped()->isRemoved = true;
      for (auto& [id, role] : _roles) role.privileges.reset(removed.mapped()->index);
      _privilegeList.remove_if([&](auto const& listed) { return listed->id == def.id; });
   }
}

Role const* Roles::FindRole(int id) const {
   auto const found = _roles.find(id);
   return found == _roles.end() ? nullptr : &found->second;
}

Role const& Roles::GetRole(int id) const {
   if (Role const* role = FindRole(id)) return *role;
   throw AuthRoleNotFoundException(id);
}

void Roles::RequireGrantable(int id) const {
   // Called for its exception when the role doesn't exist.
   GetRole(id);
   if (id == ROLE_VIEW_ID || id == ROLE_ANONYMOUS_ID) throw AuthSystemRoleException();
}

void Roles::SetRoles(RoleMap&& roles) noexcept {
   for (auto const& [id, role] : roles) {
      TAVRIK_ASSERT_TEXT(!role.IsSystem(), "!role->IsSystem()");
      // merge leaves a role in place when its id is taken, so the old one has to go first.
      _roles.erase(id);
   }
   _roles.merge(roles);
}

void Roles::DeleteRole(int id) noexcept {
   size_t const numErased = _roles.erase(id);
   TAVRIK_ASSERT(numErased == 1);
}

}
