#pragma once

#include <map>
#include <set>
#include <string>

#include <tavrik/authorize/authorizeManager.h>

// What a host program supplies, here all in memory. A real one has a database behind the first, its
// own objects behind the second, and may take UserDirectoryPosix for the third.
namespace Example {

using namespace Tavrik;
using namespace Tavrik::Authorize;

class Storage : public ObjectImpl, public virtual StorageProvider {
public:
   void BeginTransaction() override { _before = _now; }
   void CommitTransaction() override {}
   void RollbackTransaction() override { _now = _before; }
   bool NewRoleId(int& id) override { return NewACEId(id); }
   bool NewACEId(int& id) override {
      id = ++_lastId;
      return true;
   }

   void ReadRoles(RefList<RoleData>& roles) override {
      for (auto const& [id, role] : _now.roles) roles.push_back(role);
   }
   bool InsertRole(RoleData* role) override {
      return _now.roles.emplace(role->GetId(), role).second;
   }
   bool UpdateRole(RoleData* role) override {
      return DeleteRole(role->GetId()) && InsertRole(role);
   }
   bool DeleteRole(int roleId) override { return _now.roles.erase(roleId); }

   void ReadRolePrivileges(int roleId, std::list<std::string>& privIds) override {
      for (auto const& [role, privId] : _now.privileges)
         if (role == roleId) privIds.push_back(privId);
   }
   bool InsertRolePrivilege(int roleId, std::string const& privId) override {
      return _now.privileges.emplace(roleId, privId).second;
   }
   bool DeleteRolePrivilege(int roleId, std::string const& privId) override {
      return _now.privileges.erase({roleId, privId});
   }

   void ReadACEs(RefList<ACEData>& aces) override {
      for (auto const& [id, ace] : _now.aces) aces.push_back(ace);
   }
   bool InsertACE(ACEData* ace) override { return _now.aces.emplace(ace->GetId(), ace).second; }
   bool UpdateACE(ACEData* ace) override { return DeleteACE(ace->GetId()) && InsertACE(ace); }
   bool DeleteACE(int aceId) override { return _now.aces.erase(aceId); }

private:
   struct Tables {
      RefMap<int, RoleData> roles;
      std::set<std::pair<int, std::string>> privileges;
      RefMap<int, ACEData> aces;
   };

   Tables _now, _before;
   int _lastId = 0;
};

class Entity : public ObjectImpl, public virtual AuthEntity {
public:
   Entity(std::string id, Entity* parent) : parent(parent), _id(std::move(id)) {}

   std::string GetId() override { return _id; }
   bool IsValid() override { return true; }
   bool IsIndependent() override { return true; }

   Ref<Entity> parent;

private:
   std::string const _id;
};

// A tree that changes while other threads check would need a lock of its own.
class Tree : public ObjectImpl, public virtual AppModelProvider {
public:
   Entity* Add(std::string const& id, Entity* parent) {
      return (_entities[id] = MakeRef<Entity>(id, parent)).Get();
   }

   void GetPrivilegeDefs(std::list<PrivilegeDef>& defs) override { defs = privileges; }
   bool LookupEntity(std::string id, Ref<AuthEntity>& entity) override {
      auto const found = _entities.find(id);
      if (found == _entities.end()) return false;
      entity = found->second;
      return true;
   }
   void GetRootEntity(Ref<AuthEntity>& root) override { root = _entities.at("root"); }
   void GetParentChain(std::list<std::string> const& ids, int,
                       std::map<std::string, ParentChain>& chains) override {
      for (std::string const& id : ids) {
         auto const found = _entities.find(id);
         if (found == _entities.end()) continue;
         auto& ancestors = chains[id].firstAncestors;
         for (Entity* above = found->second->parent.Get(); above; above = above->parent.Get())
            ancestors.push_back(above->GetId());
      }
   }
   void NotifyEffectiveRoleChanges(std::set<std::string> const&, bool) override {}

   std::list<PrivilegeDef> privileges;

private:
   RefHashMap<std::string, Entity> _entities;
};

// Users without groups or passwords. The administrator is "admin".
class Directory : public ObjectImpl, public virtual UserDirectory {
public:
   explicit Directory(std::set<std::string> users) : _users(std::move(users)) {}

   void Authenticate(std::string&, char const*, Ref<System::AuthTokenHelper>& token) override {
      token.Reset();
   }
   void GetDefaultPrincipal(std::string& name, bool& isGroup) override {
      name = "admin";
      isGroup = false;
   }
   std::string NormalizeUserName(std::string const& name, bool isGroup) override {
      if (isGroup || !_users.contains(name)) throw AuthUserNotFoundException(name, isGroup);
      return name;
   }
   std::string GetUserFullName(std::string const&, bool) override { return ""; }
   std::string GetUserFullName(System::AuthTokenHelper*) override { return ""; }
   void GetUserInfo(std::string const& name, bool isGroup, Ref<UserInfo>& out) override {
      out = MakeRef<User>(NormalizeUserName(name, isGroup));
   }
   bool IsUserEqual(std::string const& a, std::string const& b) override { return a == b; }
   bool IsGroupMember(UserInfo*, std::string const&, System::AuthTokenHelper*) override {
      return false;
   }

private:
   struct User : ObjectImpl, virtual UserInfo {
      explicit User(std::string name) : name(std::move(name)) {}
      std::string GetName() override { return name; }
      std::string GetFullName() override { return ""; }
      bool IsGroupData() override { return false; }

      std::string const name;
   };

   std::set<std::string> const _users;
};

// The manager has logged these already; a real host might raise an alarm.
struct IgnoredReports : StartupHelper {
   void ReportUnresolvedPrincipal(std::string const&, bool) override {}
   void ReportInvalidACE(std::string, std::string, bool, int, int) override {}
};

}
