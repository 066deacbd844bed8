/*
 * Keeps a tree in which an item put under an array's representative, "#" or "##", also holds for
 * that array's elements, such as "#1f" or "##1_5". Insert and Remove repeat such a change in each
 * element that has a node, and a new element starts as a clone of its representative. So a lookup
 * follows either the element or its representative, not both. subtreeCount is the number of items
 * in a node's subtree, and AddToCounts carries each change up to the root.
 */
#include <tavrik/lib/hst.h>

#include <string>

#include "lib/qudb/containers/hstPath.h"

using namespace Tavrik::Qudb;

namespace {

bool IsRepresentative(std::string_view key) {
   return key == "#" || key == "##";
}

char const* RepresentativeOf(std::string_view key) {
   if (!key.starts_with('#') || IsRepresentative(key)) return nullptr;
   // A key that starts with '#' and isn't "#" has a second character: "##1_5" belongs to "##", and
   // "#1f" to "#".
   return key[1] == '#' ? "##" : "#";
}

// Null when the key is no element's, or the array has no node.
HSTNode* FindRepresentative(HST* tree, HSTNode* parent, std::string_view key) {
   char const* const representative = RepresentativeOf(key);
   return representative ? FindChild(tree, parent, representative) : nullptr;
}

void AddToCounts(HST* tree, HSTNode* node, PoolWord change) {
   for (; node; node = HST_GetParent(tree, node)) node->subtreeCount += change;
}

// The array's first element at or behind `index`, which is moved to it. The other array may lie in
// between: children sort as "#", "##", "##1_5", "#1f".
HSTNode* SeekElement(HST* tree, HSTNode* parent, std::string_view representative, int& index) {
   for (; HSTNode* child = HST_GetChild(tree, parent, index); ++index) {
      std::string_view const key = HST_GetKey(tree, child);
      if (!key.starts_with(representative)) break;
      // The search for "#" passes over "#", "##" and "##1_5" and returns "#1f". The search for
      // "##" ends at "#1f", which lacks the prefix.
      char const* const own = RepresentativeOf(key);
      if (own && own == representative) return child;
   }
   return nullptr;
}

// A new element begins with all that holds for its array.
HSTNode* FindOrMakeChild(HSTAA* tree, HSTNode* parent, std::string_view key) {
   if (HSTNode* child = FindChild(tree, parent, key)) return child;
   HSTNode* const model = FindRepresentative(tree, parent, key);
   if (!model) return AddChild(tree, parent, key);
   HSTNode* const child =
      HST_CloneSubtree(tree, model, tree->cloneValFn, std::string(key).c_str(), parent);
   // The clone brings its items along: if "#" holds 2, the new "#1" starts with 2, and the parent
   // and all nodes above it gain 2.
   if (child) AddToCounts(tree, parent, child->subtreeCount);
   return child;
}

HSTNode* Insert(HSTAA* tree, HSTNode* node, HstPath rest, PoolWord item) {
   while (!rest.AtEnd()) {
      std::string_view const key = rest.Take();
      HSTNode* const child = FindOrMakeChild(tree, node, key);
      if (!child) return nullptr;
      if (IsRepresentative(key)) {
         // Looked up only now, since making the child may have shifted the others. The calls below
         // add nothing to this node's own array, so the index holds.
         int index = FirstChildFrom(tree, node, key);
         for (; HSTNode* element = SeekElement(tree, node, key, index); ++index) {
            if (!Insert(tree, element, rest, item)) return nullptr;
         }
      }
      node = child;
   }
   PoolWord value;
   if (!tree->addValFn(tree, node->value, item, &value)) return nullptr;
   node->value = value;
   AddToCounts(tree, node, 1);
   return node;
}

void Remove(HSTAA* tree, HSTNode* node, HstPath rest, PoolWord item) {
   if (rest.AtEnd()) {
      PoolWord value;
      if (!tree->removeValFn(tree, node->value, item, &value)) return;
      node->value = value;
      AddToCounts(tree, node, -1);
      return;
   }
   std::string_view const key = rest.Take();
   HSTNode* const child = FindChild(tree, node, key);
   if (!child) return;
   if (IsRepresentative(key)) {
      int index = FirstChildFrom(tree, node, key);
      while (HSTNode* element = SeekElement(tree, node, key, index)) {
         Remove(tree, element, rest, item);
         if (element->subtreeCount == 0) {
            // The next child moves to this index, so it isn't raised.
            HST_RemoveSubtree(tree, element);
         } else {
            ++index;
         }
      }
   }
   Remove(tree, child, rest, item);

   HSTNode const* const model = FindRepresentative(tree, node, key);
   // An element with as many items as its representative has none of its own left and can go; a
   // later insertion would clone it again. If "#" holds 2 and "#1" falls from 3 to 2, the nodes
   // above lose those 2. The count is read first, because freeing a subtree overwrites it.
   PoolWord const left = child->subtreeCount;
   if (left == 0 || (model && left == model->subtreeCount)) {
      AddToCounts(tree, node, -left);
      HST_RemoveSubtree(tree, child);
   }
}

}

HSTNode* HSTAA_Insert(HSTAA* tree, char const* path, PoolWord item) {
   return Insert(tree, HST_GetRoot(tree), HstPath(tree, path), item);
}

Bool HSTAA_Remove(HSTAA* tree, char const* path, PoolWord item) {
   Remove(tree, HST_GetRoot(tree), HstPath(tree, path), item);
   return true;
}

HSTNode* HSTAA_FindPrefix(HSTAA* tree, char const* path, Bool* exact) {
   HSTNode* node = HST_GetRoot(tree);
   *exact = false;
   for (HstPath rest(tree, path); !rest.AtEnd();) {
      std::string_view const key = rest.Take();
      HSTNode* child = FindChild(tree, node, key);
      // An element without a node has nothing of its own, so its representative answers for it,
      // and the match still counts as exact.
      if (!child) child = FindRepresentative(tree, node, key);
      if (!child) return node;
      node = child;
   }
   *exact = true;
   return node;
}

size_t HSTAA_GetSubtreeValCount(HSTAA*, HSTNode* node) {
   return node->subtreeCount;
}

Bool HSTAA_IsArrayRep(char const* component) {
   return IsRepresentative(component);
}

char const* HSTAA_GetArrayRep(char const* component) {
   return RepresentativeOf(component);
}

Bool HSTAA_IsArrayIndex(char const* component) {
   return RepresentativeOf(component);
}
