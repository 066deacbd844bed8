/*
 * Links nodes into trees, moves them within and between trees, and stores the names and attributes
 * of elements. A move holds the child, checks that it is allowed, unlinks it from its old place
 * and only then links it into the new one, so a refused move changes nothing.
 */
#include "main/xml/nodeImpl.h"

#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

#include "main/xml/walk.h"

namespace Tavrik::Xml {

// Null and nodes of other classes both cast to null and fail the assertion.
static NodeImpl* Own(Node* node, char const* assertion) {
   auto* own = dynamic_cast<NodeImpl*>(node);
   TAVRIK_ASSERT_TEXT(own, assertion);
   return own;
}

NodeImpl::~NodeImpl() {
   // From the leaves up, so that no destructor finds children to destroy: a tree may be nested
   // deeper than the stack. Where somebody else holds a node, it keeps what is below it.
   Walk(
      this, [this](NodeImpl* node) { return node == this || node->_refCount.Read() == 1; },
      [this](NodeImpl* node) {
         if (node != this) node->_parent->Unlink(node);
      });
}

void NodeImpl::AppendChild(Node* node) {
   // The old place may hold the only reference, so this one keeps the child alive between
   // unlinking and linking.
   Ref<NodeImpl> const child(Own(node, "node != __null"));
   Reparent(child.Get());
   // Read after the unlinking: if the child was the last one here, _lastChild is now the sibling
   // before it.
   LinkAfter(_lastChild, child);
}

void NodeImpl::InsertAfterChild(Node* node, Node* pos) {
   Ref<NodeImpl> const child(Own(node, "node != __null"));
   Ref<NodeImpl> const position(Own(pos, "pos != __null"));
   CheckIsChild(position.Get());
   // Unlinking the child would remove the very position it is to stand at.
   if (child == position) return;
   Reparent(child.Get());
   LinkAfter(position.Get(), child);
}

void NodeImpl::InsertBeforeChild(Node* node, Node* pos) {
   Ref<NodeImpl> const child(Own(node, "node != __null"));
   Ref<NodeImpl> const position(Own(pos, "pos != __null"));
   CheckIsChild(position.Get());
   if (child == position) return;
   Reparent(child.Get());
   // Read late as well: when b moves before c in "abc", its unlinking makes a the previous sibling
   // of c.
   LinkAfter(position->_prevSibling, child);
}

void NodeImpl::RemoveChild(Node* node) {
   NodeImpl* child = Own(node, "node != __null");
   CheckIsChild(child);
   Unlink(child);
}

void NodeImpl::CheckIsChild(NodeImpl* node) {
   if (node->_parent != this) throw InvalidArgumentException();
}

void NodeImpl::Reparent(NodeImpl* child) {
   if (child == this) throw InvalidArgumentException();
   // Only a node with children can stand above this one. Most have none yet.
   if (child->_firstChild) {
      for (NodeImpl* above = _parent; above; above = above->_parent)
         if (above == child) throw InvalidArgumentException();
   }
   if (child->_parent) child->_parent->Unlink(child);
}

void NodeImpl::LinkAfter(NodeImpl* prev, Ref<NodeImpl> child) {
   // The reference that leads to the place. To put x between a and b it is a's _nextSibling: x
   // takes b from it and it then takes x, all by swapping, so x must come without a next sibling.
   Ref<NodeImpl>& owner = prev ? prev->_nextSibling : _firstChild;
   (owner ? owner->_prevSibling : _lastChild) = child.Get();
   child->_parent = this;
   child->_prevSibling = prev;
   child->_nextSibling.Swap(owner);
   owner.Swap(child);
}

Ref<NodeImpl> NodeImpl::Unlink(NodeImpl* child) {
   NodeImpl* const prev = std::exchange(child->_prevSibling, nullptr);
   // To take b out of "abc", the result gets b, a's _nextSibling gets c from b, and b is left
   // without siblings. If the caller drops the result, the child may end.
   Ref<NodeImpl>& owner = prev ? prev->_nextSibling : _firstChild;
   Ref<NodeImpl> removed;
   removed.Swap(owner);
   owner.Swap(child->_nextSibling);
   (owner ? owner->_prevSibling : _lastChild) = prev;
   child->_parent = nullptr;
   return removed;
}

ElementNode* NodeImpl::LookForTag(NodeImpl* start, std::string const& tag) {
   for (NodeImpl* node = start; node; node = node->_nextSibling.Get()) {
      if (node->GetNodeType() != ElementNodeType) continue;
      auto* element = static_cast<ElementNodeImpl*>(node);
      if (element->HasTag(tag)) return element;
   }
   return nullptr;
}

ElementNode* NodeImpl::GetChildElementByTag(std::string const& tag) {
   return LookForTag(_firstChild.Get(), tag);
}

ElementNode* NodeImpl::GetSiblingElementByTag(std::string const& tag) {
   return LookForTag(_nextSibling.Get(), tag);
}

std::string ElementNodeImpl::GetPrefix() {
   return _tagStart ? _name.substr(0, _tagStart - 1) : "";
}

void ElementNodeImpl::SetName(std::string const& name) {
   // For "soap:Body" the colon is at 4 and the tag starts at 5. A leading colon counts as no
   // prefix.
   size_t const colon = name.find(':');
   if (colon == 0) return SetName("", name.substr(1));
   _name = name;
   _tagStart = colon == name.npos ? 0 : colon + 1;
}

void ElementNodeImpl::SetName(std::string const& prefix, std::string const& tag) {
   _name = prefix.empty() ? tag : prefix + ":" + tag;
   _tagStart = prefix.empty() ? 0 : prefix.size() + 1;
}

bool ElementNodeImpl::GetAttribute(std::string const& name, std::string& value) {
   if (!_attributes) return false;
   auto found = _attributes->find(name);
   if (found == _attributes->end()) return false;
   value = found->second;
   return true;
}

void ElementNodeImpl::GetAttributes(std::map<std::string, std::string>& out) {
   out = _attributes ? *_attributes : Attributes();
}

ElementNodeImpl::Attributes& ElementNodeImpl::MakeAttributes() {
   if (!_attributes) _attributes = std::make_unique<Attributes>();
   return *_attributes;
}

}
