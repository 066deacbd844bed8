/*
 * Works out what one user may do on each entity. The constructor collects the user's entries from
 * the access lists, then opens view access on the ancestors of whatever grants something. A
 * question is settled by the entity's own entry, or else by the nearest entry on each of its two
 * parent chains, with the roles of both joined. Sets of roles are kept once in _accesses and
 * passed around as pointers. The views follow the parent chains as they were read, so
 * ResetViewAccess has to run again after a move.
 */
#include "authorize/permissionTree.h"

#include <algorithm>

#include <tavrik/assert.h>

namespace Tavrik::Authorize {

PermissionTree::PermissionTree(ACLMap& lists, Roles const& roles, EntryMatcher& matcher,
                               AppModelProvider& model)
   : _roles(roles) {
   std::vector<int> direct{ROLE_VIEW_ID}, propagating;
   _viewAccess = AccessOf(direct);
   _noAccess = AccessOf(propagating);
   for (auto& [entityId, list] : lists) {
      direct.clear();
      propagating.clear();
      if (!list.GetAccessForUser(matcher, direct, propagating)) continue;
      _nodes[entityId].own = {AccessOf(direct), AccessOf(propagating)};
      _ownIds.push_back(entityId);
   }
   ResetViewAccess(model);
}

// Sorts the ids.
EntityAccess const* PermissionTree::AccessOf(std::vector<int>& roleIds) {
   // Sorting and dropping repeats makes {5, 2, 5} and {2, 5} one key. Equal sets thus share an
   // address, and Decide can compare with _noAccess by pointer.
   std::ranges::sort(roleIds);
   roleIds.erase(std::unique(roleIds.begin(), roleIds.end()), roleIds.end());
   if (auto const known = _accesses.find(roleIds); known != _accesses.end()) return &known->second;

   EntityAccess access{{}, roleIds};
   for (int id : roleIds) {
      Role const* const role = _roles.FindRole(id);
      TAVRIK_ASSERT_TEXT(role, "role != __null");
      access |= role->privileges;
   }
   return &_accesses.emplace(roleIds, std::move(access)).first->second;
}

PermissionTree::Entry const* PermissionTree::FindEntry(std::string const& entityId) const {
   auto const found = _nodes.find(entityId);
   // A node may be there without an entry, since ApplyViewAccess creates one for every ancestor.
   return found == _nodes.end() ? nullptr : found->second.GetEntry();
}

void PermissionTree::ResetViewAccess(AppModelProvider& model) {
   // Goes back to the user's own entries before the present chains open the ways anew; views left
   // from earlier chains would otherwise stay.
   std::erase_if(_nodes, [](auto const& node) { return !node.second.own.access; });
   for (auto& [entityId, node] : _nodes) node.view = {};
   Chains chains;
   model.GetParentChain(_ownIds, 0, chains);
   ApplyViewAccess(chains);

   Ref<AuthEntity> root;
   model.GetRootEntity(root);
   Entry const* const entry = FindEntry(root->GetId());
   _hasRootAccess = entry && entry->access->test(kViewIndex);
}

// The order matters: each entity sees the view entries of those before it.
void PermissionTree::ApplyViewAccess(Chains const& chains) {
   std::vector<Node*> ancestors;
   for (auto const& [entityId, chain] : chains) {
      auto const found = _nodes.find(entityId);
      TAVRIK_ASSERT_TEXT(found != _nodes.end() && found->second.GetEntry(),
                         "ami != accessMap.end()");
      Node& node = found->second;
      ancestors.clear();
      // Growing _nodes must not move its elements: node and the pointers collected here are held
      // across insertions.
      for (std::string const& id : chain.firstAncestors) ancestors.push_back(&_nodes[id]);

      Entry const entry = *node.GetEntry();
      if (entry.access->none() && entry.propagatingAccess->none()) continue;
      bool const isReached = ancestors.empty() || SetViewAccess(ancestors);
      if (isReached && entry.access->none()) node.view = {_viewAccess, entry.propagatingAccess};
   }
}

// Opens the way from the nearest ancestor that grants anything. False when it was open.
bool PermissionTree::SetViewAccess(std::span<Node* const> chain) {
   size_t end = chain.size();
   // One past the last refusing entry met, 0 for none. With a refusal at index 1 and a propagating
   // grant at 2, end is 2 and nodes 0 and 1 are opened. Without the refusal end is 0 and the
   // result false.
   size_t deniedEnd = 0;
   for (size_t i = 0; i < chain.size(); ++i) {
      Entry const* const entry = chain[i]->GetEntry();
      if (!entry) continue;
      bool const propagates = entry->propagatingAccess->any();
      if (propagates || entry->access->any()) {
         end = deniedEnd || propagates ? deniedEnd : i;
         break;
      }
      deniedEnd = i + 1;
   }
   for (Node* node : chain.first(end)) node->view = {_viewAccess, _noAccess};
   return end > 0;
}

bool PermissionTree::HasPrivilege(int index) const {
   return std::ranges::any_of(_nodes, [&](auto const& node) {
      Entry const* const entry = node.second.GetEntry();
      return entry && (entry->access->test(index) || entry->propagatingAccess->test(index));
   });
}

EntityAccess const* PermissionTree::GetAccessForEntity(std::string const& entityId,
                                                       ParentChain const& chain) {
   return Decide(entityId, chain.firstAncestors.begin(), chain);
}

EntityAccess const* PermissionTree::GetAccessForParent(ParentChain const& chain) {
   // Needs a parent, as front() of an empty chain is undefined. The second chain is still the
   // child's.
   return Decide(chain.firstAncestors.front(), std::next(chain.firstAncestors.begin()), chain);
}

EntityAccess const* PermissionTree::Decide(std::string const& entityId, Ancestor parent,
                                           ParentChain const& chain) {
   if (Entry const* entry = FindEntry(entityId)) return entry->access;
   // Null, unlike _noAccess, says that there is neither an entry nor a parent.
   if (parent == chain.firstAncestors.end()) return nullptr;

   EntityAccess const* const first = FindParentAccess(parent, chain.firstAncestors.end());
   EntityAccess const* const second =
      FindParentAccess(chain.secondAncestors.begin(), chain.secondAncestors.end());
   if (second == _noAccess) return first;
   std::vector<int> roleIds = first->roleIds;
   roleIds.insert(roleIds.end(), second->roleIds.begin(), second->roleIds.end());
   return AccessOf(roleIds);
}

// The nearest entry hides those beyond it, even if it propagates nothing.
EntityAccess const* PermissionTree::FindParentAccess(Ancestor first, Ancestor end) const {
   for (; first != end; ++first)
      if (Entry const* entry = FindEntry(*first)) return entry->propagatingAccess;
   return _noAccess;
}

// The newcomer's neighbour in the table goes: a hit then has no order of use to keep up.
void PermissionTree::SetCachedAccess(std::string const& entityId, EntityAccess const* access,
                                     int limit) {
   auto const added = _accessCache.try_emplace(entityId, access).first;
   // With a limit of 0 or less nothing is evicted. Past this line the table has at least two
   // entries, so the neighbour, found at the start if the newcomer is last, is never the newcomer
   // itself.
   if (limit <= 0 || _accessCache.size() <= size_t(limit)) return;
   auto const next = std::next(added);
   _accessCache.erase(next == _accessCache.end() ? _accessCache.begin() : next);
}

}
