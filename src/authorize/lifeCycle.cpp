// The process's manager, and how it loads what is stored.

#include <tavrik/assert.h>
#include <tavrik/authorize/authorizeManager.h>

#include "authorize/change.h"
#include "authorize/userCache.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

namespace {

// The four components are filled in before authorize, because the manager's constructor reads them
// from here.
struct Statics {
   Ref<Service::Logger> logger;
   Ref<AuthorizeManager> authorize;
   Ref<UserDirectory> userDirectory;
   Ref<StorageProvider> storageProvider;
   Ref<AppModelProvider> appModelProvider;
};

Statics& GetStatics() {
   // Never deleted, so no destructor lets these references go at process exit; Shutdown does that.
   static auto* const statics = new Statics;
   return *statics;
}

// Both are called in the handler of an AuthException.

StartupHelper::Reason LogInvalidEntry(Service::Logger* logger, int id) {
   // The bare throw raises the exception in flight again, so that its type picks the log line and
   // the reason. With none in flight it would end the process. AuthException stays last, or it
   // would take the narrower cases; any other type passes through to the caller.
   try {
      throw;
   } catch (AuthUserNotFoundException const& failure) {
      TAVRIK_LOG(logger, error, "Removing invalid permission %1: user %2 not found", id,
                 LoggedText(failure.GetPrincipal()));
      return StartupHelper::kUnknownPrincipal;
   } catch (AuthEntityNotFoundException const& failure) {
      TAVRIK_LOG(logger, error, "Removing invalid permission %1: entity %2 not found", id,
                 LoggedText(failure.GetEntityId()));
      return StartupHelper::kInvalidEntity;
   } catch (AuthRoleNotFoundException const& failure) {
      TAVRIK_LOG(logger, error, "Removing invalid permission %1: role with id %2 not found", id,
                 failure.GetRoleId());
      return StartupHelper::kUnknownRole;
   } catch (AuthAlreadyExistsException const&) {
      TAVRIK_LOG(logger, error, "Removing invalid permission %1: permission already exists", id);
      return StartupHelper::kDuplicate;
   } catch (AuthException const&) {
      TAVRIK_LOG(logger, error, "Removing invalid permission %1: unknown error", id);
      return StartupHelper::kOtherError;
   }
}

void LogInvalidDefault(Service::Logger* logger) {
   try {
      throw;
   } catch (AuthUserNotFoundException const& failure) {
      TAVRIK_LOG(logger, error, "Failed to add default permission: user %1 not found",
                 LoggedText(failure.GetPrincipal()));
   } catch (AuthEntityNotFoundException const&) {
      TAVRIK_LOG(logger, error, "Failed to add default permission: root entity not found");
   } catch (AuthRoleNotFoundException const&) {
      TAVRIK_LOG(logger, error, "Failed to add default permission: admin role not found");
   } catch (AuthAlreadyExistsException const&) {
      TAVRIK_LOG(logger, error, "Failed to add default permission: permission already exists");
   } catch (AuthException const&) {
      TAVRIK_LOG(logger, error, "Failed to add default permission");
   }
   TAVRIK_LOG(logger, error, "Cannot start authorize - system has no access rules");
}

}

bool AuthorizeManager::Init(UserDirectory* userDirectory, StorageProvider* storageProvider,
                            AppModelProvider* appModelProvider, Service::Logger* logger,
                            StartupHelper& startupHelper) {
   TAVRIK_ASSERT_TEXT(logger, "logger != __null");
   TAVRIK_ASSERT_TEXT(userDirectory, "userDirectory != __null");
   TAVRIK_ASSERT_TEXT(storageProvider, "storageProvider != __null");
   TAVRIK_ASSERT_TEXT(appModelProvider, "appModelProvider != __null");
   // The constructor takes its components from the statics, so these have to be set before it
   // runs. They stay set if it throws.
   Statics& statics = GetStatics();
   statics.logger = logger;
   statics.userDirectory = userDirectory;
   statics.storageProvider = storageProvider;
   statics.appModelProvider = appModelProvider;
   try {
      // Assigned only once the constructor has returned. While it loads, and after a failure,
      // GetInstance hands out what was there before, which is nothing at a first start.
      statics.authorize = new AuthorizeManager(startupHelper);
      return true;
   } catch (Exception const& failure) {
      TAVRIK_LOG(logger, error, "[Auth] Failed to initialize: <%1>", LoggedText(failure.what()));
      return false;
   }
}

// Drops the process's references only. Whoever still holds the manager keeps it alive, together
// with the components that it refers to itself.
void AuthorizeManager::Shutdown() {
   GetStatics() = {};
}

// Leaves out empty before the first successful Init and after Shutdown, so callers have to check
// it.
void AuthorizeManager::GetInstance(Ref<AuthorizeManager>& out) {
   out = GetStatics().authorize;
}

void AuthorizeManager::GetStorageProvider(Ref<StorageProvider>& out) {
   out = GetStatics().storageProvider;
}

void AuthorizeManager::GetAppModelProvider(Ref<AppModelProvider>& out) {
   out = GetStatics().appModelProvider;
}

void AuthorizeManager::GetUserDirectory(Ref<UserDirectory>& out) {
   out = GetStatics().userDirectory;
}

// A manager keeps the components that it was loaded from, whatever becomes of the statics.
AuthorizeManager::AuthorizeManager(StartupHelper& startupHelper)
   : _userDirectory(GetStatics().userDirectory),
     _storageProvider(GetStatics().storageProvider),
     _appModelProvider(GetStatics().appModelProvider),
     _logger(GetStatics().logger),
     _ACLs(std::make_unique<ACLMap>()),
     _roleRegistry(std::make_unique<Roles>(*_appModelProvider)),
     _userCache(MakeRef<UserCache>(_mutex)) {
   // Held over the whole load. Roles come first because entries name them by id, and LoadACEs
   // deletes from storage the entries that fail validation.
   System::Guard guard(*this);
   LoadRoles();
   LoadACEs(startupHelper);
}

// Sessions may keep the users, but their trees need the roles.
AuthorizeManager::~AuthorizeManager() {
   // PermissionTree keeps a plain reference to its Roles, so the trees have to go here, before the
   // members are destroyed.
   System::Guard guard(*this);
   _userCache->WithdrawTrees();
}

void AuthorizeManager::LoadRoles() {
   RefList<RoleData> stored;
   _storageProvider->ReadRoles(stored);
   for (auto const& roleData : stored) {
      int const id = roleData->GetId();
      // Looked up before SetRoles adds this one, so that an id stored twice trips the assertion
      // below.
      bool const roleFound = _roleRegistry->FindRole(id);
      TAVRIK_ASSERT(!roleData->GetName().empty());
      TAVRIK_ASSERT(!roleFound);

      std::list<std::string> privIds;
      _storageProvider->ReadRolePrivileges(id, privIds);
      // An unknown privilege costs the role just that privilege. Even with none left the role is
      // registered, so that entries naming it are not taken for invalid and deleted.
      PrivSet privileges;
      for (std::string const& privId : privIds) {
         if (Privilege const* privilege = _roleRegistry->FindPrivilege(privId))
            privileges.set(privilege->index);
         else
            TAVRIK_LOG(_logger, error, "Role referred to invalid privilege %1, ignoring",
                       LoggedText(privId));
      }
      _roleRegistry->SetRoles({{id, {id, roleData->GetName(), WithSystemPrivileges(privileges)}}});
   }
}

// The last administrator is not protected here: that rule is for changes, and would take an
// administrator's further entries for invalid.
void AuthorizeManager::LoadACEs(StartupHelper& startupHelper) {
   // Checks one stored entry and adds it to _ACLs; an AuthException from here makes the loop
   // delete the record. An unresolved principal is no such failure: the entry is kept, with a
   // warning and a report.
   auto const load = [&](ACEData const& record, AuthEntity& entity, bool& unresolved) {
      ACE entry = ValidateNewACE(entity, record.GetPrincipal(), record.IsGroup(),
                                 record.GetRoleId(), record.GetPropagate(), unresolved);
      if (unresolved) {
         TAVRIK_LOG(_logger, warning,
                    "Warning, existence of %1 \"%2\" unknown, permission may not be effective "
                    "until it is resolved.",
                    entry.GetKind(), LoggedText(entry.principal));
         startupHelper.ReportUnresolvedPrincipal(entry.principal, entry.isGroup);
      }
      entry.id = record.GetId();
      entry.storedPrincipal = record.GetPrincipal();
      // The list is created before AddACE can refuse the entry, which is why empty lists are
      // erased after the loop.
      AddACE((*_ACLs)[entity.GetId()], std::move(entry));
   };
   // The Change is empty because a refused entry never got into _ACLs: only storage has something
   // to lose.
   auto const remove = [&](int id) {
      Change none;
      Apply(none, [&] { _storageProvider->DeleteACE(id); });
   };

   // Read in full before the loop, so deleting records on the way does not disturb the iteration.
   RefList<ACEData> stored;
   _storageProvider->ReadACEs(stored);
   bool hasAdmin = false;
   for (auto const& record : stored) {
      Ref<AuthEntity> entity;
      if (!_appModelProvider->LookupEntity(record->GetEntityId(), entity)) {
         TAVRIK_LOG(_logger, error, "Removing invalid permission %1: unknown entity",
                    record->GetId());
         remove(record->GetId());
         continue;
      }
      bool unresolved = false;
      try {
         load(*record, *entity, unresolved);
      } catch (AuthException const&) {
         startupHelper.ReportInvalidACE(record->GetEntityId(), record->GetPrincipal(),
                                        record->IsGroup(), record->GetRoleId(),
                                        LogInvalidEntry(_logger.Get(), record->GetId()));
         remove(record->GetId());
         continue;
      }
      // Counts only an accepted entry with ROLE_ADMIN_ID, an independent entity and a resolved
      // principal. If the sole administrator cannot be resolved at this start, hasAdmin stays
      // false and AddDefaultPermission is called.
      hasAdmin |= record->GetRoleId() == ROLE_ADMIN_ID && entity->IsIndependent() && !unresolved;
   }
   // Where an entity's only entry was refused.
   std::erase_if(*_ACLs, [](auto const& list) { return list.second.entries.empty(); });
   if (!hasAdmin) AddDefaultPermission();
}

void AuthorizeManager::AddDefaultPermission() {
   Ref<AuthEntity> root;
   _appModelProvider->GetRootEntity(root);
   std::string const rootId = root->GetId();
   ACE entry{.roleId = ROLE_ADMIN_ID, .propagate = true};
   _userDirectory->GetDefaultPrincipal(entry.principal, entry.isGroup);
   entry.storedPrincipal = entry.principal;

   // It may be there from an earlier start, and its principal unresolved now.
   ACE const* const present = _ACLs->Of(rootId).FindEntry(entry.principal, entry.isGroup);
   if (present && present->roleId == ROLE_ADMIN_ID) return;

   // Carries a log line out of Apply. It is caught below and only logged, so loading goes on,
   // whereas the AuthException after a refused AddACE leaves the constructor.
   struct Refusal {
      char const* line;
   };
   Change change;
   // The new entry goes into a copy of the root's list inside change; _ACLs itself is not written
   // here.
   ACL& list = change.lists[rootId] = _ACLs->Of(rootId);
   try {
      // NewACEId fills entry.id, so it has to come before ToRecord and AddACE, which both use the
      // entry.
      Apply(change, [&] {
         if (!_storageProvider->NewACEId(entry.id))
            throw Refusal{"Failed to generate default permission id - system has no access rules"};
         if (!_storageProvider->InsertACE(entry.ToRecord(rootId).Get()))
            throw Refusal{"Failed to store default permission - system has no access rules"};
         try {
            AddACE(list, entry);
         } catch (AuthException const&) {
            LogInvalidDefault(_logger.Get());
            throw AuthException();
         }
      });
   } catch (Refusal const& refusal) {
      TAVRIK_LOG(_logger, error, refusal.line);
   }
}

}
