#pragma once

namespace Tavrik::Xml {

// Visits a node and all that is below it, in document order: `enter` when it comes to a node, which
// returns whether to visit the node's children, and `leave` after them. Every node that was entered
// is left. `leave` may take the node out of its tree.
//
// The tree's own links serve as the stack, since a document may be nested deeper than a thread's.
template <class N, class Enter, class Leave>
void Walk(N* top, Enter const& enter, Leave const& leave) {
   for (N* node = top;;) {
      N* next = enter(node) ? node->GetFirstChild() : nullptr;
      while (!next) {
         bool const done = node == top;
         N* const parent = done ? nullptr : node->GetParent();
         next = done ? nullptr : node->GetNextSibling();
         leave(node);
         if (done) return;
         if (!next) node = parent;
      }
      node = next;
   }
}

}
