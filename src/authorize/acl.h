#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include <tavrik/authorize/providers.h>
#include <tavrik/authorize/userDirectory.h>
#include <tavrik/service/logger.h>

// The access entries in memory. They are values: a change is prepared on copies.
namespace Tavrik::Authorize {

// Grants a role to a user or a group.
struct ACE {
   // Without ASCII case.
   bool IsOf(std::string const& name, bool nameIsGroup) const;
   char const* GetKind() const { return isGroup ? "group" : "user"; }
   Ref<ACEData> ToRecord(std::string const& entityId) const;

   int id = 0;
   std::string principal;
   std::string storedPrincipal;  // as the directory has normalised it
   bool isGroup = false;
   int roleId = 0;
   bool propagate = false;
   Ref<UserInfo> group;         // null until the directory has resolved it
   bool groupNotFound = false;  // it isn't asked again
};

// Whom a change concerns.
struct Principals {
   void Add(ACE const& entry) { (entry.isGroup ? groups : users).insert(entry.principal); }

   std::set<std::string> users;
   std::set<std::string> groups;
};

// Says which entries apply to one user, for one computation: it asks the directory once about each
// group, however many entries name it.
class EntryMatcher {
public:
   // `knownGroups` are those that have matched the user before.
   EntryMatcher(UserDirectory& directory, Service::Logger* logger, std::string const& user,
                System::AuthTokenHelper* token, std::set<std::string> const& knownGroups)
      : _directory(directory),
        _logger(logger),
        _user(user),
        _token(token),
        _knownGroups(knownGroups) {}

   // Also resolves an entry that is waiting for its group.
   bool Applies(ACE& entry);
   // Of the entries that have applied.
   std::set<std::string> GetMatchedGroups() const;

private:
   struct Resolution {
      Ref<UserInfo> group;
      bool notFound = false;
   };

   Resolution const& LookUp(std::string const& group);
   void Resolve(ACE& entry);
   bool IsMember(ACE const& entry);
   bool SaysMember(UserInfo* group);

   UserDirectory& _directory;
   Service::Logger* const _logger;
   std::string const& _user;
   System::AuthTokenHelper* const _token;
   std::set<std::string> const& _knownGroups;
   std::unordered_map<std::string, Resolution> _resolutions;
   std::unordered_map<std::string, bool> _memberships;
};

// The entries of one entity: the users, the newest first, then the groups, the oldest first.
class ACL {
public:
   // Null when there is none.
   ACE const* FindEntry(std::string const& principal, bool isGroup) const;
   ACE* FindEntry(std::string const& principal, bool isGroup);
   void AddACE(ACE entry);

   // Appends the ids of the roles that the user has on the entity, and passes on to its
   // descendants. False when no entry applies.
   bool GetAccessForUser(EntryMatcher& matcher, std::vector<int>& direct,
                         std::vector<int>& propagating);

   std::vector<ACE> entries;
};

// By entity id.
class ACLMap : public std::map<std::string, ACL> {
public:
   // An empty one when the entity has none.
   ACL const& Of(std::string const& entityId) const;
   // AuthPermissionNotFoundException when there is none.
   ACE const& GetEntry(std::string const& entityId, std::string const& principal,
                       bool isGroup) const;
   // Copies of the lists in which an entry grants the role.
   ACLMap CopyListsWithRole(int roleId) const;
   // Puts the lists in the place of their entities' present ones. An empty list only removes.
   void Replace(ACLMap&& lists) noexcept;

   // Whether the principal, and nobody else, has Admin on the root and no other entry.
   bool IsLastFullAdminUser(std::string const& rootId, std::string const& principal,
                            bool isGroup) const;
};

}
