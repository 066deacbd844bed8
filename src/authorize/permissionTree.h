#pragma once

#include <list>
#include <map>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "authorize/acl.h"
#include "authorize/roles.h"

namespace Tavrik::Authorize {

// What some roles grant together.
struct EntityAccess : PrivSet {
   std::vector<int> roleIds;  // ascending
};

using Chains = std::map<std::string, ParentChain>;

// All that is known of one user's access. It is right as long as no entry or role of the user's
// changes; then a new one is made. UserData says which lock guards what.
class PermissionTree {
public:
   PermissionTree(ACLMap& lists, Roles const& roles, EntryMatcher& matcher,
                  AppModelProvider& model);
   PermissionTree(PermissionTree const&) = delete;

   // Works the view entries and the root flag out anew, from the user's own entries.
   void ResetViewAccess(AppModelProvider& model);

   // An own or a view entry.
   bool HasEntry(std::string const& entityId) const { return FindEntry(entityId); }
   // Whether an own entry is on that entity or below it.
   bool LeadsToEntry(std::string const& entityId) const { return _nodes.contains(entityId); }
   bool HasRootAccess() const { return _hasRootAccess; }
   // On any entity.
   bool HasPrivilege(int index) const;

   // Decisions live as long as the tree. Null for an entity without entry and without ancestors.
   EntityAccess const* GetAccessForEntity(std::string const& entityId, ParentChain const& chain);
   // Judges the parent, which there must be, with its child's second ancestors.
   EntityAccess const* GetAccessForParent(ParentChain const& chain);

   EntityAccess const* GetCachedAccess(std::string const& entityId) const {
      auto const found = _accessCache.find(entityId);
      return found == _accessCache.end() ? nullptr : found->second;
   }
   // Beyond a positive limit another decision has to go.
   void SetCachedAccess(std::string const& entityId, EntityAccess const* access, int limit);
   void ClearCache() { _accessCache.clear(); }

private:
   struct Entry {
      EntityAccess const* access = nullptr;  // null: there is no entry
      EntityAccess const* propagatingAccess = nullptr;
   };
   // An entity with an own entry, or an ancestor of one. A view entry lies over the own entry and
   // never replaces it: after a move, a NoAccess that was covered must count again.
   struct Node {
      Entry const* GetEntry() const { return view.access ? &view : own.access ? &own : nullptr; }

      Entry own;
      Entry view;
   };
   using Ancestor = std::list<std::string>::const_iterator;

   EntityAccess const* AccessOf(std::vector<int>& roleIds);
   Entry const* FindEntry(std::string const& entityId) const;
   void ApplyViewAccess(Chains const& chains);
   bool SetViewAccess(std::span<Node* const> chain);
   EntityAccess const* Decide(std::string const& entityId, Ancestor parent,
                              ParentChain const& chain);
   EntityAccess const* FindParentAccess(Ancestor first, Ancestor end) const;

   std::unordered_map<std::string, EntityAccess const*> _accessCache;
   Roles const& _roles;
   // One for each combination of roles, so that entries and decisions are mere pointers.
   std::map<std::vector<int>, EntityAccess> _accesses;
   EntityAccess const* _viewAccess;
   EntityAccess const* _noAccess;
   std::unordered_map<std::string, Node> _nodes;
   std::list<std::string> _ownIds;  // ascending
   bool _hasRootAccess = false;
};

}
