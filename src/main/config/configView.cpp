/*
 * Reads and changes a tree of nodes by paths like a/b[id]/c, counted from the node that a view's
 * own path names. A public operation takes the tree's lock, gets that node from GetViewRoot, which
 * remembers it until it becomes invalid, and goes on with FindNode to read or CreateNode to write.
 * Numbers and booleans are kept as text: their overloads leave the locking to those for strings
 * and convert outside the lock. Operations with a second view lock both trees through
 * TwoTreesGuard.
 */
#include "main/config/configView.h"

#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <functional>
#include <new>
#include <optional>
#include <string_view>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>

#include "lib/string/decimal.h"
#include "lib/string/number32.h"

namespace Tavrik::Service {

namespace {

using Node = ConfigNode;
using Position = std::string::size_type;
constexpr Position npos = std::string::npos;

constexpr char kNotAnInteger[] = "Config Value not an integer";

// `end` is where the parser stopped. It is held against the length, not a terminating zero, so a
// text with a zero byte inside is refused.
void RequireWhole(std::string const& text, char const* end, char const* error) {
   if (end != text.c_str() + text.size()) throw NumberFormatException(error);
}

// Reads the segment of a path that begins at or after `pos`: a tag, or a tag with an id in
// brackets. Gives the position after it, or npos when no segment is left.
Position ExtractTagId(std::string const& path, Position pos, std::string* tag, std::string* id,
                      bool* hasId) {
   Position begin = path.find_first_not_of('/', pos);
   if (begin == npos) return npos;
   Position end = std::min(path.find('/', begin), path.size());
   std::string_view segment(path.data() + begin, end - begin);
   // The first opening bracket starts the id and the segment's last character must close it:
   // a[x]y] is the tag a with the id x]y. A slash ends the segment even between brackets, so
   // a[x/y] is refused at a[x.
   Position bracket = segment.find('[');
   *hasId = bracket != npos;
   if (*hasId) {
      if (segment.back() != ']') throw InvalidArgumentException();
      *id = segment.substr(bracket + 1, segment.size() - bracket - 2);
   }
   *tag = segment.substr(0, bracket);
   // May lie one past the path's size; the next search then finds nothing and ends the caller's
   // loop.
   return end + 1;
}

// Cuts the last segment off; false when the path has none.
bool SplitPath(std::string const& path, std::string* parent, std::string* leaf) {
   Position last = path.find_last_not_of('/');
   if (last == npos) return false;
   // Without a slash rfind gives npos, and adding 1 wraps to 0: item has an empty parent.
   Position begin = path.rfind('/', last) + 1;
   *parent = path.substr(0, begin);
   *leaf = path.substr(begin);
   return true;
}

// The node below `start`; null when there is none or no start.
Node* FindNode(Node* start, std::string const& path) {
   std::string tag, id;
   bool hasId;
   Position pos = 0;
   while (start && (pos = ExtractTagId(path, pos, &tag, &id, &hasId)) != npos) {
      if (!start->FindChild(tag, hasId ? &id : nullptr, &start)) return nullptr;
   }
   return start;
}

// The reference keeps the node alive when its parent lets go of it, as it must still be marked
// invalid. The root has no parent: it is only emptied and stays valid.
void Remove(Node* node) {
   Ref<Node> removed(node);
   node->ClearSubtree();
   if (Node* parent = node->GetParent()) {
      parent->RemoveChild(node);
      node->SetValid(false);
   }
}

Ref<Node> AddNode(Node* parent, std::string const& tag, std::string const* id,
                  std::string const& path) {
   if (parent->GetVal()) {
      std::string name;
      parent->GetName(&name);
      throw InvalidArgumentException("Cannot create path " + path + ". Element " + name +
                                     " already has value " + *parent->GetVal());
   }
   Ref<Node> node;
   try {
      node = MakeRef<Node>(tag, id, nullptr);
   } catch (std::bad_alloc const&) {
      throw Exception("Failed to Create child");
   }
   parent->AddChild(node.Get());
   return node;
}

// Follows the path and creates what is missing; returns whether anything was. Creates all of it or,
// when that fails, nothing.
bool CreateNode(Node* root, std::string const& path, Ref<Node>& out) {
   TAVRIK_ASSERT_TEXT(root, "root != __null");
   Node* node = root;
   // Holds the topmost new node only: the later ones hang below it and go with it on failure.
   Ref<Node> created;
   try {
      std::string tag, id;
      bool hasId;
      Position pos = 0;
      while ((pos = ExtractTagId(path, pos, &tag, &id, &hasId)) != npos) {
         std::string const* idOrNull = hasId ? &id : nullptr;
         // FindChild has to leave `node` alone when it finds nothing, as the new child is added to
         // it.
         if (node->FindChild(tag, idOrNull, &node)) continue;
         Ref<Node> child = AddNode(node, tag, idOrNull, path);
         node = child.Get();
         if (!created) created = std::move(child);
      }
   } catch (...) {
      if (created) Remove(created.Get());
      throw;
   }
   out = Ref<Node>(node);
   return static_cast<bool>(created);
}

// A tree copied into a part of itself would never end.
void RefuseToContain(Node const* source, Node const* target) {
   for (Node const* node = target->GetParent(); node; node = node->GetParent()) {
      if (node == source) throw InvalidArgumentException();
   }
}

// Proposes the id after `id`: the last four digits count, 9999 goes on with four more.
std::string NextId(std::string const& id) {
   constexpr Position kDigits = 4;
   Position start = id.size() < kDigits ? npos : id.size() - kDigits;
   // Without four digits at the end the old id becomes a prefix, which sorts before the result:
   // a12 gives a120000.
   if (start == npos || id.find_first_not_of("0123456789", start) != npos) return id + "0000";
   int number = 0;
   std::from_chars(id.data() + start, id.data() + id.size(), number);
   // 10000 would sort before 9999, so GenerateId would find 9999 as the greatest again; 99990000
   // sorts after it.
   if (number == 9999) return id + "0000";
   std::string next = std::to_string(number + 1);
   return id.substr(0, start) + std::string(kDigits - next.size(), '0') + next;
}

}

// Holds the locks of two trees, which may be one. The order is the same on every thread.
class ConfigBase::ViewBase::TwoTreesGuard {
public:
   // Two threads that merge two trees in opposite directions could wait for each other forever if
   // each locked its own tree first. std::less orders unrelated pointers too, where a plain <
   // promises nothing. A tree given twice is locked once.
   TwoTreesGuard(ConfigRoot* one, ConfigRoot* other) : _first(std::min(one, other, before)->lock) {
      if (one != other) _second.emplace(std::max(one, other, before)->lock);
   }

private:
   static constexpr std::less<ConfigRoot*> before{};

   System::Guard<System::NativeMutex> _first;
   std::optional<System::Guard<System::NativeMutex>> _second;
};

ConfigBase::ViewBase::ViewBase(std::string const& path, ConfigRoot* tree)
   : _tree(tree), _path(path) {}

ConfigBase::Node* ConfigBase::ViewBase::GetViewRoot() {
   // The reference keeps a removed node alive so that its validity can still be asked. A null
   // result is looked up again next time.
   if (!_node || !_node->IsValid()) _node = Ref<Node>(Service::FindNode(_tree.Get(), _path));
   return _node.Get();
}

ConfigBase::Node* ConfigBase::ViewBase::FindNode(std::string const& path) {
   return Service::FindNode(GetViewRoot(), path);
}

bool ConfigBase::ViewBase::CreateNode(std::string const& path, Ref<Node>& out) {
   // The view's own node must exist before `path` can start there. The result speaks of `path`
   // alone: for an empty one it is false even when this line created something.
   if (!GetViewRoot()) Service::CreateNode(_tree.Get(), _path, _node);
   return Service::CreateNode(_node.Get(), path, out);
}

ConfigBase::Node* ConfigBase::ViewBase::GetRootNode() {
   System::Guard guard(_tree->lock);
   return GetViewRoot();
}

bool ConfigBase::ViewBase::Get(std::string const& path, std::string* out) {
   System::Guard guard(_tree->lock);
   Node* node = FindNode(path);
   if (!node || !node->GetVal()) return false;
   *out = *node->GetVal();
   return true;
}

bool ConfigBase::ViewBase::Get(std::string const& path, int* out) {
   std::string text;
   if (!Get(path, &text)) return false;
   auto number = Lib::ParseNumber32<int32_t>(text.c_str(), 10);
   RequireWhole(text, number.end, kNotAnInteger);
   *out = number.value;
   return true;
}

bool ConfigBase::ViewBase::Get(std::string const& path, long long* out) {
   std::string text;
   if (!Get(path, &text)) return false;
   char* end;
   // On overflow strtoll gives the nearest limit and still consumes all digits, so such a number
   // passes the check below.
   long long value = strtoll(text.c_str(), &end, 10);
   RequireWhole(text, end, kNotAnInteger);
   *out = value;
   return true;
}

bool ConfigBase::ViewBase::Get(std::string const& path, double* out) {
   std::string text;
   if (!Get(path, &text)) return false;
   char* end;
   double value = Lib::ParseDecimal(text.c_str(), &end);
   RequireWhole(text, end, "Config value not a double");
   *out = value;
   return true;
}

bool ConfigBase::ViewBase::Get(std::string const& path, bool* out) {
   std::string text;
   if (!Get(path, &text)) return false;
   text = StringUtil::ToLower(text);
   if (text != "true" && text != "false") throw NumberFormatException("Config Value not a boolean");
   *out = text == "true";
   return true;
}

void ConfigBase::ViewBase::Set(std::string const& path, std::string const& value) {
   System::Guard guard(_tree->lock);
   Ref<Node> node;
   CreateNode(path, node);
   // Only a node that was there before can have children, so this refusal leaves no new node
   // behind.
   if (node->GetNumChildren()) {
      throw InvalidArgumentException("Config::View::Set failed. Node " + path +
                                     " already has a child.");
   }
   node->SetVal(value);
}

// Without this overload a string literal would go to the one for bool: that conversion is built in
// and wins over making a std::string.
void ConfigBase::ViewBase::Set(std::string const& path, char const* value) {
   Set(path, std::string(value));
}

void ConfigBase::ViewBase::Set(std::string const& path, int value) {
   Set(path, std::to_string(value));
}

void ConfigBase::ViewBase::Set(std::string const& path, long long value) {
   Set(path, std::to_string(value));
}

void ConfigBase::ViewBase::Set(std::string const& path, bool value) {
   Set(path, std::string(value ? "true" : "false"));
}

void ConfigBase::ViewBase::Set(std::string const& path, double value) {
   Set(path, Lib::DecimalText(value));
}

// Climbs while the node is its parent's only child, so that no ancestor is left empty: with a/b/c
// and d set, unsetting a/b/c removes a. The climb may pass the view's own node and reach the root.
bool ConfigBase::ViewBase::Unset(std::string const& path) {
   System::Guard guard(_tree->lock);
   Node* node = FindNode(path);
   if (!node) return false;
   while (node->GetParent() && node->GetParent()->GetNumChildren() == 1) node = node->GetParent();
   Remove(node);
   return true;
}

// Asks for the node, not for a value: with a/b set, a is set too.
bool ConfigBase::ViewBase::IsSet(std::string const& path) {
   System::Guard guard(_tree->lock);
   return FindNode(path);
}

bool ConfigBase::ViewBase::GetView(std::string const& path, Ref<View>& out) {
   bool exists = IsSet(path);
   out = MakeRef<ViewBase>(_path + "/" + path, _tree.Get());
   return exists;
}

void ConfigBase::ViewBase::CopyView(std::string const& path, View* source) {
   auto* from = dynamic_cast<ViewBase*>(source);
   TwoTreesGuard guard(_tree.Get(), from ? from->_tree.Get() : _tree.Get());
   Ref<Node> target;
   CreateNode(path, target);
   if (!from) throw InvalidArgumentException();
   if (Node* node = from->GetViewRoot()) {
      RefuseToContain(node, target.Get());
      target->CopySubtree(node);
   }
}

void ConfigBase::ViewBase::MergeView(View* source, bool keepExisting) {
   auto* from = dynamic_cast<ViewBase*>(source);
   if (!from) throw InvalidArgumentException();
   TwoTreesGuard guard(_tree.Get(), from->_tree.Get());
   // Looked up before the target is created: a source path that names nothing leaves this tree
   // unchanged.
   Node* node = from->GetViewRoot();
   if (!node) return;
   Ref<Node> target;
   CreateNode("", target);
   RefuseToContain(node, target.Get());
   target->MergeSubtree(node, keepExisting);
}

void ConfigBase::ViewBase::ImportConfig(std::string const& path, Config& other) {
   std::string parent, leaf;
   if (!SplitPath(path, &parent, &leaf)) throw InvalidArgumentException();
   Ref<View> source;
   other.GetMainView(source);
   auto* from = dynamic_cast<ViewBase*>(source.Get());
   if (!from || from->_tree == _tree) throw InvalidArgumentException();

   TwoTreesGuard guard(_tree.Get(), from->_tree.Get());
   Ref<Node> target;
   if (!CreateNode(path, target)) throw AlreadyExistsException();
   target->ImportSubtree(from->GetViewRoot());
}

bool ConfigBase::ViewBase::GetChildren(std::string const& path, std::vector<std::string>* out) {
   out->clear();
   System::Guard guard(_tree->lock);
   Node* node = FindNode(path);
   if (!node) return false;
   for (auto const& child : node->GetChildren()) child->GetName(&out->emplace_back());
   return true;
}

bool ConfigBase::ViewBase::GetChildren(std::string const& path, std::string const& tag,
                                       std::vector<std::string>* out) {
   out->clear();
   System::Guard guard(_tree->lock);
   Node* node = FindNode(path);
   if (!node) return false;
   for (auto const& child : node->GetChildren()) {
      if (child->GetTag() == tag) child->GetName(&out->emplace_back());
   }
   return !out->empty();
}

void ConfigBase::ViewBase::GenerateId(std::string const& path, std::string* out) {
   std::string parentPath, tag;
   if (!SplitPath(path, &parentPath, &tag)) throw InvalidArgumentException();

   System::Guard guard(_tree->lock);
   Node* last = nullptr;
   // Children are sorted by tag and then id, so the last match has the greatest id. Nothing is
   // reserved: until that id is set, the next call proposes it again.
   if (Node* parent = FindNode(parentPath)) {
      for (auto const& child : parent->GetChildren()) {
         if (child->GetTag() == tag) last = child.Get();
      }
   }
   // No id sorts before any id, so a last match without one is the only child with this tag.
   if (last && !last->GetId()) throw InvalidArgumentException();
   *out = last ? NextId(*last->GetId()) : "0000";
}

}
