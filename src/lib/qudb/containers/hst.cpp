/*
 * Keeps a tree of nodes in which a path is walked one component at a time. The children of a node
 * are an ESA, sorted by key, whose values are the offsets of the child nodes; it is read directly,
 * but changed through a temporary descriptor from ChildArray. AllocNode makes a node,
 * HSTInsertChildNode links it and FreeNode frees it, and the first and last of these keep the
 * tree's node count. Cloning copies subtreeCount, but no function here counts items in it.
 */
#include <tavrik/lib/hst.h>

#include <span>

#include <tavrik/lib/esa.h>

#include "lib/qudb/containers/descriptor.h"
#include "lib/qudb/containers/hstPath.h"

using namespace Tavrik::Qudb;

namespace {

Pool PoolOf(HST* tree) {
   return &tree->pool;
}

// Its data are null until the first child comes.
ESA ChildArray(HST* tree, HSTNode* node) {
   return {{tree->pool}, PoolOf(tree).At<ESAData>(node->children)};
}

// Every commit looks its paths up here, so reading goes without a descriptor.
std::span<ESAEntry const> ChildEntries(Pool pool, HSTNode const* node) {
   auto const data = pool.At<ESAData>(node->children);
   if (!data) return {};
   return {pool.At<ESAEntry>(data->entries), data->size};
}

// As strcmp. Keys are short: measuring the entry's first would double the cost.
int Compare(Pool pool, ESAEntry const& entry, std::string_view key) {
   // A key has no zero inside, so the scan ends at the entry's terminating zero at the latest.
   // Entry "ab" against "abc" gives 0 - 'c', which is less; "abc" against "ab" gives 'c' - 0,
   // which is greater. Bytes are compared unsigned to agree with strcmp, by which ESA_Insert has
   // sorted them.
   auto const [wanted, found] =
      std::mismatch(key.begin(), key.end(), pool.NonNullAt<char>(entry.key));
   return uint8_t(*found) - (wanted == key.end() ? 0 : uint8_t(*wanted));
}

// What is asked for most is an only child or an array's "#", and comes first.
size_t LowerBound(Pool pool, std::span<ESAEntry const> entries, std::string_view key) {
   // The result is entries.size() when every key is less, so callers have to check it before use.
   auto const less = [&](ESAEntry const& entry) { return Compare(pool, entry, key) < 0; };
   if (entries.empty() || !less(entries.front())) return 0;
   return std::partition_point(entries.begin() + 1, entries.end(), less) - entries.begin();
}

// The new node is counted but not linked: its parent and children are 0. When this gives null, the
// value still belongs to the caller.
HSTNode* AllocNode(HST* tree, std::string_view key, PoolWord value) {
   Pool const pool = PoolOf(tree);
   char const* const copy = pool.Copy(key);
   HSTNode* const node = copy ? pool.New<HSTNode>() : nullptr;
   if (!node) {
      pool.Free(copy);
      return nullptr;
   }
   node->key = pool.OffsetOf(copy);
   node->value = value;
   ++tree->data->count;
   return node;
}

// The descriptor from ChildArray carries no release function, so the array and its keys go, but
// not the child nodes.
void FreeChildArray(HST* tree, HSTNode* node) {
   ESA children = ChildArray(tree, node);
   ESA_FreeArray(&children);
   node->children = 0;
}

// Without its value.
void FreeNode(HST* tree, HSTNode* node) {
   FreeChildArray(tree, node);
   PoolOf(tree).FreeAt(node->key);
   PoolOf(tree).Free(node);
   --tree->data->count;
}

// Children go before their parent. A node on its way out has no use for its count, which serves as
// the index of the next child: no depth costs stack.
void FreeDescendants(HST* tree, HSTNode* top) {
   top->subtreeCount = 0;
   for (HSTNode* node = top;;) {
      // Say the top has children A and C, and A has a child B. The walk goes down to B and frees
      // it, finds no second child in A and frees that, then goes on with C. The arrays still hold
      // offsets of freed nodes, but the index has passed them.
      if (HSTNode* child = HST_GetChild(tree, node, node->subtreeCount++)) {
         node = child;
         node->subtreeCount = 0;
      } else if (node != top) {
         HSTFreeVal(tree, node->value);
         // The parent is read before the node that names it is freed.
         FreeNode(tree, std::exchange(node, HST_GetParent(tree, node)));
      } else {
         break;
      }
   }
   top->subtreeCount = 0;
   FreeChildArray(tree, top);
}

void FreeSubtree(HST* tree, HSTNode* node) {
   FreeDescendants(tree, node);
   HSTFreeVal(tree, node->value);
   FreeNode(tree, node);
}

HSTNode* InsertChild(HST* tree, HSTNode* parent, std::string_view key, PoolWord value) {
   HSTNode* const node = AllocNode(tree, key, value);
   if (!node || HSTInsertChildNode(tree, parent, node)) return node;
   // The value isn't released: after a failure it is still the caller's.
   FreeNode(tree, node);
   return nullptr;
}

}

namespace Tavrik::Qudb {

int FirstChildFrom(HST* tree, HSTNode* node, std::string_view key) {
   return LowerBound(PoolOf(tree), ChildEntries(PoolOf(tree), node), key);
}

HSTNode* FindChild(HST* tree, HSTNode* node, std::string_view key) {
   Pool const pool = PoolOf(tree);
   auto const entries = ChildEntries(pool, node);
   size_t const index = LowerBound(pool, entries, key);
   bool const isThere = index < entries.size() && Compare(pool, entries[index], key) == 0;
   return isThere ? pool.At<HSTNode>(entries[index].value) : nullptr;
}

HSTNode* AddChild(HST* tree, HSTNode* node, std::string_view key) {
   return InsertChild(tree, node, key, tree->data->defaultValue);
}

}

HST* HST_AllocTree(char separator, PoolWord defaultValue, uint32_t childCapacity,
                   uint32_t childIncrement) {
   return HST_AllocTreeEx(StdHeap(), separator, defaultValue, childCapacity, childIncrement);
}

HST* HST_AllocTreeEx(MemPool* pool, char separator, PoolWord defaultValue, uint32_t childCapacity,
                     uint32_t childIncrement) {
   return AllocDescriptor<HST>(pool, [&](HST* tree) {
      return HST_CreateTreeData(tree, separator, defaultValue, childCapacity, childIncrement);
   });
}

Bool HST_CreateTreeData(HST* tree, char separator, PoolWord defaultValue, uint32_t childCapacity,
                        uint32_t childIncrement) {
   Pool const pool = PoolOf(tree);
   tree->data = pool.New<HSTData>();
   if (!tree->data) return false;
   *tree->data = {0, 0, uint8_t(separator), defaultValue, childCapacity, childIncrement};
   // AllocNode counts the root in tree->data, so the data have to be filled in first. A tree
   // without any other node has a size of 1.
   tree->data->root = pool.OffsetOf(AllocNode(tree, "", defaultValue));
   if (!tree->data->root) pool.Free(std::exchange(tree->data, nullptr));
   return tree->data;
}

void HST_FreeTree(HST* tree) {
   if (!tree) return;
   if (tree->data) {
      FreeSubtree(tree, HST_GetRoot(tree));
      // Each freed node is counted down in the data, so they go last.
      PoolOf(tree).Free(std::exchange(tree->data, nullptr));
   }
   FreeDescriptor(tree);
}

void HST_Clear(HST* tree) {
   HSTNode* const root = HST_GetRoot(tree);
   FreeDescendants(tree, root);
   HSTFreeVal(tree, std::exchange(root->value, tree->data->defaultValue));
}

size_t HST_GetSize(HST* tree) {
   return tree->data->count;
}

PoolFreeValFn HST_SetFreeValFn(HST* tree, PoolFreeValFn fn) {
   return SetRelease(tree, fn);
}

PoolMpFreeValFn HST_SetMpFreeValFn(HST* tree, PoolMpFreeValFn fn) {
   return SetRelease(tree, fn);
}

void HSTFreeVal(HST* tree, PoolWord value) {
   ReleaseValue(tree, value);
}

HSTNode* HST_Find(HST* tree, char const* path) {
   HSTNode* node = HST_GetRoot(tree);
   // HstPath drops the first character unseen. With the separator '/', "/a/b" gives "a" and "b",
   // while "" and "/" both mean the root.
   for (HstPath rest(tree, path); node && !rest.AtEnd();) node = FindChild(tree, node, rest.Take());
   return node;
}

HSTNode* HST_Insert(HST* tree, char const* path, PoolWord value) {
   HSTNode* node = HST_GetRoot(tree);
   for (HstPath rest(tree, path); !rest.AtEnd();) {
      std::string_view const key = rest.Take();
      HSTNode* const child = FindChild(tree, node, key);
      // Missing nodes on the way get the default value. If one can't be made, those made before it
      // stay in the tree.
      node = child ? child : AddChild(tree, node, key);
      if (!node) return nullptr;
   }
   node->value = value;
   return node;
}

HSTNode* HST_InsertChild(HST* tree, HSTNode* parent, char const* key, PoolWord value) {
   return InsertChild(tree, parent, key, value);
}

HSTNode* HST_CloneSubtree(HST* tree, HSTNode* source, HSTCloneValFn cloneFn, char const* newKey,
                          HSTNode* parent) {
   PoolWord value = source->value;
   // The default value is one word that many nodes share, so it is taken over as it is and not
   // passed to cloneFn.
   bool const shared = value == tree->data->defaultValue;
   if (!shared && !cloneFn(tree, source->value, &value)) return nullptr;
   HSTNode* const copy = AllocNode(tree, newKey ? newKey : HST_GetKey(tree, source), value);
   if (!copy) {
      if (!shared) HSTFreeVal(tree, value);
      return nullptr;
   }
   copy->subtreeCount = source->subtreeCount;

   bool whole = true;
   for (int i = 0; whole && i < HST_GetNumChildren(tree, source); ++i) {
      whole = HST_CloneSubtree(tree, HST_GetChild(tree, source, i), cloneFn, nullptr, copy);
   }
   // The copy is linked only when it is complete, so after a failure the parent has the same
   // children as before, and the unfinished copy is freed as a whole.
   if (whole && HSTInsertChildNode(tree, parent, copy)) return copy;
   FreeSubtree(tree, copy);
   return nullptr;
}

void HST_RemoveSubtree(HST* tree, HSTNode* node) {
   if (HSTNode* parent = HST_GetParent(tree, node)) {
      // Several children may have this key.
      int index = FirstChildFrom(tree, parent, HST_GetKey(tree, node));
      while (HST_GetChild(tree, parent, index) != node) ++index;
      // The entry goes before the node is freed, or the parent would lead to a freed node.
      ESA children = ChildArray(tree, parent);
      ESA_Remove(&children, index);
   }
   FreeSubtree(tree, node);
}

HSTNode* HSTInsertChildNode(HST* tree, HSTNode* parent, HSTNode* node) {
   Pool const pool = PoolOf(tree);
   ESA children = ChildArray(tree, parent);
   if (!children.data) {
      HSTData const& data = *tree->data;
      if (!ESA_CreateArrayData(&children, data.childCapacity, data.childIncrement)) return nullptr;
      // Needed only when the array is made: growth moves the entries, not the ESAData to which
      // this offset leads. If the insertion below fails, the empty array stays for the next child.
      parent->children = pool.OffsetOf(children.data);
   }
   if (!ESA_Insert(&children, HST_GetKey(tree, node), pool.OffsetOf(node))) return nullptr;
   node->parent = pool.OffsetOf(parent);
   return node;
}

// Changes the node's own key only. The parent's array is sorted by a copy made in ESA_Insert,
// which stays, so lookups there still go by the old key. The new text is copied before the old is
// freed, so a failure changes nothing.
Bool HSTReplaceKey(HST* tree, HSTNode* node, char const* key) {
   Pool const pool = PoolOf(tree);
   char const* const copy = pool.Copy(key);
   if (copy) pool.FreeAt(std::exchange(node->key, pool.OffsetOf(copy)));
   return copy;
}

HSTNode* HST_GetRoot(HST* tree) {
   return PoolOf(tree).At<HSTNode>(tree->data->root);
}

HSTNode* HST_GetParent(HST* tree, HSTNode* node) {
   return PoolOf(tree).At<HSTNode>(node->parent);
}

HSTNode* HST_FindChild(HST* tree, HSTNode* node, char const* key) {
   return FindChild(tree, node, key);
}

int HST_GetNumChildren(HST* tree, HSTNode* node) {
   return ChildEntries(PoolOf(tree), node).size();
}

HSTNode* HST_GetChild(HST* tree, HSTNode* node, int index) {
   auto const entries = ChildEntries(PoolOf(tree), node);
   // A negative index becomes a huge size_t and gives null as well.
   return size_t(index) < entries.size() ? PoolOf(tree).At<HSTNode>(entries[index].value) : nullptr;
}

char const* HST_GetKey(HST* tree, HSTNode* node) {
   return PoolOf(tree).NonNullAt<char>(node->key);
}

PoolWord HST_GetVal(HST*, HSTNode* node) {
   return node->value;
}

void HST_SetVal(HST*, HSTNode* node, PoolWord value) {
   node->value = value;
}
