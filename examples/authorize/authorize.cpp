// A host program that lets alice restart the hosts of a site, all but its database.

#include <iostream>

#include <tavrik/service/app.h>
#include <tavrik/sessionMixin.h>

#include "memory.h"

using namespace Example;

namespace {

class ClientSession : public SessionMixin, public System::LockableObjectImpl {};

// Answers go to the standard output, so nothing is logged there.
void StartApplication() {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> settings;
   config->GetMainView(settings);
   settings->Set("log/outputToConsole", false);
   Service::InitApp(config, nullptr, MakeRef<Service::AppInfo>("authorize", "1.0.0", 1));
}

}

int main() {
   StartApplication();

   auto const tree = MakeRef<Tree>();
   tree->privileges = {{"Host.Restart", "Host"}};
   Entity* const root = tree->Add("root", nullptr);
   Entity* const site = tree->Add("site", root);
   Entity* const web = tree->Add("web", site);
   Entity* const db = tree->Add("db", site);

   // The storage is empty, so "admin" becomes the administrator.
   auto const directory = MakeRef<Directory>(std::set<std::string>{"admin", "alice"});
   IgnoredReports reports;
   if (!AuthorizeManager::Init(directory.Get(), MakeRef<Storage>().Get(), tree.Get(),
                               Service::GetDefaultLogger(), reports))
      return 1;
   Ref<AuthorizeManager> manager;
   AuthorizeManager::GetInstance(manager);

   PrivSet privileges;
   privileges.set(manager->PrivIdToIndex("Host.Restart"));
   int operatorRole = 0;
   manager->CreateRole("Operator", privileges, operatorRole);
   manager->CreateACE(site, "alice", /*isGroup*/ false, operatorRole, /*propagate*/ true);
   manager->CreateACE(db, "alice", /*isGroup*/ false, ROLE_NO_ACCESS_ID, /*propagate*/ true);

   // Here a real host has checked her password.
   auto const session = MakeRef<ClientSession>();
   manager->AddConnection(session.Get(), "alice", /*token*/ nullptr, /*unrestricted*/ false);
   auto const ask = [&](std::string const& privilege, Entity* entity) {
      bool const isAllowed = manager->HasEntityPrivilege(session.Get(), entity, privilege);
      std::cout << manager->GetUser(session.Get()) << ", " << privilege << " on " << entity->GetId()
                << (isAllowed ? ": yes\n" : ": no\n");
   };
   ask("Host.Restart", web);
   ask("Host.Restart", db);
   // She sees the way down to her site, and no more of it.
   ask(kViewPrivilege, root);
   ask(kReadPrivilege, root);

   std::cout << "web moves below db\n";
   web->parent = db;
   manager->NotifyEntityMove({web->GetId()});
   ask("Host.Restart", web);

   try {
      manager->RemoveACE(root, "admin", /*isGroup*/ false);
   } catch (AuthMinimumAdminPermissionException const&) {
      std::cout << "removing the last administrator: refused\n";
   }

   session->CloseSession();
   AuthorizeManager::Shutdown();
   Service::GetApp()->Stop();
   Service::GetApp()->Exit();
}
