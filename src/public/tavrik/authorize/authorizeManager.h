#pragma once

#include <functional>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <tavrik/authorize/authException.h>
#include <tavrik/authorize/privSet.h>
#include <tavrik/authorize/providers.h>
#include <tavrik/authorize/userDirectory.h>
#include <tavrik/service/logger.h>
#include <tavrik/session.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Authorize {

class ACL;
class ACLMap;
class PermissionTree;
class Roles;
class UserCache;
class UserData;
struct ACE;
struct Change;
struct Principals;

// Answers "may this session do that on this entity?" from roles and access entries.
//
// What a user may do on an entity is decided by the first of these that there is:
// 1. The user's own entry on it, else the entries of the user's groups on it together.
// 2. What the nearest ancestor with any entry for the user propagates, which may be nothing. The
//    nearest one among the second ancestors adds to that.
// Ancestors that would hide the way down to a granted entity get the role View.
//
// Any thread. The providers, the entities, the directory and the receivers of listings run under
// the manager's lock: see <tavrik/authorize/providers.h>.
//
//    tavrik/authorize/maxEntityCache    1024 decisions for each user; 0 or less: no limit
class TAVRIK_API AuthorizeManager : public System::LockableObjectImpl {
public:
   using CheckList = std::vector<std::pair<Ref<AuthEntity>, std::string>>;

   // Makes the process's manager from what is stored. Entries that are no longer valid are deleted.
   // Where nobody is an administrator, the directory's default principal becomes one on the root.
   // False, with the reason logged, after any Exception; a manager from before then stays. Sessions
   // have to be added anew to a new manager. No argument is null.
   //
   // Init and Shutdown run while no other thread uses authorization.
   static bool Init(UserDirectory* userDirectory, StorageProvider* storageProvider,
                    AppModelProvider* appModelProvider, Service::Logger* logger,
                    StartupHelper& startupHelper);
   // A manager that somebody still holds lives on, and its providers with it.
   static void Shutdown();
   // Null before Init and after Shutdown.
   static void GetInstance(Ref<AuthorizeManager>& out);
   static void GetStorageProvider(Ref<StorageProvider>& out);
   static void GetAppModelProvider(Ref<AppModelProvider>& out);
   static void GetUserDirectory(Ref<UserDirectory>& out);

   ~AuthorizeManager() override;

   // Sessions

   // Makes the session the user's, in place of whoever had it, until it closes. The token may be
   // null; that of a user's first session stays. An unrestricted session passes every check. Says
   // whether the user may see the root. Needs the application, for its settings.
   bool AddConnection(Session* session, std::string const& user, Ref<System::AuthTokenHelper> token,
                      bool unrestricted);
   // The session loses its rights and stays open.
   void RemoveConnection(Session* session);
   // Empty when nobody has logged in.
   std::string GetUser(Session* session);
   // Null when the user has no session.
   void GetAuthToken(std::string const& user, Ref<System::AuthTokenHelper>& out);
   // Forgets the cached decisions of all users.
   void ClearUserCaches();

   // Checks. A null session passes all of them; one without a user holds only "System.Anonymous".
   // AuthPrivilegeNotFoundException for a privilege that isn't defined. When a user's permissions
   // could not be computed after a change, each check tries again, and throws what stops it.

   bool HasEntityPrivilege(Session* session, AuthEntity* entity, std::string const& privId);
   // For a user who has a session.
   bool HasEntityPrivilege(std::string const& user, AuthEntity* entity, std::string const& privId);
   // `index` becomes the number of checks that passed before the first that didn't. It is left
   // alone for an empty list and for a null or unrestricted session.
   bool HasEntityPrivilegeList(Session* session, CheckList const& checks, int& index);
   // On any entity.
   bool HasPrivilege(Session* session, std::string const& privId);
   // "System.View" on the root.
   bool HasRootAccess(Session* session);
   // The roles that make up the decision, ascending. Admin for an unrestricted session, Anonymous
   // for one without a user, none for a null one.
   void GetEntityRoles(Session* session, AuthEntity* entity, std::list<int>& roles);
   int PrivIdToIndex(std::string privId);

   // Changes of the application's tree

   // After these entities have got other ancestors. Their descendants need not be named.
   void NotifyEntityMove(std::list<std::string> const& entityIds);
   // After an entity has gone: deletes its entries, not those of its descendants. What the storage
   // refuses to delete is logged.
   void RemoveAssociatedACL(std::string const& entityId);

   // Entries. An entity has at most one for each user and each group, whose names are compared
   // without ASCII case here; AuthPermissionNotFoundException when it has none.
   //
   // A change is stored first, and every check that starts after its return sees it. When storing
   // fails nothing has changed; what the directory throws afterwards leaves the change standing.
   //
   // An entry whose group can't be looked up when the manager starts has no effect, not even with
   // NoAccess. The group is looked up again whenever a user's permissions are computed: at the
   // first login, and after a change that concerns the user.
   //
   // A full administrator has Admin on the root and no other entry. The entries of the last one
   // can't be created, changed or removed: AuthMinimumAdminPermissionException.

   // Refuses, in this order: an invalid entity (AuthEntityNotFoundException), an unknown principal
   // (AuthUserNotFoundException) or role (AuthRoleNotFoundException), View and Anonymous
   // (AuthSystemRoleException), a second entry (AuthAlreadyExistsException). A principal that can't
   // be looked up now is an AuthUserUnresolvedException.
   void CreateACE(AuthEntity* entity, std::string const& principal, bool isGroup, int roleId,
                  bool propagate);
   void ModifyACE(AuthEntity* entity, std::string const& principal, bool isGroup, int roleId,
                  bool propagate);
   void RemoveACE(AuthEntity* entity, std::string const& principal, bool isGroup);
   void GetACE(AuthEntity* entity, std::string principal, bool isGroup, int& roleId,
               bool& propagate);
   // By entity id; an entity's users, the newest first, come before its groups.
   void GetACEs(ACEResult& result);
   void GetACEsByRole(int roleId, ACEResult& result);
   // With `inherited` also the ancestors' propagating entries for principals that no nearer entry
   // names.
   void GetACEs(AuthEntity* entity, bool inherited, ACEResult& result);
   // Removes and reports the entries of principals that no longer exist or have another name. Holds
   // the manager's lock while it asks the directory about every one.
   void ValidateACEs(ACEResult& result);

   // Roles, changed like entries. AuthRoleNotFoundException for an unknown id,
   // AuthSystemRoleException for changing a built-in role, AuthInvalidRoleNameException for an
   // empty name. A name that is taken is only logged.

   // By id; the privileges by id too.
   void GetRoles(RoleResult& result);
   void GetRole(int id, std::string& name, bool& isSystem, std::list<std::string>& privIds);
   void CreateRole(std::string const& name, PrivSet const& privs, int& id);
   // AuthAlreadyExistsException when the id is taken.
   void CreateRoleWithId(std::string const& name, PrivSet const& privs, int id);
   // Adds the system privileges to `privs`.
   void ModifyRole(int id, std::string const& name, PrivSet& privs);
   // Removes the entries that grant it too; with `failIfUsed` they are an
   // AuthRolePermissionsExistException.
   void RemoveRole(int id, bool failIfUsed);
   // Not from Admin (AuthMinimumAdminPermissionException), nor to View or Anonymous
   // (AuthSystemRoleException), nor to the same role (AuthSameRoleException).
   void MoveRolePermissions(int fromRoleId, int toRoleId);

   // Privileges. They are the application's and are not stored.

   // In the order of their definition.
   void GetPrivileges(PrivilegeResult& result);
   void GetPrivilege(std::string privId, std::string& groupId, std::string& name);
   // Only Admin holds them at first, and checking them always takes the manager's lock. None is
   // added when one exists (AuthAlreadyExistsException) or they don't fit (std::out_of_range).
   void AddPrivileges(std::list<PrivilegeDef> const& defs);
   // Ignores unknown ones. None is removed when one is the system's (AuthSystemPrivilegeException).
   void RemovePrivileges(std::list<PrivilegeDef> const& defs);

private:
   explicit AuthorizeManager(StartupHelper& startupHelper);
   void LoadRoles();
   void LoadACEs(StartupHelper& startupHelper);
   void AddDefaultPermission();

   // All of these need the lock.
   PermissionTree* GetTree(UserData& user);
   void ComputePermissionTree(UserData& user);
   bool HasEntityPrivilegeInt(UserData& user, AuthEntity& entity, std::string const& entityId,
                              ParentChain const& chain, std::string const& privId);
   bool HasEntityPrivilegeNoCache(UserData& user, AuthEntity* entity, std::string const& privId);
   void Apply(Change& change, std::function<void()> const& store);
   void NotifyChange(Principals const& concerned, bool roleChange);
   ACE ValidateNewACE(AuthEntity& entity, std::string const& principal, bool isGroup, int roleId,
                      bool propagate, bool& unresolved);
   void AddACE(ACL& list, ACE entry);
   void RemoveACEPrivate(AuthEntity& entity, std::string const& principal, bool isGroup);
   void KeepLastFullAdmin(std::string const& principal, bool isGroup);
   void CreateRoleInt(std::string const& name, PrivSet const& privs, int id, Change& change);

   Ref<UserDirectory> const _userDirectory;
   Ref<StorageProvider> const _storageProvider;
   Ref<AppModelProvider> const _appModelProvider;
   Ref<Service::Logger> const _logger;
   std::unique_ptr<ACLMap> const _ACLs;
   std::unique_ptr<Roles> const _roleRegistry;
   Ref<UserCache> const _userCache;
};

}
