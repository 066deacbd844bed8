// Random changes, and after each the manager's answers beside those of a model that caches nothing.

#include <random>

#include "authorize/testWorld.h"

namespace Tavrik::Authorize {
namespace {

Names const kSystem{kAnonymousPrivilege, kViewPrivilege, kReadPrivilege};
Names const kPrivileges{"Host.Restart", "Host.Move", "Late.One", "Late.Two"};

// One user's answers, worked out from nothing but the entries, the roles and the tree.
class NaiveUser {
public:
   using RoleIds = std::set<int>;

   NaiveUser(std::string const& user, std::vector<TestEntry> const& entries,
             std::map<int, Names> const& roles, TestWorld const& world)
      : _roles(roles), _model(*world.model) {
      // On one entity the user's own entry wins over those of groups, whose roles add up. Groups
      // therefore go into _tree first, and own entries are laid over them.
      std::map<std::string, TestEntry> own;
      for (TestEntry const& entry : entries) {
         if (!entry.isGroup && entry.principal == user) own[entry.entity] = entry;
         if (!entry.isGroup || !world.directory->groups.at(entry.principal).contains(user))
            continue;
         _tree[entry.entity].direct.insert(entry.role);
         if (entry.propagate) _tree[entry.entity].below.insert(entry.role);
      }
      for (auto const& [id, entry] : own) {
         // An own entry that does not propagate leaves what groups pass down. With role 7 from a
         // propagating group entry and role 8 from such an own one, direct is {8} and below is
         // {7}.
         _tree[id].direct = {entry.role};
         if (entry.propagate) _tree[id].below = {entry.role};
      }
      // Walks a copy, because OpenTheWayTo adds view entries to _tree, and those must not open
      // ways of their own.
      for (auto const& [id, unused] : std::map(_tree)) OpenTheWayTo(id);
   }

   RoleIds RolesOn(TestEntity const& entity) const {
      return Decide(entity.id, entity.secondParent);
   }
   bool May(TestEntity const& entity, std::string const& privilege, bool isDependent) const {
      // A dependent privilege has to be granted on the parent as well, unless the entity is
      // independent or has no parent. The parent is decided with this entity's second parent, as
      // in GetAccessForParent.
      if (isDependent && !entity.isIndependent && !entity.parent.empty() &&
          !Grants(Decide(entity.parent, entity.secondParent), privilege))
         return false;
      return privilege == kAnonymousPrivilege || Grants(RolesOn(entity), privilege);
   }
   bool MayAnywhere(std::string const& privilege) const {
      for (auto const& [id, entry] : _tree)
         if (Grants(entry.direct, privilege) || Grants(entry.below, privilege)) return true;
      return privilege == kAnonymousPrivilege;
   }

private:
   struct Entry {
      RoleIds direct, below;
   };

   bool Grants(RoleIds const& ids, std::string const& privilege) const {
      return std::ranges::any_of(ids, [&](int id) { return _roles.at(id).contains(privilege); });
   }
   // kAnonymousPrivilege stands for any privilege at all: ROLE_NO_ACCESS_ID is the only role here
   // that lacks it, as ChangeRole starts its sets from kSystem.
   bool GrantsAny(RoleIds const& ids) const { return Grants(ids, kAnonymousPrivilege); }
   Ids AncestorsOf(std::string const& id) const {
      return _model.PathFrom(_model.entities.at(id)->parent);
   }

   void OpenTheWayTo(std::string const& id) {
      if (!GrantsAny(_tree[id].direct) && !GrantsAny(_tree[id].below)) return;
      Ids const ancestors = AncestorsOf(id);
      // upToDenied is the part of passed that ends with the last entry granting nothing. Take
      // ancestors c, b, a, nearest first. If b denies and a propagates, marked is {c, b}, since b
      // would hide what a passes down; without an entry on b it is empty. If only a has an entry,
      // which grants on a alone, passed is marked, again {c, b}. With no granting ancestor the
      // whole path is.
      Ids passed, upToDenied, marked = ancestors;
      for (auto const& ancestor : ancestors) {
         auto const entry = _tree.find(ancestor);
         if (entry != _tree.end() && GrantsAny(entry->second.below)) {
            marked = upToDenied;
            break;
         }
         if (entry != _tree.end() && GrantsAny(entry->second.direct)) {
            marked = upToDenied.empty() ? passed : upToDenied;
            break;
         }
         passed.push_back(ancestor);
         if (entry != _tree.end()) upToDenied = passed;
      }
      for (auto const& ancestor : marked) _tree[ancestor] = {{ROLE_VIEW_ID}, {}};
      // Concerns an entity that grants only below, such as an own, non-propagating
      // ROLE_NO_ACCESS_ID over a group's propagating role. It becomes visible itself if it has no
      // ancestors or the way had to be opened; otherwise the refusal stands.
      if (!GrantsAny(_tree[id].direct) && (ancestors.empty() || !marked.empty()))
         _tree[id].direct = {ROLE_VIEW_ID};
   }

   RoleIds Decide(std::string const& id, std::string const& secondParent) const {
      // An entry on the entity settles it, even one without privileges. Otherwise the nearest
      // entry on each of the two parent paths gives its below roles, and the sets are joined.
      if (_tree.contains(id)) return _tree.at(id).direct;
      RoleIds ids;
      if (AncestorsOf(id).empty()) return ids;
      for (Ids const& ancestors : {AncestorsOf(id), _model.PathFrom(secondParent)}) {
         auto const nearest =
            std::ranges::find_if(ancestors, [&](auto const& a) { return _tree.contains(a); });
         if (nearest != ancestors.end()) ids.merge(RoleIds(_tree.at(*nearest).below));
      }
      return ids;
   }

   // References to the test's own state, so a NaiveUser is good only until the next step; Compare
   // builds new ones each time.
   std::map<int, Names> const& _roles;
   TestModel const& _model;
   std::map<std::string, Entry> _tree;
};

class Comparison : public TestWorld {
public:
   Comparison(unsigned seed, int maxEntityCache) : _random(seed) {
      log.logger->SetLevel(Service::Logger::error);
      Ref<Service::Config::View> settings;
      Service::GetApp()->GetConfig()->GetMainView(settings);
      settings->Set("tavrik/authorize/maxEntityCache", maxEntityCache);
      // Without room for new indexes, so that freed ones are used again.
      for (int i = 0; i < 1016 && seed % 4 == 0; ++i)
         model->privileges.push_back({"Filler." + std::to_string(i), "Filler"});
      while (model->entities.size() < 12) AddEntity();
      Start();
   }

   void Step() {
      switch (Below(14)) {
         case 0:
         case 1:
         case 2:
         case 3:
         case 4:
            return ChangeEntry();
         case 5:
         case 6:
            return ChangeRole();
         case 7:
            return ChangePrivilege();
         case 8:
            return ReplaceEntity();
         case 9:
         case 10:
            return LogInOrOut();
         default:
            return MoveEntity();
      }
   }

   void Compare() {
      // A list, because the questions keep pointers to its elements while more are added.
      std::list<NaiveUser> naive;
      std::vector<std::function<void()>> questions;
      for (auto const& [user, session] : _sessions) {
         NaiveUser const* const expected = &naive.emplace_back(user, _entries, _roles, *this);
         for (auto const& [id, entity] : model->entities)
            questions.push_back([&, expected] { CompareOn(*entity, user, session, *expected); });
         questions.push_back([&, expected] { CompareUser(session.Get(), *expected); });
      }
      // Each question is asked twice, in a new order, so that an answer may come from a cache as
      // well as fill it.
      for (int round = 0; round < 2; ++round) {
         std::ranges::shuffle(questions, _random);
         for (auto const& ask : questions) ask();
      }
   }

private:
   // The limit must not be 0, so Any needs a container with something in it.
   size_t Below(size_t limit) { return _random() % limit; }
   template <class Container>
   Container::value_type Any(Container const& all) {
      return *std::next(all.begin(), Below(all.size()));
   }
   // The administrator's role holds every defined privilege, so its set doubles as the list of
   // them.
   Names& Defined() { return _roles[ROLE_ADMIN_ID]; }
   int AnyGrantableRole() {
      int const id = Any(_roles).first;
      return id == ROLE_VIEW_ID || id == ROLE_ANONYMOUS_ID ? ROLE_NO_ACCESS_ID : id;
   }
   static bool IsDependent(std::string const& id) { return id == "Host.Move" || id == "Late.Two"; }
   bool Expects(NaiveUser const& naive, TestEntity const& entity, std::string const& privilege) {
      return naive.May(entity, privilege, IsDependent(privilege));
   }

   void CompareOn(TestEntity& entity, std::string const& user, Ref<Session> const& session,
                  NaiveUser const& naive) {
      std::string const privilege = Any(Defined());
      bool const expected = Expects(naive, entity, privilege);
      auto const roles = naive.RolesOn(entity);
      // Asks for the roles, then by user name, then by session, starting at a random place in that
      // cycle, so that each of the three can come first. With first at 1 the order is session,
      // roles, name.
      for (size_t first = Below(3), i = 0; i < 3; ++i) {
         if (i == first)
            EXPECT_EQ(RolesOn(session, entity.id), std::list(roles.begin(), roles.end()))
               << user << " on " << entity.id;
         else
            EXPECT_EQ(i == (first + 1) % 3
                         ? manager->HasEntityPrivilege(user, &entity, privilege)
                         : manager->HasEntityPrivilege(session.Get(), &entity, privilege),
                      expected)
               << user << ", " << privilege << " on " << entity.id;
      }
   }

   void CompareUser(Session* session, NaiveUser const& naive) {
      EXPECT_EQ(manager->HasRootAccess(session),
                Expects(naive, *model->entities["root"], kViewPrivilege));
      for (auto const& privilege : Defined())
         EXPECT_EQ(manager->HasPrivilege(session, privilege), naive.MayAnywhere(privilege));
      if (std::string const gone = Any(kPrivileges); !Defined().contains(gone)) {
         EXPECT_THROW(manager->HasEntityPrivilege(session, At("root"), gone),
                      AuthPrivilegeNotFoundException);
      }

      AuthorizeManager::CheckList checks;
      int passing = 0, index = -1;
      for (int i = 0; i < 4; ++i) {
         Ref<TestEntity> const entity = Any(model->entities).second;
         checks.emplace_back(entity, Any(Below(2) ? kSystem : Defined()));
         // Counts the checks before the first failure: with yes, yes, no, yes it stays at 2, which
         // is also the index that the manager must report. If all four pass, both are 4.
         passing += passing == i && Expects(naive, *entity, checks.back().second);
      }
      EXPECT_EQ(manager->HasEntityPrivilegeList(session, checks, index), passing == 4);
      EXPECT_EQ(index, passing);
   }

   bool IsLastFullAdmin(TestEntry const& candidate) {
      // Full administrators have ROLE_ADMIN_ID on the root and no entry elsewhere. Of two on the
      // root, one of whom also has an entry on another entity, the other is the last, and a change
      // to that principal's entries has to be refused, whatever the new role.
      std::set<std::pair<std::string, bool>> admins;
      for (auto const& e : _entries)
         if (e.entity == "root" && e.role == ROLE_ADMIN_ID) admins.emplace(e.principal, e.isGroup);
      for (auto const& e : _entries)
         if (e.entity != "root") admins.erase({e.principal, e.isGroup});
      return admins == decltype(admins){{candidate.principal, candidate.isGroup}};
   }

   void ChangeEntry() {
      bool const isGroup = Below(2);
      TestEntry e{Any(model->entities).first,
                  isGroup ? Any(directory->groups).first : Any(directory->users), isGroup};
      if (Below(25) < _entries.size()) e = Any(_entries);
      e.role = AnyGrantableRole();
      e.propagate = Below(3);
      auto const present = std::ranges::find_if(_entries, [&](auto const& other) {
         return other.entity == e.entity && other.principal == e.principal &&
                other.isGroup == e.isGroup;
      });
      // Existing entries are addressed in capitals, yet _entries keeps the first spelling, so
      // ExpectStored also checks that storage does.
      std::string const inCapitals = StringUtil::ToUpper(e.principal);
      bool const isProtected = IsLastFullAdmin(e);
      try {
         if (present == _entries.end()) {
            manager->CreateACE(At(e.entity), e.principal, e.isGroup, e.role, e.propagate);
            _entries.push_back(e);
         } else if (Below(2)) {
            manager->ModifyACE(At(e.entity), inCapitals, e.isGroup, e.role, e.propagate);
            *present = e;
         } else {
            manager->RemoveACE(At(e.entity), inCapitals, e.isGroup);
            _entries.erase(present);
         }
         EXPECT_FALSE(isProtected);
      } catch (AuthMinimumAdminPermissionException const&) {
         EXPECT_TRUE(isProtected);
      }
      // _entries changes only after the manager's call has returned, so after a refusal this shows
      // that storage was left alone.
      ExpectStored();
   }

   void ChangeRole() {
      Names privileges = kSystem;
      for (auto const& privilege : Defined())
         if (Below(2)) privileges.insert(privilege);
      PrivSet set = SetOf(privileges);
      int id = AnyGrantableRole();
      int const other = AnyGrantableRole();
      // Moves entries from one role to another and keeps both roles. Entries of ROLE_ADMIN_ID are
      // not moved away, though others may be moved to it.
      if (Below(5) == 0 && id != ROLE_ADMIN_ID && id != other) {
         manager->MoveRolePermissions(id, other);
         for (auto& entry : _entries)
            if (entry.role == id) entry.role = other;
      } else if (id < 0) {
         if (_roles.size() > 9) return;
         if (Below(2))
            manager->CreateRole("made", set, id);
         else
            manager->CreateRoleWithId("made", set, id = ++storage->lastId);
         _roles[id] = privileges;
      } else if (Below(4)) {
         manager->ModifyRole(id, "changed", set);
         _roles[id] = privileges;
      } else {
         manager->RemoveRole(id, false);
         _roles.erase(id);
         std::erase_if(_entries, [&](auto const& entry) { return entry.role == id; });
      }
      ExpectStored();
   }

   void ChangePrivilege() {
      std::string const id = Any(kPrivileges);
      // A toggle: if the privilege is already defined, insert fails and it is removed from all
      // roles. Added again, it returns only to the administrator's.
      if (Defined().insert(id).second)
         return manager->AddPrivileges({{id, id.substr(0, 4), IsDependent(id)}});
      manager->RemovePrivileges({{id}});
      for (auto& [role, privileges] : _roles) privileges.erase(id);
   }

   void AddEntity() {
      // Both are picked before Add, so an entity cannot become its own parent. The counter makes
      // the id unique, while the random letter keeps sort order from following age.
      std::string const parent = Any(model->entities).first, second = Any(model->entities).first;
      TestEntity* entity = model->Add(char('a' + Below(26)) + std::to_string(++_made), parent);
      entity->isIndependent = Below(3);
      if (Below(3) == 0) entity->secondParent = second;
   }

   void ReplaceEntity() {
      std::string const id = Any(model->entities).first;
      // Only an entity that is nobody's parent or second parent may go, so no path breaks.
      for (auto const& [other, entity] : model->entities)
         if (entity->parent == id || entity->secondParent == id) return;
      model->entities.erase(id);
      manager->RemoveAssociatedACL(id);
      std::erase_if(_entries, [&](auto const& entry) { return entry.entity == id; });
      AddEntity();
      ExpectStored();
   }

   void MoveEntity() {
      std::string const id = Any(model->entities).first, parent = Any(model->entities).first;
      // Moving an entity under itself or a descendant would make a cycle. The root is on every
      // path and so never moves.
      if (!std::ranges::count(model->PathFrom(parent), id)) Move(id, parent);
   }

   void LogInOrOut() {
      std::string const user = Any(directory->users);
      if (Below(3))
         _sessions[user] = LogIn(user);
      else
         _sessions.erase(user);
   }

   void ExpectStored() {
      // Compares in order, so new entries belong at the end of _entries and changed ones stay in
      // place.
      EXPECT_TRUE(std::ranges::equal(storage->content.entries, _entries, {},
                                     [](auto const& stored) { return stored.second; }));
   }

   // The random choices all draw from here, so a seed repeats its run, and one more draw alters
   // all that follow.
   std::mt19937 _random;
   int _made = 0;
   RefMap<std::string, Session> _sessions;
   std::vector<TestEntry> _entries{{"root", "admin"}};
   std::map<int, Names> _roles{
      {ROLE_ADMIN_ID,
       {kAnonymousPrivilege, kViewPrivilege, kReadPrivilege, "Host.Restart", "Host.Move"}},
      {ROLE_READ_ONLY_ID, kSystem},
      {ROLE_VIEW_ID, {kAnonymousPrivilege, kViewPrivilege}},
      {ROLE_ANONYMOUS_ID, {kAnonymousPrivilege}},
      {ROLE_NO_ACCESS_ID, {}}};
};

void Compare(unsigned firstSeed, unsigned seeds, int steps) {
   for (unsigned seed = firstSeed; seed < firstSeed + seeds; ++seed) {
      // Cache limits 0, 3 and 1024 take turns with the seed. As the fillers come with every fourth
      // seed, 12 seeds in a row cover each pairing.
      Comparison comparison(seed, std::array{0, 3, 1024}[seed % 3]);
      for (int step = 0; step < steps; ++step) {
         comparison.Step();
         comparison.Compare();
         ASSERT_FALSE(testing::Test::HasFailure()) << "seed " << seed << ", step " << step;
      }
   }
}

TEST(AuthorizeModel, AnswersAsIfNothingWereCached) {
   Compare(0, 6, 400);
}

// A million steps in all.
class SoakAuthorizeModel : public testing::TestWithParam<unsigned> {};

TEST_P(SoakAuthorizeModel, AnswersAsIfNothingWereCached) {
   // Each parameter has ten seeds of its own: 0 runs 100 to 109, and 49 runs 590 to 599.
   Compare(100 + 10 * GetParam(), 10, 2000);
}

INSTANTIATE_TEST_SUITE_P(, SoakAuthorizeModel, testing::Range(0u, 50u));

}
}
