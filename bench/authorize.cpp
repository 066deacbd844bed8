// Checks and logins, each beside a bare loop that does the least that the job needs. Prints the
// processor time of the best of some alternating rounds, and the ratio:
//
//   bench_authorize

#include <benchmark/benchmark.h>
#include <time.h>

#include <barrier>
#include <cstdio>
#include <mutex>
#include <thread>

#include <tavrik/authorize/userDirectoryPosix.h>
#include <tavrik/service/app.h>
#include <tavrik/sessionMixin.h>

#include "../examples/authorize/memory.h"

namespace {

using namespace Example;

constexpr int kPrivileges = 200;
// Also the number of users in the cached check, so that each thread has a user to itself.
constexpr int kThreads = 8;

class BenchSession : public SessionMixin, public System::LockableObjectImpl {};

// Nanoseconds for one step, on average over the threads. A step gets its thread's and its own
// number.
template <class Step>
double Time(int threads, int steps, Step const& step) {
   // A thread's own processor time leaves out the time it spends asleep, for example while it
   // waits for a lock.
   auto const now = [] {
      timespec time;
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
      return time.tv_sec * 1e9 + time.tv_nsec;
   };
   std::atomic<double> total = 0;
   // Lets the threads begin together, so that they compete from the first step.
   std::barrier ready(threads);
   std::vector<std::jthread> running;
   for (int thread = 0; thread < threads; ++thread)
      running.emplace_back([&, thread] {
         ready.arrive_and_wait();
         double const start = now();
         for (int i = 0; i < steps; ++i)
            if (!step(thread, i)) std::abort();  // a wrong answer
         total += now() - start;
      });
   // Joins the threads, after which the sum is complete. Eight threads that take 0.2 s each for
   // 1,000,000 steps give 1.6e9 / 8 / 1,000,000 = 200 ns.
   running.clear();
   return total / threads / steps;
}

template <class Ours, class Bare>
void Compare(char const* name, int threads, int steps, Ours const& ours, Bare const& bare) {
   // Larger than any real result, so the first round replaces it. The minimum is kept because
   // disturbances add time and don't take it away.
   double ourTime = 1e18, bareTime = 1e18;
   for (int round = 0; round < 7; ++round) {
      ourTime = std::min(ourTime, Time(threads, steps, ours));
      bareTime = std::min(bareTime, Time(threads, steps, bare));
   }
   std::printf("%-36s %12.0f ns %12.0f ns %8.3f\n", name, ourTime, bareTime, ourTime / bareTime);
}

// Entities, all on one level, and the manager over them.
struct Site {
   // `depth` counts the levels above the hosts: 3 gives root, folder-1 and folder-2, with the
   // hosts in folder-2. With 1 they are right below the root.
   Site(int depth, int count) {
      for (int i = 0; i < kPrivileges; ++i) {
         privileges.push_back("Host.Privilege" + std::to_string(i));
         tree->privileges.push_back({privileges.back(), "Host"});
      }
      Entity* folder = tree->Add("root", nullptr);
      for (int level = 1; level < depth; ++level)
         folder = tree->Add("folder-" + std::to_string(level), folder);
      for (int i = 0; i < count; ++i)
         entities.push_back(tree->Add("host-" + std::to_string(i), folder));
   }

   // Writes straight to the storage and not through the manager, so the callers grant before Start
   // hands the storage over.
   void Grant(std::string const& entity, std::string const& principal, bool isGroup) {
      int id;
      storage->NewACEId(id);
      storage->InsertACE(
         MakeRef<ACEData>(id, entity, principal, isGroup, ROLE_ADMIN_ID, true).Get());
   }
   void Start(Ref<UserDirectory> const& directory) {
      IgnoredReports reports;
      if (!AuthorizeManager::Init(directory.Get(), storage.Get(), tree.Get(),
                                  Service::GetDefaultLogger(), reports))
         std::abort();
      AuthorizeManager::GetInstance(manager);
   }
   // Each user is an administrator, with a session.
   void StartWithUsers(int count) {
      // The set is sorted, and sessions follow its order. With at most ten users, session i
      // belongs to user i, which the checks rely on.
      std::set<std::string> users;
      for (int i = 0; i < count; ++i) users.insert("user" + std::to_string(i));
      // A single entry at the root covers the hosts by inheritance, so a check has to look up the
      // tree to find it.
      for (auto const& user : users) Grant("root", user, false);
      Start(MakeRef<Directory>(users));
      for (auto const& user : users)
         manager->AddConnection(sessions.emplace_back(new BenchSession).Get(), user, nullptr,
                                false);
   }

   Ref<Tree> tree = MakeRef<Tree>();
   Ref<Storage> storage = MakeRef<Storage>();
   // Plain pointers to what the tree returned, valid while the tree keeps the entities. The tree
   // is declared first and therefore destroyed last.
   std::vector<AuthEntity*> entities;
   std::vector<std::string> privileges;
   Ref<AuthorizeManager> manager;
   RefVector<Session> sessions;
};

void CachedCheck() {
   constexpr int kEntities = 1000;
   Site site(3, kEntities);
   site.StartWithUsers(kThreads);

   // The alignment gives each user separate cache lines, so that threads with different users
   // don't slow each other down through neighbouring locks.
   struct alignas(64) BareUser {
      std::mutex lock;
      std::unordered_map<std::string, PrivSet const*> decisions;
   } users[kThreads];
   // An administrator may do everything, so one full set serves as the decision for each user and
   // entity.
   PrivSet all;
   all.set();
   for (BareUser& user : users)
      for (AuthEntity* entity : site.entities) user.decisions[entity->GetId()] = &all;
   // Filled before the threads start and just read afterwards, so it needs no lock.
   std::unordered_map<std::string, int> indexes;
   for (auto const& id : site.privileges) indexes[id] = site.manager->PrivIdToIndex(id);

   // After the first 1000 steps a thread has asked about each entity once. In 2,000,000 steps each
   // comes up 2000 times, so nearly all answers can come from the cache.
   auto const ours = [&](int thread, int i) {
      return site.manager->HasEntityPrivilege(site.sessions[thread].Get(),
                                              site.entities[i % kEntities],
                                              site.privileges[i % kPrivileges]);
   };
   // The least that a check needs: the privilege's index, the entity's name, the user's lock, one
   // lookup and one bit. The strings are dealt with before the lock is taken.
   auto const bare = [&](int thread, int i) {
      int const index = indexes.find(site.privileges[i % kPrivileges])->second;
      std::string const id = site.entities[i % kEntities]->GetId();
      std::lock_guard guard(users[thread].lock);
      return users[thread].decisions.find(id)->second->test(index);
   };
   Compare("cached check", 1, 2'000'000, ours, bare);
   Compare("cached check, 8 users on 8 threads", kThreads, 1'000'000, ours, bare);
}

void UncachedCheck() {
   constexpr int kEntities = 100'000;  // about one in a hundred is found in the cache
   Site site(8, kEntities);
   site.StartWithUsers(1);
   // Mirrors the one grant that StartWithUsers makes, so both sides search for the same entry.
   std::unordered_map<std::string, bool> const entries{{"root", true}};

   // The entity's index isn't wrapped, so there may be no more steps than entities. Within a round
   // no entity comes up twice.
   auto const ours = [&](int, int i) {
      return site.manager->HasEntityPrivilege(site.sessions[0].Get(), site.entities[i],
                                              site.privileges[i % kPrivileges]);
   };
   auto const bare = [&](int, int i) {
      std::list<std::string> const ids{site.entities[i]->GetId()};
      std::map<std::string, ParentChain> chains;
      site.tree->GetParentChain(ids, 1, chains);
      for (std::string const& ancestor : chains.begin()->second.firstAncestors)
         if (auto const entry = entries.find(ancestor); entry != entries.end())
            return entry->second;
      // Makes Time abort, so a chain that lacks the root can't pass for a fast answer.
      return false;
   };
   Compare("uncached check, 8 levels", 1, kEntities, ours, bare);
}

// Asks the host as usual, and then says yes.
struct EverybodyIsAMember : UserDirectoryPosix {
   using UserDirectoryPosix::UserDirectoryPosix;
   bool IsGroupMember(UserInfo* group, std::string const& user,
                      System::AuthTokenHelper* token) override {
      UserDirectoryPosix::IsGroupMember(group, user, token);
      return true;
   }
};

// Spreads the 10,000 lists over at most 20 of the host's groups; with 20, each group is on 500
// lists. The directory must yield at least one group, as the lists are dealt out by remainder.
void FirstLogin(char const* name, Ref<UserDirectoryPosix> const& directory) {
   constexpr int kLists = 10'000;
   RefList<UserInfoBase> found;
   directory->SearchGroupData("", found);
   std::vector<std::string> groups;
   for (auto const& group : found)
      if (groups.size() < 20) groups.push_back(group->GetName());
   Site site(2, kLists);
   for (int i = 0; i < kLists; ++i)
      site.Grant(site.entities[i]->GetId(), groups[i % groups.size()], true);
   site.Start(directory);

   auto const ours = [&](int, int) {
      // A session of its own for each step, so that no step finds its session already connected.
      auto const session = MakeRef<BenchSession>();
      benchmark::DoNotOptimize(site.manager->AddConnection(session.Get(), "root", nullptr, false));
      return true;
   };
   // Asks the host once for each list, though the groups repeat, and keeps no answers.
   auto const bare = [&](int, int) {
      group row, *result = nullptr;
      char texts[16384];
      for (int i = 0; i < kLists; ++i)
         getgrnam_r(groups[i % groups.size()].c_str(), &row, texts, sizeof texts, &result);
      return result != nullptr;
   };
   // Two steps are enough, as one step already covers 10,000 lists.
   Compare(name, 1, 2, ours, bare);
}

}

int main() {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> settings;
   config->GetMainView(settings);
   // Set before the application starts with this configuration, to keep lesser messages out of the
   // measured time.
   settings->Set("log/level", "error");
   Service::InitApp(config, nullptr, nullptr);

   // The widths match the rows that Compare prints: 12 digits and " ns" make 15.
   std::printf("%-36s %15s %15s %8s\n", "", "Tavrik", "bare loop", "ratio");
   CachedCheck();
   UncachedCheck();
   FirstLogin("first login, 10,000 lists", MakeRef<UserDirectoryPosix>("root", false));
   FirstLogin("the same, all of them apply", MakeRef<EverybodyIsAMember>("root", false));
   // The manager goes before the application that it was started in.
   AuthorizeManager::Shutdown();
   Service::GetApp()->Stop();
   Service::GetApp()->Exit();
}
