#pragma once

#include <atomic>
#include <list>
#include <map>
#include <string>
#include <unordered_map>

#include <tavrik/authorize/privSet.h>
#include <tavrik/authorize/providers.h>

namespace Tavrik::Authorize {

enum SystemPrivilege : int { kAnonymousIndex = 1, kViewIndex, kReadIndex };

struct Privilege : ObjectImpl {
   Privilege(PrivilegeDef const& def, int index);

   std::string GetName() const { return id.substr(groupId.size() + 1); }
   bool IsSystem() const { return index <= kReadIndex; }

   std::string const id;
   std::string const groupId;
   bool const entityDependent;
   int const index;
   std::atomic<bool> isRemoved = false;  // its index may be another's by now
};

struct Role {
   bool IsSystem() const { return ROLE_NO_ACCESS_ID <= id && id <= ROLE_ADMIN_ID; }

   int id;
   std::string name;
   PrivSet privileges;
};

using RoleMap = std::map<int, Role>;

PrivSet WithSystemPrivileges(PrivSet privileges);

// All privileges and roles. Under the manager's lock, but for GetStaticPrivilege.
class Roles {
public:
   explicit Roles(AppModelProvider& model);

   // Null when there is none.
   Privilege const* FindPrivilege(std::string const& id) const;
   // AuthPrivilegeNotFoundException when there is none.
   Privilege const& GetPrivilege(std::string const& id) const;
   // Among those of the start, removed or not; null when there is none. Needs no lock.
   Privilege const* GetStaticPrivilege(std::string const& id) const {
      auto const found = _staticPrivilegesById.find(id);
      return found == _staticPrivilegesById.end() ? nullptr : found->second.Get();
   }
   RefList<Privilege> const& GetPrivilegeList() const { return _privilegeList; }
   // Of the defined privileges in the set, ascending.
   std::list<std::string> GetPrivilegeIds(PrivSet const& privileges) const;
   RefMap<std::string, Privilege> const& GetPrivilegesById() const { return _privilegesById; }
   // All or none: std::out_of_range when there are not enough indexes.
   void AddPrivileges(std::list<PrivilegeDef> const& defs);
   void RemovePrivileges(std::list<PrivilegeDef> const& defs) noexcept;

   // Null when there is none.
   Role const* FindRole(int id) const;
   // AuthRoleNotFoundException when there is none.
   Role const& GetRole(int id) const;
   // The same, and AuthSystemRoleException for the roles that no entry may grant.
   void RequireGrantable(int id) const;
   RoleMap const& GetRoles() const { return _roles; }
   // Adds the roles, or puts them in the place of those with their ids.
   void SetRoles(RoleMap&& roles) noexcept;
   void DeleteRole(int id) noexcept;

private:
   void LoadPrivileges(AppModelProvider& model);
   void SetupDefaultRoles();
   std::list<int> GetFreeIndexes() const;

   RefMap<std::string, Privilege> _privilegesById;
   RefHashMap<std::string, Privilege> _staticPrivilegesById;
   RefList<Privilege> _privilegeList;  // in the order of their definition
   int _highestIndex = 0;              // that was ever given
   RoleMap _roles;
};

}
