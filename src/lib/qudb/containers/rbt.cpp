#include <tavrik/lib/rbt.h>

#include "lib/qudb/containers/descriptor.h"
#include "lib/qudb/containers/tree.h"

using namespace Tavrik::Qudb;

namespace {

template <class View = TreeLinks>
View ViewOf(RBTDescriptor* tree) {
   return View(&tree->pool, tree->data);
}

bool CreateData(RBTDescriptor* tree) {
   tree->data = TreeLinks::Create(&tree->pool);
   return tree->data;
}

void RemoveRange(RBTDescriptor* tree, RBTNode* first, RBTNode* last) {
   ViewOf(tree).RemoveRange(first, last, [&](RBTNode* node) { ReleaseValue(tree, node->value); });
}

void Clear(RBTDescriptor* tree) {
   RemoveRange(tree, ViewOf(tree).First(), nullptr);
}

void Remove(RBTDescriptor* tree, RBTNode* node) {
   ReleaseValue(tree, node->value);
   ViewOf(tree).Remove(node);
}

void FreeTree(RBTDescriptor* tree) {
   if (!tree) return;
   if (tree->data) Clear(tree);
   ViewOf(tree).Destroy();
   tree->data = nullptr;
   FreeDescriptor(tree);
}

template <class View>
RBTNode* Insert(RBTDescriptor* tree, typename View::Key key, PoolWord value) {
   if (std::is_same_v<typename View::Key, char const*> && !key) return nullptr;
   return ViewOf<View>(tree).Insert(key, value);
}

}

int RbtPFPCmp(char const* a, char const* b) {
   size_t i = 0;
   for (; a[i] == b[i]; ++i) {
      if (a[i] == '\0') return 0;
   }
   if (i > 0 && a[i - 1] == '/' && (a[i] == '\0' || b[i] == '\0')) return 0;
   return int8_t(a[i]) - int8_t(b[i]);
}

// clang-format off
#define DEFINE_TREE(T, View)                                                                       \
   T* T##_AllocTree() { return T##_AllocTreeEx(StdHeap()); }                                       \
   T* T##_AllocTreeEx(MemPool* pool) { return AllocDescriptor<T>(pool, CreateData); }              \
   Bool T##_CreateTreeData(T* tree) { return CreateData(tree); }                                   \
   void T##_FreeTree(T* tree) { FreeTree(tree); }                                                  \
   void T##_Clear(T* tree) { Clear(tree); }                                                        \
   size_t T##_GetSize(T* tree) { return ViewOf(tree).Size(); }                                     \
   PoolFreeValFn T##_SetFreeValFn(T* tree, PoolFreeValFn fn) { return SetRelease(tree, fn); }      \
   PoolMpFreeValFn T##_SetMpFreeValFn(T* tree, PoolMpFreeValFn fn) { return SetRelease(tree, fn); }\
   RBTNode* T##_Insert(T* tree, View::Key key, PoolWord value) {                                   \
      return Insert<View>(tree, key, value);                                                       \
   }                                                                                               \
   void T##_Remove(T* tree, RBTNode* node) { Remove(tree, node); }                                 \
   void T##_RemoveRange(T* tree, RBTNode* first, RBTNode* last) { RemoveRange(tree, first, last); }\
   RBTNode* T##_Find(T* tree, View::Key key) { return ViewOf<View>(tree).Find(key); }              \
   RBTNode* T##_LowerBound(T* tree, View::Key key) { return ViewOf<View>(tree).LowerBound(key); }  \
   RBTNode* T##_UpperBound(T* tree, View::Key key) { return ViewOf<View>(tree).UpperBound(key); }  \
   RBTNode* T##_First(T* tree) { return ViewOf(tree).First(); }                                    \
   RBTNode* T##_Next(T* tree, RBTNode* node) { return ViewOf(tree).Next(node); }                   \
   RBTNode* T##_Prev(T* tree, RBTNode* node) {                                                     \
      return node ? ViewOf(tree).Prev(node) : ViewOf(tree).Last();                                 \
   }
// clang-format on

DEFINE_TREE(RBT, TextTree)
DEFINE_TREE(RBTPFP, PrefixTree)
DEFINE_TREE(RbtInt32, Int32Tree)
DEFINE_TREE(RbtVoidPtr, AddressTree)
