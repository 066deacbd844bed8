#include "lib/qudb/containers/tree.h"

#include <utility>

namespace Tavrik::Qudb {

namespace {

PoolWord constexpr kBlack = 0;
PoolWord constexpr kRed = 1;

struct DataAndSentinel {
   RBTData data;
   RBTNode sentinel;
};

}

RBTData* TreeLinks::Create(Pool pool) {
   auto const block = pool.New<DataAndSentinel>();
   if (!block) return nullptr;
   PoolWord const nil = pool.OffsetOf(&block->sentinel);
   block->sentinel = {.parent = nil, .left = nil, .right = nil};
   block->data = {.root = nil, .nil = nil};
   return &block->data;
}

void TreeLinks::Destroy() {
   if (!_data) return;
   Clear([](RBTNode*) {});
   _pool.Free(std::exchange(_data, nullptr));
}

// Tells the parent of `old`, and the replacement even when it is the sentinel.
void TreeLinks::Replace(PoolWord old, PoolWord replacement) {
   PoolWord const parent = Node(old)->parent;
   if (parent == _data->nil) {
      _data->root = replacement;
   } else {
      (Node(parent)->left == old ? Node(parent)->left : Node(parent)->right) = replacement;
   }
   Node(replacement)->parent = parent;
}

void TreeLinks::Rotate(PoolWord at, Side down, Side up) {
   PoolWord const rising = Node(at)->*up;
   PoolWord const inner = Node(rising)->*down;
   Node(at)->*up = inner;
   if (inner != _data->nil) Node(inner)->parent = at;
   Replace(at, rising);
   Node(rising)->*down = at;
   Node(at)->parent = rising;
}

void TreeLinks::Attach(RBTNode* node, PoolWord below, Side side) {
   PoolWord at = _pool.OffsetOf(node);
   node->parent = below;
   node->left = node->right = _data->nil;
   node->color = kRed;
   (below == _data->nil ? _data->root : Node(below)->*side) = at;
   ++_data->count;

   while (Node(Node(at)->parent)->color == kRed) {
      PoolWord parent = Node(at)->parent;
      PoolWord const grandparent = Node(parent)->parent;
      Side near = &RBTNode::left, far = &RBTNode::right;
      if (Node(grandparent)->left != parent) std::swap(near, far);
      RBTNode* const uncle = Node(Node(grandparent)->*far);
      Node(grandparent)->color = kRed;
      if (uncle->color == kRed) {
         Node(parent)->color = uncle->color = kBlack;
         at = grandparent;
         continue;
      }
      if (Node(parent)->*far == at) {
         Rotate(parent, near, far);
         std::swap(at, parent);
      }
      Node(parent)->color = kBlack;
      Rotate(grandparent, far, near);
   }
   Node(_data->root)->color = kBlack;
}

void TreeLinks::Unlink(RBTNode* node) {
   PoolWord const nil = _data->nil;
   RBTNode* const spliced = node->left == nil || node->right == nil ? node : Next(node);
   PoolWord const splicedAt = _pool.OffsetOf(spliced);
   PoolWord const child = spliced->left != nil ? spliced->left : spliced->right;
   Replace(splicedAt, child);
   if (spliced->color == kBlack) RepairRemoval(child);
   --_data->count;
   if (spliced == node) return;

   // The successor moves, not its key and value: others may hold it.
   Replace(_pool.OffsetOf(node), splicedAt);
   spliced->left = node->left;
   spliced->right = node->right;
   spliced->color = node->color;
   Node(node->left)->parent = Node(node->right)->parent = splicedAt;
}

// The paths through `at` lack one black node.
void TreeLinks::RepairRemoval(PoolWord at) {
   while (at != _data->root && Node(at)->color == kBlack) {
      PoolWord const parentAt = Node(at)->parent;
      RBTNode* const parent = Node(parentAt);
      Side near = &RBTNode::left, far = &RBTNode::right;
      if (parent->left != at) std::swap(near, far);
      if (Node(parent->*far)->color == kRed) {
         Node(parent->*far)->color = kBlack;
         parent->color = kRed;
         Rotate(parentAt, near, far);
      }
      RBTNode* sibling = Node(parent->*far);
      if (Node(sibling->*far)->color == kBlack) {
         sibling->color = kRed;
         if (Node(sibling->*near)->color == kBlack) {
            at = parentAt;
            continue;
         }
         Rotate(parent->*far, far, near);
         sibling = Node(parent->*far);
      }
      sibling->color = parent->color;
      parent->color = Node(sibling->*far)->color = kBlack;
      Rotate(parentAt, near, far);
      at = _data->root;
   }
   Node(at)->color = kBlack;
}

}
