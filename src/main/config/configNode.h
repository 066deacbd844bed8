#pragma once

#include <optional>
#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/nativeMutex.h>

namespace Tavrik::Service {

// One level of a configuration: a tag, an id where siblings share the tag, and a value or children,
// never both. Siblings are unique by tag and id and sorted by them.
//
// A parent owns its children, the link back holds no reference. Nodes have no lock of their own:
// whoever works on a configuration's nodes holds the lock of its tree.
class ConfigNode : public ObjectImpl {
public:
   // `id` and `value` may be null: no id is not the same as an empty one.
   ConfigNode(std::string const& tag, std::string const* id, std::string const* value);
   ~ConfigNode() override;

   std::string const& GetTag() const { return _tag; }
   std::string const* GetId() const { return _id ? &*_id : nullptr; }
   std::string const* GetVal() const { return _val ? &*_val : nullptr; }
   ConfigNode* GetParent() const { return _parent; }
   RefVector<ConfigNode> const& GetChildren() const { return _children; }
   int GetNumChildren() const { return static_cast<int>(_children.size()); }
   // The tag, and the id in brackets if there is one: the node's segment of a path.
   void GetName(std::string* out) const;
   // Prints the children's names on standard output, for debugging.
   void PrintChildren() const;

   // A node taken out of its tree is invalid from then on. Views remember nodes: this tells them.
   bool IsValid() const { return _valid; }
   void SetValid(bool valid) { _valid = valid; }

   void SetVal(std::string const& value);
   void UnsetVal() { _val.reset(); }

   // Negative, zero or positive as this node sorts before, with or after the other. Bytes decide,
   // so the id 10 sorts before 9; no id sorts before any id.
   int compare(std::string const& tag, std::string const* id) const;
   int compare(ConfigNode const* other) const { return compare(other->_tag, other->GetId()); }

   bool FindChild(std::string const& tag, std::string const* id, ConfigNode** out) const;
   // Throws InvalidArgumentException when there is such a child already.
   void AddChild(ConfigNode* node);
   // Leaves the node's own subtree and validity alone.
   void RemoveChild(ConfigNode* node);

   // Drops the value, or takes apart everything below this node.
   void ClearSubtree();
   // These add the source's value or children, with all below them, to this node. Where that would
   // give a node both a value and children they throw InvalidArgumentException; what was added
   // before stays. The source must not contain this node.
   void CopySubtree(ConfigNode const* source);  // throws at a child that exists already
   void MergeSubtree(ConfigNode const* source, bool keepExisting);  // which values win
   void ImportSubtree(ConfigNode* source);                          // leaves the source empty
   // Takes what the source holds in place of its own. No view may know the source's tree.
   void ReplaceSubtree(ConfigNode* source) noexcept;

private:
   RefVector<ConfigNode>::const_iterator Position(std::string const& tag,
                                                  std::string const* id) const;
   ConfigNode* AddCopy(ConfigNode const* child);
   void CopyVal(ConfigNode const* source);

   std::string const _tag;
   std::optional<std::string> const _id;
   std::optional<std::string> _val;
   ConfigNode* _parent = nullptr;
   RefVector<ConfigNode> _children;
   bool _valid = true;
};

// The root of a configuration's tree, with the lock that the configuration and all views on it
// share. Nodes may die while it is held: they call no foreign code.
class ConfigRoot : public ConfigNode {
public:
   ConfigRoot() : ConfigNode("", nullptr, nullptr) {}

   System::NativeMutex lock;
};

}
