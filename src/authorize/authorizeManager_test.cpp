/*
 * Drives the authorization manager through its public calls in a made-up world of entities, users,
 * groups and storage. A test stores entries, starts the manager and logs users in, then compares
 * what they may do, the listings, the stored content, the log and the notifications. Failures and
 * races are set up through that world, by failingStep of the storage, unresolved of the directory
 * and afterChains of the model. The last stays in force until it is cleared, so tests reset it
 * before they ask for a normal answer.
 */
#include <atomic>
#include <thread>

#include "authorize/testWorld.h"

namespace Tavrik::Authorize {
namespace {

using RoleIds = std::list<int>;

constexpr int kOperator = 100;

// root - P - D - C, and root - Q. The role kOperator holds "Host.Restart".
struct Authorization : testing::Test, TestWorld {
   Authorization() {
      for (auto [id, parent] : {std::pair{"P", "root"}, {"Q", "root"}, {"D", "P"}, {"C", "D"}})
         model->Add(id, parent);
      storage->content.roles[kOperator] = "Operator";
      storage->content.links = {{kOperator, "Host.Restart"}};
   }

   void StartWith(std::vector<TestEntry> const& entries) {
      storage->Store(entries);
      EXPECT_TRUE(Start());
   }
   bool May(Ref<Session> const& session, std::string const& id,
            std::string const& privilege = "Host.Restart") {
      return manager->HasEntityPrivilege(session.Get(), At(id), privilege);
   }
   std::string Listings() {
      manager->GetRoles(sink);
      manager->GetACEs(sink);
      return sink.Take();
   }
   bool IsLogged(std::string const& text) { return log.Lines().find(text) != std::string::npos; }
};

TEST_F(Authorization, FirstStartMakesAnAdministratorOnce) {
   storage->content = {};
   for (int start = 0; start < 3; ++start) {
      // The third start can't resolve the administrator. It reports that as "admin? ", but neither
      // removes the entry nor makes another.
      if (start == 2) directory->unresolved = {"admin"};
      ASSERT_TRUE(Start());
      EXPECT_EQ(sink.Take(), start == 2 ? "admin? " : "");
      EXPECT_EQ(storage->content, (TestStorage::Content{{{1, {"root", "admin"}}}}));
      EXPECT_EQ(Listings(),
                "-5:NoAccess/0 -4:Anonymous/1 -3:View/2 -2:ReadOnly/3 -1:Admin/5 root:admin=-1+ ");
   }
}

TEST_F(Authorization, StartWithoutAnAdministrator) {
   // The default entry would be admin's on the root, where this one with ReadOnly is in its way.
   // The start gives up and leaves no manager.
   storage->Store({{"root", "admin", false, ROLE_READ_ONLY_ID}});
   auto const before = storage->content;
   EXPECT_FALSE(Start());
   EXPECT_FALSE(manager);
   EXPECT_TRUE(IsLogged("Failed to add default permission: permission already exists"));
   EXPECT_TRUE(IsLogged("[Auth] Failed to initialize: <Authorize Exception>"));

   // A storage that fails while the id is made is no reason to give up: the start succeeds and the
   // stored entries stay as they were.
   storage->failingStep = 2;
   EXPECT_TRUE(Start());
   EXPECT_TRUE(IsLogged("Failed to generate default permission id"));
   EXPECT_EQ(storage->content, before);
}

TEST_F(Authorization, StartDeletesOnlyInvalidEntries) {
   storage->Store({{"root", "alice"},
                   {"P", "alice", false, ROLE_READ_ONLY_ID},
                   {"root", "bob"},
                   {"Q", "ops", true, kOperator},
                   {"Q", "offline"}});
   storage->content.links.emplace(kOperator, "Gone.Away");
   directory->unresolved = {"offline"};
   auto const valid = storage->content;
   model->Add("invalid", "root")->isValid = false;
   // One defect each: an unknown user, an entity that isn't valid, a role 77 that doesn't exist, a
   // second entry for alice in other case, the View role, and an entity that the model lacks. They
   // are stored after the copy in valid was taken, so the comparison proves that exactly these go.
   storage->Store({{"C", "nobody\nforged"},
                   {"invalid", "bob"},
                   {"C", "bob", false, 77},
                   {"P", "ALICE", false, kOperator},
                   {"C", "carol", false, ROLE_VIEW_ID},
                   {"unknown", "bob"}});
   ASSERT_TRUE(Start());
   // Six entries go, yet the sink gets a number for five. The entry of offline is reported but
   // stays: a user who can't be resolved now may still exist.
   EXPECT_EQ(sink.Take(), "offline? nobody\nforged!1 bob!2 bob!3 ALICE!4 carol!0 ");
   EXPECT_EQ(storage->content, valid);
   EXPECT_FALSE(IsLogged("\nforged"));

   AuthorizeManager::Shutdown();
   size_t const logged = log.Lines().size();
   ASSERT_TRUE(Start());
   EXPECT_EQ(storage->content, valid);
   EXPECT_EQ(log.Lines().find("Removing invalid permission", logged), std::string::npos);
   EXPECT_TRUE(May(LogIn("bob"), "Q"));
}

TEST_F(Authorization, MovesLeaveNoOldAnswer) {
   model->Add("E", "P");
   StartWith({{"root", "admin"},
              {"P", "alice"},
              {"D", "alice", false, ROLE_NO_ACCESS_ID},
              {"C", "alice", false, ROLE_READ_ONLY_ID}});
   auto const alice = LogIn("alice"), admin = LogIn("admin");
   // ReadOnly on C gives alice View on what lies above it, and here that replaces her NoAccess on
   // D. After the move it is Q that lies above C, so D goes back to NoAccess.
   EXPECT_EQ(RolesOn(alice, "D"), RoleIds{ROLE_VIEW_ID});
   Move("C", "Q");
   EXPECT_EQ(RolesOn(alice, "D"), RoleIds{ROLE_NO_ACCESS_ID});
   EXPECT_EQ(RolesOn(alice, "Q"), RoleIds{ROLE_VIEW_ID});
   EXPECT_TRUE(May(alice, "E"));
   Move("E", "Q");
   EXPECT_FALSE(May(alice, "E"));
   EXPECT_EQ(model->notified, "alice (entries) ");
}

TEST_F(Authorization, ChainFromBeforeAMoveIsNotUsed) {
   StartWith({{"P", "alice"}});
   auto const alice = LogIn("alice");
   auto const moveOnceAsked = [&](char const* parent) {
      model->afterChains = [this, parent, isFirst = true]() mutable {
         // The temporary thread is joined at the end of the statement, so the question goes on
         // with a chain that is already out of date. The flag falls before the move starts, so a
         // call of the hook from within it starts no second one.
         if (std::exchange(isFirst, false)) std::jthread([&] { Move("C", parent); });
      };
   };
   moveOnceAsked("Q");
   int index;
   EXPECT_FALSE(manager->HasEntityPrivilegeList(alice.Get(), {{At("C"), "Host.Restart"}}, index));
   EXPECT_FALSE(May(alice, "C"));

   Move("C", "D");
   moveOnceAsked("Q");
   EXPECT_EQ(RolesOn(alice, "C"), RoleIds{});
   EXPECT_FALSE(May(alice, "C"));
}

TEST_F(Authorization, NoCheckAfterARevocationPasses) {
   StartWith({{"root", "admin"}});
   auto const alice = LogIn("alice");
   PrivSet none;
   // The change of the role comes last because it leaves the entry in place, on which another
   // CreateACE would fail.
   for (auto const& revoke : std::vector<std::function<void()>>{
           [&] { manager->RemoveACE(At("P"), "alice", false); },
           [&] { manager->RemoveACE(At("P"), "ALICE", false); },
           [&] { manager->ModifyRole(kOperator, "Operator", none); }}) {
      manager->CreateACE(At("P"), "alice", false, kOperator, true);
      std::atomic<bool> isRevoked = false;
      std::atomic<int> granted = 0;
      std::vector<std::jthread> threads;
      for (int i = 0; i < 8; ++i)
         threads.emplace_back([&, entity = i % 2 ? "C" : "D"] {
            EXPECT_TRUE(May(alice, entity));
            ++granted;
            for (int late = 0; late < 50;) {
               // Read before the question: a check that starts while revoke is still running may
               // pass, one that starts after it has returned may not. Each thread goes on until it
               // has made 50 of the late ones.
               bool const isLate = isRevoked;
               EXPECT_FALSE(May(alice, entity) && isLate);
               late += isLate;
            }
         });
      while (granted < 8) std::this_thread::yield();
      revoke();
      isRevoked = true;
   }
}

TEST_F(Authorization, FailedRecomputationLeavesNoOldRight) {
   StartWith({{"root", "admin"}, {"P", "ops", true}, {"Q", "ops", true}});
   auto const alice = LogIn("alice"), bob = LogIn("bob");
   auto const fail = [] { throw IOException(); };
   EXPECT_TRUE(May(alice, "Q") && May(bob, "Q"));
   model->afterChains = fail;
   manager->RemoveACE(At("Q"), "ops", true);
   EXPECT_TRUE(IsLogged("Failed to recalculate permissions for user session bob: IO error"));
   EXPECT_EQ(model->notified, "alice bob (entries) ");
   EXPECT_THROW(manager->HasRootAccess(alice.Get()), IOException);
   model->afterChains = nullptr;
   EXPECT_FALSE(May(alice, "Q") || May(bob, "Q"));

   model->afterChains = fail;
   EXPECT_THROW(Move("P", "Q"), IOException);
   model->afterChains = nullptr;
   // The move threw but has taken effect: P now lies below Q, so the entry on P gives the group
   // View on Q.
   EXPECT_TRUE(May(alice, "Q", kViewPrivilege) && May(bob, "Q", kViewPrivilege));

   // The notification stops at admin, before it has come to the members.
   auto const admin = LogIn("admin");
   directory->broken = {"ops"};
   EXPECT_THROW(manager->RemoveACE(At("P"), "ops", true), IOException);
   // ops is still broken, but no entry names it any more, so these questions get by without it.
   EXPECT_FALSE(May(alice, "P") || May(bob, "P"));
}

TEST_F(Authorization, UnresolvedGroupWaitsAndStopsNothing) {
   directory->unresolved = {"ops", "dev"};
   StartWith({{"root", "admin"},
              {"P", "ops", true},
              {"Q", "ops", true},
              {"C", "dev", true, kOperator},
              {"C", "alice", false, kOperator}});
   auto const admin = LogIn("admin"), alice = LogIn("alice");
   EXPECT_FALSE(May(alice, "P"));

   directory->unresolved = {"dev"};
   // A change that has nothing to do with ops. The recomputation it causes finds the group
   // resolvable, and its waiting entries begin to count.
   manager->RemoveRole(kOperator, false);
   EXPECT_EQ(model->notified, "alice (entries) ");
   EXPECT_TRUE(May(alice, "P") && May(alice, "Q"));
   EXPECT_EQ(directory->membershipTests, 1);
   EXPECT_TRUE(IsLogged("[ACL] Resolved group ops"));
}

// The directory can't resolve the group from its n-th look-up on, until the change is over.
TEST_F(Authorization, StoredDenialReachesMembersWhateverTheDirectoryCanTell) {
   StartWith({{"root", "admin"}, {"root", "alice"}});
   auto const alice = LogIn("alice");
   for (int n = 0; n < 4; ++n) {
      // With n = 1 the first look-up still succeeds and the second finds ops unresolved. A round
      // whose change makes no more than n look-ups stores the entry undisturbed.
      int left = n;
      directory->beforeLookUp = [&] {
         if (left-- == 0) directory->unresolved = {"ops"};
      };
      bool isStored = true;
      try {
         manager->CreateACE(At("P"), "ops", true, ROLE_NO_ACCESS_ID, true);
      } catch (AuthUserUnresolvedException const&) {
         isStored = false;
      }
      directory->beforeLookUp = nullptr;
      directory->unresolved = {};
      // Two entries were there before, so a third means that the denial was stored. The call and
      // the storage must tell the same story, and alice loses P exactly when it is stored.
      EXPECT_EQ(isStored, storage->content.entries.size() == 3) << n;
      EXPECT_NE(isStored, May(alice, "P")) << n;
      if (isStored) manager->RemoveACE(At("P"), "ops", true);
   }
}

// The directory then says "no" also of members.
TEST_F(Authorization, ChangesDuringAnOutageLeaveUsersTheirGroups) {
   StartWith({{"root", "admin"},
              {"root", "alice"},
              {"P", "ops", true, ROLE_NO_ACCESS_ID},
              {"C", "dev", true}});
   auto const alice = LogIn("alice"), carol = LogIn("carol");
   EXPECT_FALSE(May(alice, "P"));
   EXPECT_TRUE(May(carol, "C"));
   directory->unresolved = {"ops", "dev"};
   // The role stays the same; the change is there to force a recomputation during the outage.
   // EntryMatcher::IsMember then keeps the groups that matched before: alice her denial, carol her
   // access.
   manager->ModifyACE(At("C"), "dev", true, ROLE_ADMIN_ID, false);
   for (int isOver : {false, true}) {
      if (isOver) directory->unresolved = {};
      EXPECT_FALSE(May(alice, "P")) << isOver;
      EXPECT_TRUE(May(carol, "C")) << isOver;
   }
   // An answer that counts: a member has left.
   directory->groups["dev"] = {};
   // Another change, for the sake of the recomputation. dev resolves again, so now IsMember
   // believes the "no".
   manager->ModifyACE(At("C"), "dev", true, ROLE_ADMIN_ID, true);
   EXPECT_FALSE(May(carol, "C"));
}

TEST_F(Authorization, RightsEndWithTheLogin) {
   StartWith({{"root", "admin"}, {"P", "ops", true}, {"C", "ops", true, ROLE_NO_ACCESS_ID}});
   auto const expectNobody = [&](Ref<Session> const& session) {
      EXPECT_TRUE(May(session, "P", kAnonymousPrivilege));
      // No.Such is no known privilege. Without a login that is simply refused, whereas admin's
      // question about a removed one throws in a later test.
      EXPECT_FALSE(May(session, "P") || May(session, "P", "No.Such"));
      EXPECT_FALSE(manager->HasRootAccess(session.Get()));
      EXPECT_FALSE(manager->HasPrivilege(session.Get(), kViewPrivilege));
      EXPECT_EQ(RolesOn(session, "P"), RoleIds{ROLE_ANONYMOUS_ID});
   };
   auto const isRegistered = [&](char const* user) {
      return manager->HasEntityPrivilege(user, At("P"), "Host.Restart");
   };
   auto const first = LogIn("alice"), second = LogIn("alice"), service = LogIn("service", true);
   EXPECT_TRUE(May(first, "P") && May(service, "C") && May(nullptr, "C"));
   EXPECT_FALSE(May(first, "C"));
   EXPECT_EQ(RolesOn(service, "C"), RoleIds{ROLE_ADMIN_ID});
   // first is removed twice, and the second time must not count against the other login of alice.
   for (auto const& session : {first, first, service}) {
      manager->RemoveConnection(session.Get());
      expectNobody(session);
   }
   EXPECT_EQ(manager->GetUser(first.Get()), "");
   EXPECT_EQ(manager->GetUser(service.Get()), "service");
   EXPECT_TRUE(May(second, "P"));

   // A second login that fails has ended the first, and only once.
   auto const third = LogIn("alice");
   model->afterChains = [] { throw IOException(); };
   EXPECT_THROW(manager->AddConnection(third.Get(), "bob", nullptr, false), IOException);
   model->afterChains = nullptr;
   // alice had two logins, second and third. The failed login as bob took that down to one, and
   // closing the session must not take it to none.
   third->CloseSession();
   EXPECT_TRUE(isRegistered("alice"));

   manager->AddConnection(third.Get(), "bob", nullptr, false);
   expectNobody(third);
   EXPECT_FALSE(isRegistered("bob"));

   // A logout while a check is under way.
   auto const bob = LogIn("bob");
   // The session ends after the check has begun, so the check mustn't grant what held at its
   // start.
   model->afterChains = [&] { bob->CloseSession(); };
   int index;
   EXPECT_FALSE(manager->HasEntityPrivilegeList(bob.Get(), {{At("P"), "Host.Restart"}}, index));
   model->afterChains = nullptr;

   auto const old = manager;
   ASSERT_TRUE(Start());
   // A new manager knows no logins from before: the session has to be added again, and the old
   // manager answers no.
   expectNobody(second);
   EXPECT_TRUE(manager->AddConnection(second.Get(), "alice", nullptr, false));
   EXPECT_TRUE(May(second, "P"));
   EXPECT_FALSE(old->HasEntityPrivilege("alice", At("P"), "Host.Restart"));
}

TEST_F(Authorization, RefusedChangesChangeNothing) {
   model->Add("invalid", "root")->isValid = false;
   directory->unresolved = {"offline"};
   StartWith({{"root", "admin"}, {"P", "alice", false, kOperator}});
   auto const stored = storage->content;
   std::string const listed = Listings();
   PrivSet set;
   int id;
#define EXPECT_REFUSED(call, Error) EXPECT_THROW(manager->call, Auth##Error##Exception)
   // Where a call has several faults, the expected error fixes the order of the checks: first the
   // entity, then an unknown user, then the role, then a user who can't be resolved.
   EXPECT_REFUSED(CreateACE(At("invalid"), "nobody", false, 77, true), EntityNotFound);
   EXPECT_REFUSED(CreateACE(At("P"), "nobody", false, 77, true), UserNotFound);
   EXPECT_REFUSED(CreateACE(At("P"), "offline", false, 77, true), RoleNotFound);
   EXPECT_REFUSED(CreateACE(At("P"), "offline", false, kOperator, true), UserUnresolved);
   EXPECT_REFUSED(CreateACE(At("P"), "bob", false, ROLE_VIEW_ID, true), SystemRole);
   EXPECT_REFUSED(CreateACE(At("P"), "ALICE", false, ROLE_ADMIN_ID, true), AlreadyExists);
   // Even an addition can cost the last full administrator: an entry on another entity would count
   // against admin, as in IsLastFullAdminUser.
   EXPECT_REFUSED(CreateACE(At("P"), "admin", false, kOperator, true), MinimumAdminPermission);
   EXPECT_REFUSED(ModifyACE(At("root"), "admin", false, kOperator, true), MinimumAdminPermission);
   EXPECT_REFUSED(RemoveACE(At("root"), "admin", false), MinimumAdminPermission);
   EXPECT_REFUSED(ModifyACE(At("P"), "alice", false, ROLE_ANONYMOUS_ID, true), SystemRole);
   EXPECT_REFUSED(RemoveACE(At("P"), "alice", true), PermissionNotFound);
   EXPECT_REFUSED(CreateRole("", set, id), InvalidRoleName);
   EXPECT_REFUSED(CreateRoleWithId("", set, ROLE_ADMIN_ID), AlreadyExists);
   EXPECT_REFUSED(ModifyRole(ROLE_READ_ONLY_ID, "ReadOnly", set), SystemRole);
   EXPECT_REFUSED(RemoveRole(kOperator, true), RolePermissionsExist);
   EXPECT_REFUSED(MoveRolePermissions(kOperator, kOperator), SameRole);
   EXPECT_REFUSED(MoveRolePermissions(ROLE_ADMIN_ID, kOperator), MinimumAdminPermission);
   EXPECT_REFUSED(MoveRolePermissions(kOperator, ROLE_VIEW_ID), SystemRole);
   EXPECT_REFUSED(AddPrivileges({{"A.New", "A"}, {"Host.Move", "Host"}}), AlreadyExists);
   EXPECT_REFUSED(RemovePrivileges({{"Host.Move"}, {kReadPrivilege}}), SystemPrivilege);
   // The next id is then 100, which kOperator has.
   storage->lastId = kOperator - 1;
   EXPECT_REFUSED(CreateRole("Second", set, id), AlreadyExists);
#undef EXPECT_REFUSED
   try {
      manager->CreateACE(At("P"), "bob", false, 77, true);
      ADD_FAILURE();
   } catch (AuthRoleNotFoundException const& error) {
      EXPECT_EQ(error.GetRoleId(), 77);
      EXPECT_STREQ(error.what(), "Authorize Exception");
   }
   EXPECT_EQ(storage->content, stored);
   EXPECT_EQ(Listings(), listed);
}

// Each call of the storage fails in turn, until the change gets through.
TEST_F(Authorization, MemoryAndStorageAgreeWhateverFails) {
   storage->Store(
      {{"root", "admin"}, {"P", "alice", false, kOperator}, {"Q", "ops", true, kOperator}});
   auto const stored = storage->content;
   PrivSet set;
   set.set(5);
   int id;
   std::map<std::string, std::function<void()>> const changes{
      {"CreateACE", [&] { manager->CreateACE(At("D"), "alice", false, ROLE_NO_ACCESS_ID, true); }},
      {"ModifyACE", [&] { manager->ModifyACE(At("P"), "ALICE", false, kOperator, false); }},
      {"RemoveACE", [&] { manager->RemoveACE(At("P"), "alice", false); }},
      {"CreateRole", [&] { manager->CreateRole("New", set, id); }},
      {"CreateRoleWithId", [&] { manager->CreateRoleWithId("New", set, 200); }},
      {"ModifyRole", [&] { manager->ModifyRole(kOperator, "Renamed", set); }},
      {"RemoveRole", [&] { manager->RemoveRole(kOperator, false); }},
      {"MoveRolePermissions", [&] { manager->MoveRolePermissions(kOperator, ROLE_READ_ONLY_ID); }}};
   for (auto const& [name, change] : changes) {
      for (auto failure : {TestStorage::Failure::Refusal, TestStorage::Failure::Error}) {
         SCOPED_TRACE(name);
         storage->content = stored;
         storage->failure = failure;
         ASSERT_TRUE(Start());
         auto const alice = LogIn("alice");
         std::string const listed = Listings();
         model->notified.clear();
         for (int step = 1;; ++step) {
            storage->failingStep = step;
            try {
               change();
               break;
            } catch (AuthStorageException const&) {
            } catch (IOException const&) {
            }
            ASSERT_FALSE(storage->IsOpen());
            ASSERT_EQ(storage->content, stored);
            ASSERT_EQ(Listings(), listed);
            ASSERT_EQ(model->notified, "");
            ASSERT_TRUE(May(alice, "C"));
         }
         // Still positive means that the step lay beyond the last call. Otherwise a call has
         // failed and the change has reported success. The exchange also ends the failures before
         // the restart.
         EXPECT_GT(std::exchange(storage->failingStep, 0), 0) << "a failure went unnoticed";
         std::string const changed = Listings();
         EXPECT_NE(changed, listed);
         // The restart reads everything back from the storage, so equal listings mean that memory
         // and storage agree on the change.
         ASSERT_TRUE(Start());
         EXPECT_EQ(Listings(), changed);
      }
   }
}

TEST_F(Authorization, EntriesOfARemovedEntityGoWhateverTheStorageSays) {
   StartWith({{"root", "admin"}, {"P", "alice"}, {"P", "dev", true}});
   auto const alice = LogIn("alice");
   storage->failingStep = 2;
   manager->RemoveAssociatedACL("P");
   EXPECT_TRUE(IsLogged("Failed to delete permission 2 from removed entity"));
   // The failure with permission 2 stops neither the deletion of permission 3 nor the loss of
   // alice's right.
   EXPECT_FALSE(storage->content.entries.contains(3));
   EXPECT_FALSE(May(alice, "P"));
}

TEST_F(Authorization, RemovedPrivilegeDoesNotComeBack) {
   // 1020 privileges in the model leave no free index, so one more throws, and the listing shows
   // that nothing came of it.
   while (model->privileges.size() < 1020)
      model->privileges.push_back({"Many." + std::to_string(model->privileges.size()), "Many"});
   StartWith({{"root", "admin"}, {"P", "alice", false, kOperator}});
   auto const alice = LogIn("alice"), admin = LogIn("admin");
   std::string const listed = Listings();
   EXPECT_THROW(manager->AddPrivileges({{"Late.One", "Late"}}), std::out_of_range);
   EXPECT_EQ(Listings(), listed);

   int const index = manager->PrivIdToIndex("Host.Restart");
   manager->RemovePrivileges({{"Host.Restart"}});
   // Late.One gets the index that has become free, on which the role once held Host.Restart. alice
   // must not get the new privilege by that. Naming it twice in one call adds it once.
   manager->AddPrivileges({{"Late.One", "Late"}, {"Late.One", "Late"}});
   EXPECT_EQ(manager->PrivIdToIndex("Late.One"), index);
   EXPECT_EQ(model->notified, "admin alice (roles) admin alice (roles) ");
   EXPECT_TRUE(May(admin, "P", "Late.One"));
   EXPECT_FALSE(May(alice, "P", "Late.One"));
   EXPECT_THROW(May(admin, "P", "Host.Restart"), AuthPrivilegeNotFoundException);
   manager->GetPrivileges(sink);
   EXPECT_TRUE(sink.text.starts_with("System/Anonymous System/View System/Read Host/Move "));
   EXPECT_TRUE(sink.text.ends_with(" Many/1019 Late/One "));

   manager->RemoveRole(kOperator, false);
   EXPECT_TRUE(storage->content.links.empty());
}

// Its link is still stored, and nobody holds it by that.
TEST_F(Authorization, PrivilegeThatIsAddedLaterCanBeGrantedAgainAfterARestart) {
   StartWith({{"root", "admin"}, {"P", "alice", false, kOperator}});
   // From the second round on the link is in the storage before ModifyRole comes to grant it. The
   // grant must work all the same, and not before it is made.
   for (int start = 0; start < 3; ++start) {
      ASSERT_TRUE(Start());
      manager->AddPrivileges({{"Late.One", "Late"}});
      auto const alice = LogIn("alice");
      EXPECT_FALSE(May(alice, "P", "Late.One"));
      PrivSet set = SetOf({"Late.One"});
      manager->ModifyRole(kOperator, "Operator", set);
      EXPECT_TRUE(May(alice, "P", "Late.One"));
   }
   PrivSet none;
   manager->ModifyRole(kOperator, "Operator", none);
   EXPECT_TRUE(storage->content.links.empty());
}

TEST_F(Authorization, InheritedEntriesAreThoseThatNoNearerOneHides) {
   model->entities["C"]->secondParent = "Q";
   StartWith({{"root", "admin"},
              {"C", "dev", true},
              {"C", "alice"},
              {"D", "ALICE"},
              {"D", "ops", true, kOperator, false},
              {"P", "ops", true},
              {"P", "bob"},
              {"Q", "bob", false, kOperator},
              {"Q", "alice"}});
   // C lies below both D and Q. Its own alice hides ALICE on D and alice on Q. ops on D doesn't
   // propagate, so it isn't listed, but it still hides ops on P. bob appears twice because P and Q
   // lie on different ways up, where neither is nearer.
   manager->GetACEs(At("C"), true, sink);
   EXPECT_EQ(sink.Take(), "C:alice=-1+ C:@dev=-1+ P:bob=-1+ root:admin=-1+ Q:bob=100+ ");
   model->entities["D"]->isValid = false;
   manager->GetACEsByRole(kOperator, sink);
   EXPECT_EQ(sink.Take(), "Q:bob=100+ ");
}

TEST_F(Authorization, ValidationRemovesOnlyWhatIsCertainlyGone) {
   StartWith({{"root", "admin"},
              {"C", "bob"},
              {"C", "bob", true},
              {"D", "bob"},
              {"P", "bob"},
              {"P", "carol"},
              {"Q", "bob"}});
   // bob and admin are gone from the directory now, and of carol it can't tell. Of seven entries
   // the two that the sink names are removed; admin's on the root stays although the user is gone,
   // because it is the last that gives full access.
   directory->users = {"alice"};
   directory->unresolved = {"carol"};
   model->entities.erase("D");
   manager->ValidateACEs(sink);
   EXPECT_EQ(sink.Take(), "C:bob=-1+ Q:bob=-1+ ");
   EXPECT_EQ(storage->content.entries.size(), 5u);
   for (char const* line : {"Bad user bob, removing", "Unknown entity D while validating",
                            "Failed to conclusively determine user carol",
                            "would remove minimum administrator access"})
      EXPECT_TRUE(IsLogged(line)) << line;
}

struct AuthorizationLimits : Authorization {
   void ExpectBoundedCache(int entities) {
      StartWith({{"root", "admin"}});
      auto const admin = LogIn("admin");
      for (int i = 0; i < entities; ++i) {
         model->Add(std::to_string(i), "root");
         ASSERT_TRUE(May(admin, std::to_string(i)));
      }
      // Without a parent an entity gets no decision, so only the cached ones pass.
      for (auto const& [id, entity] : model->entities) entity->parent.clear();
      int cached = 0;
      for (int i = 0; i < entities; ++i) cached += May(admin, std::to_string(i));
      // With 1500 entities 476 answers have had to go. The exact number also shows that the cache
      // drops no more than it must.
      EXPECT_EQ(cached, 1024);
   }

   void ExpectNothingLeftOf(int logins) {
      log.logger->SetLevel(Service::Logger::error);
      StartWith({{"root", "admin"}, {"P", "ops", true}});
      auto const countObjects = [] {
         std::string scores;
         ObjectImpl::GetScores(scores);
         // 13 is the length of the label, which leaves the number that follows it.
         return std::stoi(scores.substr(scores.find("Total count: ") + 13));
      };
      LogIn("alice");
      // Counted after a first login, so that what it creates for good isn't held against the
      // others.
      int const before = countObjects();
      // The session is a temporary and ends with the statement. Half the logins are alice's, the
      // others each have a user name of their own.
      for (int i = 0; i < logins; ++i) May(LogIn(i % 2 ? "alice" : std::to_string(i)), "C");
      EXPECT_EQ(countObjects(), before);
   }
};
using SoakAuthorizationLimits = AuthorizationLimits;

TEST_F(AuthorizationLimits, NeitherQuestionsNorLoginsPileUp) {
   ExpectBoundedCache(1500);
   ExpectNothingLeftOf(100);
}

// The same with a hundred thousand of each. The suite's own name lets a filter run or skip it
// apart from the quick one.
TEST_F(SoakAuthorizationLimits, NeitherQuestionsNorLoginsPileUp) {
   ExpectBoundedCache(100'000);
   ExpectNothingLeftOf(100'000);
}

}
}
