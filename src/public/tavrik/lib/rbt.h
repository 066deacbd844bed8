#pragma once

#include <tavrik/lib/memPool.h>

// Red-black trees in a pool. Equal keys keep the order of their insertion. A node stays valid, with
// its key and value, until it is removed itself. There are four families with the same operations:
//
//   RBT         texts, in the order of strcmp
//   RBTPFP      paths, in the order of RbtPFPCmp
//   RbtInt32    signed numbers
//   RbtVoidPtr  addresses

struct RBTNode {
   PoolWord parent;
   PoolWord left;
   PoolWord right;
   PoolWord color;  // 0 black, 1 red
   PoolWord key;    // the offset of a text's copy, else the key itself
   PoolWord value;
};

struct RBTData {
   PoolWord root;
   PoolWord nil;  // the sentinel, which stands for every missing node
   PoolWord count;
};

struct RBTDescriptor : PoolContainer {
   RBTData* data;
};

struct RBT : RBTDescriptor {};
struct RBTPFP : RBTDescriptor {};
struct RbtInt32 : RBTDescriptor {};
struct RbtVoidPtr : RBTDescriptor {};

extern "C" {

// On the process heap.
TAVRIK_API RBT* RBT_AllocTree();
// Null when the pool is full.
TAVRIK_API RBT* RBT_AllocTreeEx(MemPool* pool);
// Gives a descriptor of the caller's own an empty tree.
TAVRIK_API Bool RBT_CreateTreeData(RBT* tree);
// Null is allowed.
TAVRIK_API void RBT_FreeTree(RBT* tree);
TAVRIK_API void RBT_Clear(RBT* tree);
TAVRIK_API size_t RBT_GetSize(RBT* tree);
// Each returns the previous function and clears the other one.
TAVRIK_API PoolFreeValFn RBT_SetFreeValFn(RBT* tree, PoolFreeValFn fn);
TAVRIK_API PoolMpFreeValFn RBT_SetMpFreeValFn(RBT* tree, PoolMpFreeValFn fn);

// Copies a text. Null for a null text, and when the pool is full.
TAVRIK_API RBTNode* RBT_Insert(RBT* tree, char const* key, PoolWord value);
TAVRIK_API void RBT_Remove(RBT* tree, RBTNode* node);
// Up to `last`, which stays; null is the end.
TAVRIK_API void RBT_RemoveRange(RBT* tree, RBTNode* first, RBTNode* last);

// These give null when there is no such node.
TAVRIK_API RBTNode* RBT_Find(RBT* tree, char const* key);
// The first node that is not less than the key, and the first that is greater.
TAVRIK_API RBTNode* RBT_LowerBound(RBT* tree, char const* key);
TAVRIK_API RBTNode* RBT_UpperBound(RBT* tree, char const* key);
TAVRIK_API RBTNode* RBT_First(RBT* tree);
TAVRIK_API RBTNode* RBT_Next(RBT* tree, RBTNode* node);
// Before null comes the last node.
TAVRIK_API RBTNode* RBT_Prev(RBT* tree, RBTNode* node);

// A text that ends in '/' equals every text that continues it. Else the difference of the first
// bytes that differ, taken as signed.
TAVRIK_API int RbtPFPCmp(char const* a, char const* b);

#define TAVRIK_DECLARE_TREE(Tree, Key)                                               \
   TAVRIK_API Tree* Tree##_AllocTree();                                              \
   TAVRIK_API Tree* Tree##_AllocTreeEx(MemPool* pool);                               \
   TAVRIK_API Bool Tree##_CreateTreeData(Tree* tree);                                \
   TAVRIK_API void Tree##_FreeTree(Tree* tree);                                      \
   TAVRIK_API void Tree##_Clear(Tree* tree);                                         \
   TAVRIK_API size_t Tree##_GetSize(Tree* tree);                                     \
   TAVRIK_API PoolFreeValFn Tree##_SetFreeValFn(Tree* tree, PoolFreeValFn fn);       \
   TAVRIK_API PoolMpFreeValFn Tree##_SetMpFreeValFn(Tree* tree, PoolMpFreeValFn fn); \
   TAVRIK_API RBTNode* Tree##_Insert(Tree* tree, Key key, PoolWord value);           \
   TAVRIK_API void Tree##_Remove(Tree* tree, RBTNode* node);                         \
   TAVRIK_API void Tree##_RemoveRange(Tree* tree, RBTNode* first, RBTNode* last);    \
   TAVRIK_API RBTNode* Tree##_Find(Tree* tree, Key key);                             \
   TAVRIK_API RBTNode* Tree##_LowerBound(Tree* tree, Key key);                       \
   TAVRIK_API RBTNode* Tree##_UpperBound(Tree* tree, Key key);                       \
   TAVRIK_API RBTNode* Tree##_First(Tree* tree);                                     \
   TAVRIK_API RBTNode* Tree##_Next(Tree* tree, RBTNode* node);                       \
   TAVRIK_API RBTNode* Tree##_Prev(Tree* tree, RBTNode* node);

TAVRIK_DECLARE_TREE(RBTPFP, char const*)
TAVRIK_DECLARE_TREE(RbtInt32, int32_t)
TAVRIK_DECLARE_TREE(RbtVoidPtr, void const*)
#undef TAVRIK_DECLARE_TREE
}
