/*
 * Works out which roles a user gets from the entries of an entity, and keeps the lists of entries
 * by entity id. GetAccessForUser walks one list and asks the matcher about each entry; the matcher
 * takes group answers from its two caches and goes to the directory on a miss. The walk relies on
 * users standing before groups, an order that AddACE keeps.
 */
#include "authorize/acl.h"

#include <algorithm>

#include <tavrik/authorize/authException.h>
#include <tavrik/authorize/privSet.h>

#include "main/logger/loggedText.h"

namespace Tavrik::Authorize {

// Letters outside A to Z are compared as they are: "ALICE" is alice, but an accented capital
// differs from its small letter.
bool ACE::IsOf(std::string const& name, bool nameIsGroup) const {
   auto const lower = [](char c) { return 'A' <= c && c <= 'Z' ? c - 'A' + 'a' : c; };
   return isGroup == nameIsGroup && std::ranges::equal(principal, name, {}, lower, lower);
}

Ref<ACEData> ACE::ToRecord(std::string const& entityId) const {
   return MakeRef<ACEData>(id, entityId, storedPrincipal, isGroup, roleId, propagate);
}

bool EntryMatcher::Applies(ACE& entry) {
   if (!entry.isGroup) return _directory.IsUserEqual(entry.principal, _user);
   if (!entry.group && !entry.groupNotFound) Resolve(entry);
   if (!entry.group) return false;
   auto const [membership, isNew] = _memberships.try_emplace(entry.principal);
   if (isNew) membership->second = IsMember(entry);
   return membership->second;
}

EntryMatcher::Resolution const& EntryMatcher::LookUp(std::string const& group) {
   auto const [found, isNew] = _resolutions.try_emplace(group);
   Resolution& resolution = found->second;
   try {
      if (isNew) _directory.GetUserInfo(group, true, resolution.group);
   } catch (AuthUserUnresolvedException const&) {
      // Neither a group nor notFound: the directory can't tell now. IsMember needs this third
      // state, apart from a group that is certainly missing.
      resolution = {};
   } catch (AuthUserNotFoundException const&) {
      resolution = {.notFound = true};
   }
   return resolution;
}

void EntryMatcher::Resolve(ACE& entry) {
   Resolution const& resolution = LookUp(entry.principal);
   entry.group = resolution.group;
   entry.groupNotFound = resolution.notFound;
   if (entry.group)
      TAVRIK_LOG(_logger, info, "[ACL] Resolved group %1", LoggedText(entry.principal));
}

// Directories say "no" also when they can't tell. That must not free a member of the group's
// NoAccess, nor take the group's rights away.
bool EntryMatcher::IsMember(ACE const& entry) {
   if (SaysMember(entry.group.Get())) return true;
   if (!_knownGroups.contains(entry.principal)) return false;
   // The entry's group may have been resolved in an earlier computation, so this looks it up for
   // the present one. Only if the directory can't tell does the old membership stand; a group that
   // resolves, or is certainly missing, makes the "no" count.
   Resolution const& now = LookUp(entry.principal);
   return !now.group && !now.notFound;
}

bool EntryMatcher::SaysMember(UserInfo* group) {
   try {
      return _directory.IsGroupMember(group, _user, _token);
   } catch (AuthUserException const& failure) {
      TAVRIK_LOG(_logger, error, "[ACL] Failed to determine group membership for %1",
                 LoggedText(failure.GetPrincipal()));
      return false;
   }
}

std::set<std::string> EntryMatcher::GetMatchedGroups() const {
   std::set<std::string> groups;
   for (auto const& [name, isMember] : _memberships)
      if (isMember) groups.insert(name);
   return groups;
}

ACE const* ACL::FindEntry(std::string const& principal, bool isGroup) const {
   for (ACE const& entry : entries)
      if (entry.IsOf(principal, isGroup)) return &entry;
   return nullptr;
}

ACE* ACL::FindEntry(std::string const& principal, bool isGroup) {
   return const_cast<ACE*>(std::as_const(*this).FindEntry(principal, isGroup));
}

void ACL::AddACE(ACE entry) {
   auto const place = entry.isGroup ? entries.end() : entries.begin();
   entries.insert(place, std::move(entry));
}

// The user's own entry comes first. It decides alone on the entity, and below it if it propagates.
bool ACL::GetAccessForUser(EntryMatcher& matcher, std::vector<int>& direct,
                           std::vector<int>& propagating) {
   bool isFound = false;
   bool hasOwnEntry = false;
   // With alice=1 not propagating and then @ops=2 propagating, direct gets 1 and propagating gets
   // 2. If alice=1 propagates, both get 1 and the group is never asked about.
   for (ACE& entry : entries) {
      if (!matcher.Applies(entry)) continue;
      isFound = true;
      if (!hasOwnEntry) direct.push_back(entry.roleId);
      if (entry.propagate) propagating.push_back(entry.roleId);
      if (entry.isGroup) continue;
      if (entry.propagate) break;
      hasOwnEntry = true;
   }
   return isFound;
}

ACL const& ACLMap::Of(std::string const& entityId) const {
   // Never destroyed, so a reference to it stays valid until the process ends.
   static ACL const* const none = new ACL;
   auto const found = find(entityId);
   return found == end() ? *none : found->second;
}

ACE const& ACLMap::GetEntry(std::string const& entityId, std::string const& principal,
                            bool isGroup) const {
   if (ACE const* entry = Of(entityId).FindEntry(principal, isGroup)) return *entry;
   throw AuthPermissionNotFoundException(entityId, principal, isGroup);
}

ACLMap ACLMap::CopyListsWithRole(int roleId) const {
   ACLMap copies;
   for (auto const& [entityId, list] : *this)
      if (std::ranges::count(list.entries, roleId, &ACE::roleId)) copies.emplace(entityId, list);
   return copies;
}

void ACLMap::Replace(ACLMap&& lists) noexcept {
   // Nodes move from map to map without allocating, which lets this be noexcept. The old list has
   // to be erased first, since insert leaves an existing key alone.
   while (!lists.empty()) {
      auto list = lists.extract(lists.begin());
      erase(list.key());
      if (!list.mapped().entries.empty()) insert(std::move(list));
   }
}

bool ACLMap::IsLastFullAdminUser(std::string const& rootId, std::string const& principal,
                                 bool isGroup) const {
   ACL const& root = Of(rootId);
   // An entry on another entity disqualifies, because it could override there what the root passes
   // down. With admin and bob both Admin on the root and bob also named on P, admin is the last.
   auto const isFullAdmin = [&](ACE const& entry) {
      return entry.roleId == ROLE_ADMIN_ID && std::ranges::none_of(*this, [&](auto const& other) {
                return &other.second != &root &&
                       other.second.FindEntry(entry.principal, entry.isGroup);
             });
   };
   ACE const* const own = root.FindEntry(principal, isGroup);
   return own && isFullAdmin(*own) && std::ranges::none_of(root.entries, [&](ACE const& entry) {
             return &entry != own && isFullAdmin(entry);
          });
}

}
