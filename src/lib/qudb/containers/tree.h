#pragma once

#include <cstring>
#include <type_traits>

#include <tavrik/lib/rbt.h>

#include "lib/qudb/containers/pool.h"

namespace Tavrik::Qudb {

// What a red-black tree does without looking at keys. A view: cheap to make, and it owns nothing.
// Values are the caller's to release.
class TreeLinks {
public:
   TreeLinks(Pool pool, RBTData* data) : _pool(pool), _data(data) {}
   TreeLinks(Pool pool, PoolWord data) : TreeLinks(pool, pool.At<RBTData>(data)) {}

   // An empty tree; null when the pool is full.
   static RBTData* Create(Pool pool);
   // Frees the nodes that are left, and the tree.
   void Destroy();

   size_t Size() const { return _data->count; }
   RBTNode* First() const { return Outermost(_data->root, &RBTNode::left); }
   RBTNode* Last() const { return Outermost(_data->root, &RBTNode::right); }
   RBTNode* Next(RBTNode const* node) const { return Step(node, &RBTNode::right, &RBTNode::left); }
   RBTNode* Prev(RBTNode const* node) const { return Step(node, &RBTNode::left, &RBTNode::right); }

   // The record whose offset is the node's value; null for a null node.
   template <class T>
   T* Record(RBTNode const* node) const {
      return node ? _pool.At<T>(node->value) : nullptr;
   }

   // Takes the node out. It is one block of the pool: free it, or link it into any tree there.
   void Unlink(RBTNode* node);
   void Remove(RBTNode* node) {
      Unlink(node);
      _pool.Free(node);
   }
   // Up to `last`, which stays; null is the end. release(node) comes before each removal.
   template <class Release>
   void RemoveRange(RBTNode* first, RBTNode* last, Release release) {
      while (first && first != last) {
         RBTNode* const next = Next(first);
         release(first);
         Remove(first);
         first = next;
      }
   }
   template <class Release>
   void Clear(Release release) {
      RemoveRange(First(), nullptr, release);
   }

protected:
   using Side = PoolWord RBTNode::*;

   RBTNode* Node(PoolWord offset) const { return _pool.NonNullAt<RBTNode>(offset); }
   // Makes the node a leaf below `parent`, or the root when that is the sentinel.
   void Attach(RBTNode* node, PoolWord parent, Side side);

   Pool _pool;
   RBTData* _data;

private:
   RBTNode* Outermost(PoolWord at, Side side) const {
      if (at == _data->nil) return nullptr;
      while (Node(at)->*side != _data->nil) at = Node(at)->*side;
      return Node(at);
   }
   RBTNode* Step(RBTNode const* node, Side forward, Side back) const {
      if (node->*forward != _data->nil) return Outermost(node->*forward, back);
      for (; node->parent != _data->nil; node = Node(node->parent)) {
         if (Node(node->parent)->*back == _pool.OffsetOf(node)) return Node(node->parent);
      }
      return nullptr;
   }
   void Replace(PoolWord old, PoolWord replacement);
   void Rotate(PoolWord at, Side down, Side up);
   void RepairRemoval(PoolWord at);
};

// The orders. A text lies right behind its node, so that a step down costs one visit to memory.
struct TextOrder {
   using Key = char const*;
   static Key KeyOf(RBTNode const* node) { return reinterpret_cast<Key>(node + 1); }
   static int Compare(Key a, Key b) { return std::strcmp(a, b); }
};

struct PrefixOrder : TextOrder {
   static int Compare(Key a, Key b) { return RbtPFPCmp(a, b); }
};

template <class Number>
struct NumberOrder {
   using Key = Number;
   static Key KeyOf(RBTNode const* node) { return Key(node->key); }
   static int Compare(Key a, Key b) {
      return (PoolWord(a) > PoolWord(b)) - (PoolWord(a) < PoolWord(b));
   }
};

template <>
inline int NumberOrder<int32_t>::Compare(int32_t a, int32_t b) {
   return (a > b) - (a < b);
}

template <class Order>
class Tree : public TreeLinks {
public:
   using Key = typename Order::Key;
   using TreeLinks::TreeLinks;

   static Key KeyOf(RBTNode const* node) { return Order::KeyOf(node); }

   RBTNode* Find(Key key) const {
      for (PoolWord at = _data->root, nil = _data->nil; at != nil;) {
         RBTNode* const node = Visit(at);
         int const order = Order::Compare(key, KeyOf(node));
         if (order == 0) return node;
         at = order < 0 ? node->left : node->right;
      }
      return nullptr;
   }
   RBTNode* LowerBound(Key key) const { return FirstWithOrderBelow(key, 1); }
   RBTNode* UpperBound(Key key) const { return FirstWithOrderBelow(key, 0); }

   // A node that is in no tree yet; null when the pool is full. Linking it can't fail.
   static RBTNode* NewNode(Pool pool, Key key, PoolWord value) {
      RBTNode* const node = AllocateNode(pool, key, 0);
      if (node) node->value = value;
      return node;
   }
   // The same, with a zeroed T in the node's own block as its record.
   template <class T>
   static RBTNode* NewNodeWith(Pool pool, Key key) {
      return AllocateNode(pool, key, sizeof(T));
   }
   // Behind all equal keys.
   void Link(RBTNode* node) {
      PoolWord parent = _data->nil;
      Side side = &RBTNode::left;
      for (PoolWord at = _data->root; at != _data->nil; at = Node(at)->*side) {
         parent = at;
         side =
            Order::Compare(KeyOf(node), KeyOf(Visit(at))) < 0 ? &RBTNode::left : &RBTNode::right;
      }
      Attach(node, parent, side);
   }
   RBTNode* Insert(Key key, PoolWord value) {
      RBTNode* const node = NewNode(_pool, key, value);
      if (node) Link(node);
      return node;
   }

private:
   static constexpr bool kHasTexts = std::is_base_of_v<TextOrder, Order>;

   // Memory brings both children while the keys are compared.
   RBTNode* Visit(PoolWord at) const {
      RBTNode* const node = Node(at);
      for (PoolWord child : {node->left, node->right}) {
         __builtin_prefetch(&Node(child)->left);
         if (kHasTexts) __builtin_prefetch(_pool.NonNullAt<char>(child + sizeof(RBTNode) + 16));
      }
      return node;
   }

   RBTNode* FirstWithOrderBelow(Key key, int limit) const {
      RBTNode* found = nullptr;
      for (PoolWord at = _data->root, nil = _data->nil; at != nil;) {
         RBTNode* const node = Visit(at);
         bool const fits = Order::Compare(key, KeyOf(node)) < limit;
         if (fits) found = node;
         at = fits ? node->left : node->right;
      }
      return found;
   }

   static RBTNode* AllocateNode(Pool pool, Key key, size_t recordSize) {
      size_t textSize = 0;
      if constexpr (kHasTexts) textSize = std::strlen(key) + 1;
      size_t const recordAt = (sizeof(RBTNode) + textSize + 7) & ~size_t(7);
      auto const block = static_cast<char*>(pool.Allocate(recordAt + recordSize));
      if (!block) return nullptr;
      auto const node = reinterpret_cast<RBTNode*>(block);
      if constexpr (kHasTexts) {
         node->key = pool.OffsetOf(std::memcpy(block + sizeof(RBTNode), key, textSize));
      } else {
         node->key = PoolWord(key);
      }
      node->value = pool.OffsetOf(std::memset(block + recordAt, 0, recordSize));
      return node;
   }
};

using TextTree = Tree<TextOrder>;
using PrefixTree = Tree<PrefixOrder>;
using Int32Tree = Tree<NumberOrder<int32_t>>;
using AddressTree = Tree<NumberOrder<void const*>>;

}
