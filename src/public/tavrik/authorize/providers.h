#pragma once

#include <list>
#include <map>
#include <set>
#include <string>
#include <utility>

#include <tavrik/object.h>
#include <tavrik/ref.h>

// What the application supplies to the authorization manager. All of it runs on the threads of the
// manager's callers and, unlike other callbacks of the library, UNDER THE MANAGER'S LOCK: it must
// not call the manager (but for GetUser and HasRootAccess), nor close a session or drop the last
// reference to one. What it throws reaches the manager's caller.
namespace Tavrik::Authorize {

// A role as it is stored.
class TAVRIK_API RoleData : public virtual ObjectImpl {
public:
   RoleData(int id, std::string name) : _id(id), _name(std::move(name)) {}

   int GetId() const { return _id; }
   std::string GetName() const { return _name; }

private:
   int const _id;
   std::string const _name;
};

// An access entry as it is stored: it grants a role on an entity to a user or a group.
class TAVRIK_API ACEData : public virtual ObjectImpl {
public:
   ACEData(int id, std::string entityId, std::string principal, bool isGroup, int roleId,
           bool propagate)
      : _id(id),
        _entityId(std::move(entityId)),
        _principal(std::move(principal)),
        _isGroup(isGroup),
        _roleId(roleId),
        _propagate(propagate) {}

   int GetId() const { return _id; }
   std::string const& GetEntityId() const { return _entityId; }
   std::string const& GetPrincipal() const { return _principal; }
   bool IsGroup() const { return _isGroup; }
   int GetRoleId() const { return _roleId; }
   // Whether the entry also applies to the entity's descendants.
   bool GetPropagate() const { return _propagate; }

private:
   int const _id;
   std::string const _entityId;
   std::string const _principal;
   bool const _isGroup;
   int const _roleId;
   bool const _propagate;
};

// Keeps roles and entries. Every change is made in a transaction, and transactions never overlap.
// False refuses: the manager rolls back and throws AuthStorageException. A commit that throws is
// not followed by a rollback and must leave nothing of its transaction.
class TAVRIK_API StorageProvider : public virtual Object {
public:
   virtual void BeginTransaction() = 0;
   virtual void CommitTransaction() = 0;
   virtual void RollbackTransaction() = 0;

   // An id that no stored or built-in role has, and one that no stored entry has.
   virtual bool NewRoleId(int& id) = 0;
   virtual bool NewACEId(int& id) = 0;

   // Appends. A built-in id, an id that comes twice and an empty name end the process.
   virtual void ReadRoles(RefList<RoleData>& roles) = 0;
   virtual bool InsertRole(RoleData* role) = 0;
   virtual bool UpdateRole(RoleData* role) = 0;
   // The role's entries and privileges are deleted by then.
   virtual bool DeleteRole(int roleId) = 0;

   // Appends. The three system privileges are never stored.
   virtual void ReadRolePrivileges(int roleId, std::list<std::string>& privIds) = 0;
   virtual bool InsertRolePrivilege(int roleId, std::string const& privId) = 0;
   virtual bool DeleteRolePrivilege(int roleId, std::string const& privId) = 0;

   // Appends, in the order in which the entries are to be loaded.
   virtual void ReadACEs(RefList<ACEData>& aces) = 0;
   virtual bool InsertACE(ACEData* ace) = 0;
   // Only the role and the propagation differ from what is stored under that id.
   virtual bool UpdateACE(ACEData* ace) = 0;
   virtual bool DeleteACE(int aceId) = 0;
};

// A protected object of the application. Asked from any thread, also without the manager's lock.
class TAVRIK_API AuthEntity : public virtual Object {
public:
   // The same for the entity's whole life.
   virtual std::string GetId() = 0;
   // When false, it gets no new entries and listings leave it out.
   virtual bool IsValid() = 0;
   // When false, an entity-dependent privilege has to be held on the parent too.
   virtual bool IsIndependent() = 0;
};

// The id is the group's, a dot and a name, as in "Host.Restart"; an id that doesn't begin with its
// group or has no name ends the process.
struct PrivilegeDef {
   std::string id;
   std::string groupId;
   bool entityDependent = false;
};

// Entity ids, the nearest first.
struct ParentChain {
   std::list<std::string> firstAncestors;   // the parent, its parent, up to the root
   std::list<std::string> secondAncestors;  // their propagating entries reach the entity too
};

// The application's privileges and its tree of entities.
class TAVRIK_API AppModelProvider : public virtual Object {
public:
   // Appends at most 1,020. Asked once, at the start.
   virtual void GetPrivilegeDefs(std::list<PrivilegeDef>& defs) = 0;
   virtual bool LookupEntity(std::string id, Ref<AuthEntity>& entity) = 0;
   // Never null.
   virtual void GetRootEntity(Ref<AuthEntity>& root) = 0;
   // Fills in the chains of these ids and of no others; one that is left out has no ancestors. With
   // the option 0 only the first ancestors are read, with 1 both lists. Also called without the
   // manager's lock, so by several threads at once.
   virtual void GetParentChain(std::list<std::string> const& ids, int option,
                               std::map<std::string, ParentChain>& chains) = 0;
   // The logged-in users whose access may have changed. `roleChange` is true when the privileges of
   // a role or of the application have changed, false for entries and moves.
   virtual void NotifyEffectiveRoleChanges(std::set<std::string> const& users, bool roleChange) = 0;
};

// Hears of stored entries that didn't load cleanly. Used only while AuthorizeManager::Init runs.
class TAVRIK_API StartupHelper {
public:
   enum Reason : int { kOtherError, kUnknownPrincipal, kInvalidEntity, kUnknownRole, kDuplicate };

   // The entry is loaded all the same.
   virtual void ReportUnresolvedPrincipal(std::string const& principal, bool isGroup) = 0;
   // The entry is being deleted, for a Reason. Those of unknown entities go without a report.
   virtual void ReportInvalidACE(std::string entityId, std::string principal, bool isGroup,
                                 int roleId, int reason) = 0;

protected:
   ~StartupHelper() = default;
};

// The receivers of listings. Their arguments are valid during the call.

class TAVRIK_API ACEResult {
public:
   virtual void Add(int aceId, AuthEntity* entity, std::string principal, bool isGroup, int roleId,
                    bool propagate) = 0;

protected:
   ~ACEResult() = default;
};

class TAVRIK_API RoleResult {
public:
   virtual void Add(int roleId, std::string const& name, bool isSystem,
                    std::list<std::string>& privIds) = 0;

protected:
   ~RoleResult() = default;
};

class TAVRIK_API PrivilegeResult {
public:
   virtual void Add(std::string const& privId, bool entityDependent, std::string const& groupId,
                    std::string const& name) = 0;

protected:
   ~PrivilegeResult() = default;
};

}
