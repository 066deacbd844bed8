#include "main/config/configNode.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

namespace Tavrik::Service {

namespace {

std::optional<std::string> CopyOf(std::string const* text) {
   return text ? std::optional(*text) : std::nullopt;
}

[[noreturn]] void ThrowValueAndChildren() {
   throw InvalidArgumentException("Node has both value and children");
}

}

ConfigNode::ConfigNode(std::string const& tag, std::string const* id, std::string const* value)
   : _tag(tag), _id(CopyOf(id)), _val(CopyOf(value)) {}

ConfigNode::~ConfigNode() {
   ClearSubtree();
}

void ConfigNode::GetName(std::string* out) const {
   *out = _tag;
   if (_id) *out += "[" + *_id + "]";
}

void ConfigNode::PrintChildren() const {
   std::string line, name;
   for (auto const& child : _children) {
      child->GetName(&name);
      line += name + "  ";
   }
   std::puts(line.c_str());
}

void ConfigNode::SetVal(std::string const& value) {
   TAVRIK_ASSERT_TEXT(_children.empty(), "_children.size() == 0");
   _val = value;
}

int ConfigNode::compare(std::string const& tag, std::string const* id) const {
   if (int order = _tag.compare(tag)) return order;
   if (_id && id) return _id->compare(*id);
   return (_id ? 1 : 0) - (id ? 1 : 0);
}

RefVector<ConfigNode>::const_iterator ConfigNode::Position(std::string const& tag,
                                                           std::string const* id) const {
   return std::partition_point(_children.begin(), _children.end(),
                               [&](auto const& child) { return child->compare(tag, id) < 0; });
}

bool ConfigNode::FindChild(std::string const& tag, std::string const* id, ConfigNode** out) const {
   auto position = Position(tag, id);
   if (position == _children.end() || (*position)->compare(tag, id) != 0) return false;
   *out = position->Get();
   return true;
}

void ConfigNode::AddChild(ConfigNode* node) {
   TAVRIK_ASSERT_TEXT(!node->_parent, "node->_parent == __null");
   TAVRIK_ASSERT_TEXT(!_val, "_val == __null");
   auto position = Position(node->_tag, node->GetId());
   if (position != _children.end() && (*position)->compare(node) == 0) {
      throw InvalidArgumentException();
   }
   _children.insert(position, Ref<ConfigNode>(node));
   node->_parent = this;
}

void ConfigNode::RemoveChild(ConfigNode* node) {
   TAVRIK_ASSERT_TEXT(node->_parent == this, "node->_parent == this");
   auto position = std::find(_children.begin(), _children.end(), node);
   TAVRIK_ASSERT_TEXT(position != _children.end(), "false");
   node->_parent = nullptr;
   _children.erase(position);
}

void ConfigNode::ClearSubtree() {
   UnsetVal();
   // From the leaves up and without recursion: a stored tree may be deeper than the stack.
   for (ConfigNode* node = this; node != this || !_children.empty();) {
      if (!node->_children.empty()) {
         node = node->_children.back().Get();
         continue;
      }
      ConfigNode* parent = std::exchange(node->_parent, nullptr);
      node->UnsetVal();
      node->SetValid(false);
      parent->_children.pop_back();
      node = parent;
   }
}

void ConfigNode::CopyVal(ConfigNode const* source) {
   if (!_children.empty()) ThrowValueAndChildren();
   _val = source->_val;
}

ConfigNode* ConfigNode::AddCopy(ConfigNode const* child) {
   if (_val) ThrowValueAndChildren();
   auto copy = MakeRef<ConfigNode>(child->_tag, child->GetId(), child->GetVal());
   AddChild(copy.Get());
   return copy.Get();
}

void ConfigNode::CopySubtree(ConfigNode const* source) {
   if (source->_val) return CopyVal(source);
   for (auto const& child : source->_children) {
      AddCopy(child.Get())->MergeSubtree(child.Get(), false);
   }
}

void ConfigNode::MergeSubtree(ConfigNode const* source, bool keepExisting) {
   if (source->_val && !keepExisting) CopyVal(source);

   std::vector<std::pair<ConfigNode*, ConfigNode const*>> pending{{this, source}};
   while (!pending.empty()) {
      auto [target, from] = pending.back();
      pending.pop_back();
      for (auto const& child : from->_children) {
         ConfigNode* own;
         if (!target->FindChild(child->_tag, child->GetId(), &own)) {
            own = target->AddCopy(child.Get());
         } else if (child->_val && !keepExisting) {
            own->CopyVal(child.Get());
         }
         if (!child->_children.empty()) pending.emplace_back(own, child.Get());
      }
   }
}

void ConfigNode::ImportSubtree(ConfigNode* source) {
   // Copied, not moved: views on the source's tree remember its nodes and go by that tree's lock.
   CopySubtree(source);
   source->ClearSubtree();
}

void ConfigNode::ReplaceSubtree(ConfigNode* source) noexcept {
   ClearSubtree();
   _val.swap(source->_val);
   _children.swap(source->_children);
   for (auto const& child : _children) child->_parent = this;
}

}
