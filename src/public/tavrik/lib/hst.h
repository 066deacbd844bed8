#pragma once

#include <tavrik/lib/memPool.h>

// Hierarchical string trees in a pool: a node for each component of a path, each with a value.
// A path's first character is skipped and a final separator ignored; what has at most one character
// names the root. Whatever makes nodes gives null when the pool is full.

struct HSTNode {
   PoolWord parent;
   PoolWord children;  // an ESAData from keys to nodes, or 0
   PoolWord key;
   PoolWord value;
   PoolWord subtreeCount;  // the items here and below; kept by HSTAA_Insert and HSTAA_Remove
};

struct HSTData {
   PoolWord root;
   PoolWord count;
   PoolWord separator;
   PoolWord defaultValue;  // of the root, and of the nodes that are made on the way
   uint32_t childCapacity;
   uint32_t childIncrement;
};

struct HST : PoolContainer {
   HSTData* data;
};

using HSTCloneValFn = Bool (*)(HST* tree, PoolWord value, PoolWord* copy);
using HSTChangeValFn = Bool (*)(HST* tree, PoolWord value, PoolWord item, PoolWord* newValue);

// A tree that knows arrays. Its values are collections of items. An item at "#" or "##" holds for
// all elements of that array ("#1f", "##2_5"), present and future.
struct HSTAA : HST {
   HSTCloneValFn cloneValFn;
   HSTChangeValFn addValFn;
   HSTChangeValFn removeValFn;  // true only when the item was there
};

extern "C" {

// On the process heap.
TAVRIK_API HST* HST_AllocTree(char separator, PoolWord defaultValue, uint32_t childCapacity,
                              uint32_t childIncrement);
TAVRIK_API HST* HST_AllocTreeEx(MemPool* pool, char separator, PoolWord defaultValue,
                                uint32_t childCapacity, uint32_t childIncrement);
// Gives a descriptor of the caller's own a tree with only a root.
TAVRIK_API Bool HST_CreateTreeData(HST* tree, char separator, PoolWord defaultValue,
                                   uint32_t childCapacity, uint32_t childIncrement);
// Null is allowed.
TAVRIK_API void HST_FreeTree(HST* tree);
// Leaves the root, with the default value.
TAVRIK_API void HST_Clear(HST* tree);
// The number of nodes, with the root.
TAVRIK_API size_t HST_GetSize(HST* tree);
// Each returns the previous function and clears the other one. They get default values too.
TAVRIK_API PoolFreeValFn HST_SetFreeValFn(HST* tree, PoolFreeValFn fn);
TAVRIK_API PoolMpFreeValFn HST_SetMpFreeValFn(HST* tree, PoolMpFreeValFn fn);
TAVRIK_API void HSTFreeVal(HST* tree, PoolWord value);

TAVRIK_API HSTNode* HST_Find(HST* tree, char const* path);
// Makes the nodes that are missing, and overwrites the value of the last.
TAVRIK_API HSTNode* HST_Insert(HST* tree, char const* path, PoolWord value);
// Doesn't look whether there is such a child already.
TAVRIK_API HSTNode* HST_InsertChild(HST* tree, HSTNode* parent, char const* key, PoolWord value);
// Copies `source` with all below it to a new child of `parent`. `newKey` may be null. Default
// values are shared, not cloned.
TAVRIK_API HSTNode* HST_CloneSubtree(HST* tree, HSTNode* source, HSTCloneValFn cloneFn,
                                     char const* newKey, HSTNode* parent);
// Not for the root.
TAVRIK_API void HST_RemoveSubtree(HST* tree, HSTNode* node);
// For a node that has no parent yet.
TAVRIK_API HSTNode* HSTInsertChildNode(HST* tree, HSTNode* parent, HSTNode* node);
TAVRIK_API Bool HSTReplaceKey(HST* tree, HSTNode* node, char const* key);

TAVRIK_API HSTNode* HST_GetRoot(HST* tree);
TAVRIK_API HSTNode* HST_GetParent(HST* tree, HSTNode* node);
TAVRIK_API HSTNode* HST_FindChild(HST* tree, HSTNode* node, char const* key);
TAVRIK_API int HST_GetNumChildren(HST* tree, HSTNode* node);
// In the order of their keys; null for an index outside.
TAVRIK_API HSTNode* HST_GetChild(HST* tree, HSTNode* node, int index);
TAVRIK_API char const* HST_GetKey(HST* tree, HSTNode* node);
TAVRIK_API PoolWord HST_GetVal(HST* tree, HSTNode* node);
// Doesn't release the old value.
TAVRIK_API void HST_SetVal(HST* tree, HSTNode* node, PoolWord value);

// The node that got the item. After a failure some elements may have it: HSTAA_Remove takes it
// back, with the nodes that were made for it.
TAVRIK_API HSTNode* HSTAA_Insert(HSTAA* tree, char const* path, PoolWord item);
// Also removes the nodes on the way that hold nothing of their own any more. Needs no memory, and
// gives true whether the item was there or not.
TAVRIK_API Bool HSTAA_Remove(HSTAA* tree, char const* path, PoolWord item);
// The deepest node on the path, where "#" or "##" stands in for an element without a node.
TAVRIK_API HSTNode* HSTAA_FindPrefix(HSTAA* tree, char const* path, Bool* exact);
TAVRIK_API size_t HSTAA_GetSubtreeValCount(HSTAA* tree, HSTNode* node);
// Whether it is "#" or "##".
TAVRIK_API Bool HSTAA_IsArrayRep(char const* component);
// "#" or "##" for an element, else null.
TAVRIK_API char const* HSTAA_GetArrayRep(char const* component);
TAVRIK_API Bool HSTAA_IsArrayIndex(char const* component);
}
