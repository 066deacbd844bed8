#pragma once

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include <tavrik/authorize/authorizeManager.h>
#include <tavrik/stringUtil.h>

#include "app/service/testApp.h"
#include "app/session/testSession.h"
#include "main/lib/installedApp.h"
#include "main/logger/capturedLog.h"

// For tests: all that a manager needs, in memory.
namespace Tavrik::Authorize {

using Names = std::set<std::string>;
using Ids = std::list<std::string>;

// The process's application, with empty settings and this logger.
inline void ResetTestApp(Ref<Service::Logger> const& logger) {
   // Installed once for the process; later calls only swap settings and logger. An application of
   // another type makes the cast below throw.
   if (!Service::InstalledApp()) Service::InstallApp(new Service::TestApp);
   auto& app = dynamic_cast<Service::TestApp&>(*Service::InstalledApp());
   Service::CreateScratchConfig(app.config);
   app.logger = logger;
   Service::SetDefaultLogger(logger.Get());
}

// The id isn't here, as it is the key in Content. By default an entry gives a user Admin and
// propagates.
struct TestEntry {
   bool operator==(TestEntry const&) const = default;

   std::string entity, principal;
   bool isGroup = false;
   int role = ROLE_ADMIN_ID;
   bool propagate = true;
};

// Refuses what a database with keys would refuse.
class TestStorage : public ObjectImpl, public virtual StorageProvider {
public:
   // Everything stored, in one value: a transaction copies it whole, and a test can compare it
   // with an earlier copy.
   struct Content {
      bool operator==(Content const&) const = default;

      std::map<int, TestEntry> entries;
      std::map<int, std::string> roles;
      // Role id and privilege id.
      std::set<std::pair<int, std::string>> links;
   };
   // Refusal makes a call return false, Error makes it throw IOException. Beginning and committing
   // have no result, so they throw in both cases.
   enum class Failure { Refusal, Error };

   // Goes around transactions and failures. In a new storage, two entries get the ids 1 and 2.
   void Store(std::vector<TestEntry> const& entries) {
      for (auto const& entry : entries) content.entries[++lastId] = entry;
   }

   void BeginTransaction() override {
      EXPECT_FALSE(_open);
      // Before the copy is made, so a failed beginning leaves no transaction open.
      Step();
      _open = content;
   }
   void CommitTransaction() override {
      // Closes the transaction before the step that may throw. After a failed commit the content
      // is the old one, and a rollback would find nothing open.
      Content changed = *std::exchange(_open, std::nullopt);
      Step();
      content = std::move(changed);
   }
   // The copy is dropped. Without an open transaction the test fails.
   void RollbackTransaction() override { EXPECT_TRUE(std::exchange(_open, std::nullopt)); }
   bool NewRoleId(int& id) override { return NewACEId(id); }
   // Roles and entries share one counter, which isn't turned back by a rollback or a refusal.
   bool NewACEId(int& id) override { return id = ++lastId, Accepts(); }
   void ReadRoles(RefList<RoleData>& roles) override {
      // Reads what is committed, as do the other reads: writes of the open transaction don't show.
      for (auto const& [id, name] : content.roles) roles.push_back(MakeRef<RoleData>(id, name));
   }
   bool InsertRole(RoleData* role) override {
      // False for an id that is taken. Like all writes, it needs an open transaction.
      return Accepts() && _open->roles.emplace(role->GetId(), role->GetName()).second;
   }
   bool UpdateRole(RoleData* role) override {
      // False for an unknown id, without counting a step; otherwise the insertion counts the one
      // step. If that is refused, the old record is already gone from the copy, so the transaction
      // has to be rolled back.
      return _open->roles.erase(role->GetId()) && InsertRole(role);
   }
   bool DeleteRole(int id) override { return Accepts() && _open->roles.erase(id); }
   void ReadRolePrivileges(int roleId, Ids& privIds) override {
      for (auto const& [role, privilege] : content.links)
         if (role == roleId) privIds.push_back(privilege);
   }
   bool InsertRolePrivilege(int roleId, std::string const& privId) override {
      return Accepts() && _open->links.emplace(roleId, privId).second;
   }
   bool DeleteRolePrivilege(int roleId, std::string const& privId) override {
      return Accepts() && _open->links.erase({roleId, privId});
   }
   void ReadACEs(RefList<ACEData>& aces) override {
      for (auto const& [id, e] : content.entries)
         aces.push_back(
            MakeRef<ACEData>(id, e.entity, e.principal, e.isGroup, e.role, e.propagate));
   }
   bool InsertACE(ACEData* ace) override {
      TestEntry const entry{ace->GetEntityId(), ace->GetPrincipal(), ace->IsGroup(),
                            ace->GetRoleId(), ace->GetPropagate()};
      return Accepts() && _open->entries.emplace(ace->GetId(), entry).second;
   }
   bool UpdateACE(ACEData* ace) override {
      // Replaces the entry in the same way as UpdateRole does a role.
      return _open->entries.erase(ace->GetId()) && InsertACE(ace);
   }
   bool DeleteACE(int id) override { return Accepts() && _open->entries.erase(id); }

   bool IsOpen() const { return _open.has_value(); }

   Content content;
   int lastId = 0;
   // With 2, the first call succeeds and the second fails. The initial 0 goes straight to -1, so
   // nothing fails.
   int failingStep = 0;  // counts down; the call that brings it to 0 fails
   Failure failure = Failure::Refusal;

private:
   void Step() {
      if (--failingStep == 0) throw IOException();
   }
   bool Accepts() {
      // In this mode the step itself throws, so true is returned whenever it comes back.
      if (failure == Failure::Error) return Step(), true;
      return --failingStep != 0;
   }

   // The working copy; empty outside a transaction.
   std::optional<Content> _open;
};

// Parents are ids, looked up in the model when a path is asked for, so changing the field is
// enough to move an entity.
struct TestEntity : ObjectImpl, virtual AuthEntity {
   explicit TestEntity(std::string id, std::string parent = "") : id(id), parent(parent) {}

   std::string GetId() override { return id; }
   bool IsValid() override { return isValid; }
   bool IsIndependent() override { return isIndependent; }

   std::string id, parent, secondParent;
   bool isValid = true;
   bool isIndependent = true;
};

struct TestModel : ObjectImpl, virtual AppModelProvider {
   // The root is there from the start, as GetRootEntity requires it.
   TestModel() { Add("root", ""); }

   TestEntity* Add(std::string const& id, std::string const& parent) {
      // Replaces an entity that has this id. The map owns the new one, so the pointer lasts as
      // long as it stays there.
      return (entities[id] = MakeRef<TestEntity>(id, parent)).Get();
   }
   Ids PathFrom(std::string id) const {
      Ids path;
      // Starts with the id itself and ends at the first one unknown, such as the root's empty
      // parent: "a" below "root" gives a, root. Parents must not form a circle.
      for (; entities.contains(id); id = entities.at(id)->parent) path.push_back(id);
      return path;
   }

   void GetPrivilegeDefs(std::list<PrivilegeDef>& defs) override { defs = privileges; }
   bool LookupEntity(std::string id, Ref<AuthEntity>& entity) override {
      if (entities.contains(id)) entity = entities.at(id);
      return entities.contains(id);
   }
   void GetRootEntity(Ref<AuthEntity>& root) override { root = entities.at("root"); }
   void GetParentChain(Ids const& ids, int option,
                       std::map<std::string, ParentChain>& chains) override {
      for (auto const& id : ids) {
         // An unknown entity gets no chain at all, rather than an empty one.
         if (!entities.contains(id)) continue;
         TestEntity const& entity = *entities.at(id);
         // The chains start at the parents, not at the entity. The second stays empty unless the
         // option asks for it.
         chains[id] = {PathFrom(entity.parent), PathFrom(option ? entity.secondParent : "")};
      }
      // Lets a test change things after the chains have been read but before the caller uses them.
      if (afterChains) afterChains();
   }
   void NotifyEffectiveRoleChanges(Names const& users, bool roleChange) override {
      // For alice and bob and a change of roles this adds "alice bob (roles) ".
      for (auto const& user : users) notified += user + " ";
      notified += roleChange ? "(roles) " : "(entries) ";
   }

   RefMap<std::string, TestEntity> entities;
   // They come after the three system privileges and so get the indexes 4 and 5.
   std::list<PrivilegeDef> privileges{{"Host.Restart", "Host"}, {"Host.Move", "Host", true}};
   std::function<void()> afterChains;
   std::string notified;
};

// Users' names are equal in any case.
struct TestDirectory : ObjectImpl, virtual UserDirectory {
   struct Info : ObjectImpl, virtual UserInfo {
      explicit Info(std::string name) : name(name) {}
      std::string GetName() override { return name; }
      std::string GetFullName() override { return name; }
      bool IsGroupData() override { return true; }
      std::string name;
   };

   void Authenticate(std::string&, char const*, Ref<System::AuthTokenHelper>&) override {}
   void GetDefaultPrincipal(std::string& name, bool& isGroup) override {
      name = "admin";
      isGroup = false;
   }
   std::string NormalizeUserName(std::string const& name, bool isGroup) override {
      Ref<UserInfo> info;
      // Called for its exceptions; the name goes back in the case in which it came.
      GetUserInfo(name, isGroup, info);
      return name;
   }
   std::string GetUserFullName(std::string const&, bool) override { return ""; }
   std::string GetUserFullName(System::AuthTokenHelper*) override { return ""; }
   void GetUserInfo(std::string const& name, bool isGroup, Ref<UserInfo>& out) override {
      // The hook runs first, so it can still decide how this very lookup ends.
      if (beforeLookUp) beforeLookUp();
      if (broken.contains(name)) throw IOException();
      if (unresolved.contains(name)) throw AuthUserUnresolvedException(name, isGroup);
      // Users are found in any case, groups only as written: "ALICE" is known, "OPS" is not.
      if (isGroup ? !groups.contains(name) : !users.contains(StringUtil::ToLower(name)))
         throw AuthUserNotFoundException(name, isGroup);
      out = MakeRef<Info>(name);
   }
   bool IsUserEqual(std::string const& a, std::string const& b) override {
      return StringUtil::ToLower(a) == StringUtil::ToLower(b);
   }
   bool IsGroupMember(UserInfo* group, std::string const& user, System::AuthTokenHelper*) override {
      // Counted whatever the answer, so a test can see whether memberships were asked for again.
      ++membershipTests;
      // An unresolved group has no members. The user's name has to match in case here.
      return !unresolved.contains(group->GetName()) && groups.at(group->GetName()).contains(user);
   }

   Names users{"admin", "alice", "bob", "carol"};
   // The group "bob" has the name of a user who isn't in it, which brings out any mix-up of the
   // two kinds.
   std::map<std::string, Names> groups{
      {"ops", {"alice", "bob"}}, {"dev", {"bob", "carol"}}, {"bob", {"admin", "carol"}}};
   Names unresolved, broken;
   std::function<void()> beforeLookUp;
   int membershipTests = 0;
};

// Writes down what it is told.
struct TestSink : StartupHelper, ACEResult, RoleResult, PrivilegeResult {
   void ReportUnresolvedPrincipal(std::string const& principal, bool) override {
      text += principal + "? ";
   }
   void ReportInvalidACE(std::string, std::string principal, bool, int, int reason) override {
      text += principal + "!" + std::to_string(reason) + " ";
   }
   void Add(int, AuthEntity* entity, std::string principal, bool isGroup, int roleId,
            bool propagate) override {
      // Group ops with role 7 on root, propagating, reads "root:@ops=7+ ".
      text += entity->GetId() + (isGroup ? ":@" : ":") + principal + "=" + std::to_string(roleId) +
              (propagate ? "+ " : " ");
   }
   void Add(int roleId, std::string const& name, bool, Ids& privIds) override {
      // Gives the number of privileges, not their ids: "7:Editor/4 ".
      text += std::to_string(roleId) + ":" + name + "/" + std::to_string(privIds.size()) + " ";
   }
   void Add(std::string const&, bool, std::string const& group, std::string const& name) override {
      text += group + "/" + name + " ";
   }
   // Empties the text as well, so the next check sees only what came after this one.
   std::string Take() { return std::exchange(text, ""); }

   std::string text;
};

struct TestWorld {
   TestWorld() { ResetTestApp(log.logger); }
   // Runs before the members are destroyed, so the manager is shut down while storage, model and
   // directory still exist.
   ~TestWorld() { AuthorizeManager::Shutdown(); }

   // Init finds whatever the test has put into storage, model and directory by now. The helpers
   // below that use the manager need this call first.
   bool Start() {
      bool const isStarted = AuthorizeManager::Init(directory.Get(), storage.Get(), model.Get(),
                                                    log.logger.Get(), sink);
      AuthorizeManager::GetInstance(manager);
      return isStarted;
   }
   Ref<Session> LogIn(std::string const& user, bool unrestricted = false) {
      Ref<Session> session = MakeRef<TestSession>();
      manager->AddConnection(session.Get(), user, nullptr, unrestricted);
      return session;
   }
   AuthEntity* At(std::string const& id) { return model->entities.at(id).Get(); }
   PrivSet SetOf(Names const& privIds) {
      PrivSet set;
      for (auto const& id : privIds) set.set(manager->PrivIdToIndex(id));
      return set;
   }
   std::list<int> RolesOn(Ref<Session> const& session, std::string const& id) {
      // Not empty at the start: a 77 in the result shows that the call didn't replace the list.
      std::list<int> roles{77};
      manager->GetEntityRoles(session.Get(), At(id), roles);
      return roles;
   }
   void Move(std::string const& id, std::string const& parent) {
      // The model changes first, so that a manager that asks for the chains on being told gets the
      // new ones.
      model->entities.at(id)->parent = parent;
      manager->NotifyEntityMove({id});
   }

   Service::CapturedLog log;
   Ref<TestStorage> storage = MakeRef<TestStorage>();
   Ref<TestModel> model = MakeRef<TestModel>();
   Ref<TestDirectory> directory = MakeRef<TestDirectory>();
   TestSink sink;
   Ref<AuthorizeManager> manager;
};

}
