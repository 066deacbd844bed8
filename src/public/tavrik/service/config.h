#pragma once

#include <string>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::Service {

class ConfigNode;

// A tree of settings, loaded from and written back to some storage. Settings are read and written
// through views. Any thread: all views on a tree share one lock.
class TAVRIK_API Config : public virtual Object {
public:
   class View;

   virtual void Load() = 0;
   // Writes the whole tree; failures throw and leave the stored one as it was.
   virtual bool Flush() = 0;
   virtual bool Refresh() = 0;
   virtual bool IsDirty() = 0;
   virtual void GetMainView(Ref<View>& out) = 0;
   // Always gives a view; true when the path exists.
   virtual bool GetView(std::string const& path, Ref<View>& out) = 0;
};

// A path into a configuration tree. All paths given to it are relative: tags separated by "/", each
// with an id in brackets where siblings share a tag: "server[0002]/port".
//
// The usual reading pattern: set a variable to its default, then Get(path, &variable). An absent
// setting gives false and leaves the variable alone; one that does not convert throws
// NumberFormatException.
class TAVRIK_API Config::View : public virtual Object {
public:
   virtual bool Get(std::string const& path, int* out) = 0;
   virtual bool Get(std::string const& path, long long* out) = 0;
   virtual bool Get(std::string const& path, bool* out) = 0;
   virtual bool Get(std::string const& path, double* out) = 0;
   virtual bool Get(std::string const& path, std::string* out) = 0;
   virtual void Set(std::string const& path, std::string const& value) = 0;
   virtual void Set(std::string const& path, char const* value) = 0;
   virtual void Set(std::string const& path, int value) = 0;
   virtual void Set(std::string const& path, long long value) = 0;
   virtual void Set(std::string const& path, bool value) = 0;
   virtual void Set(std::string const& path, double value) = 0;
   // Removes the node with its subtree, and the ancestors that this leaves empty.
   virtual bool Unset(std::string const& path) = 0;
   virtual bool IsSet(std::string const& path) = 0;
   virtual bool GetView(std::string const& path, Ref<View>& out) = 0;
   virtual void CopyView(std::string const& path, View* source) = 0;
   virtual void MergeView(View* source, bool keepExisting) = 0;
   // Names in the tree's order. The second form lists the children with one tag.
   virtual bool GetChildren(std::string const& path, std::vector<std::string>* out) = 0;
   virtual bool GetChildren(std::string const& path, std::string const& tag,
                            std::vector<std::string>* out) = 0;
   // Moves the whole tree of another configuration under a new node.
   virtual void ImportConfig(std::string const& path, Config& other) = 0;
   virtual void GenerateId(std::string const& path, std::string* out) = 0;
   // No reference is added; null when the view's path does not exist.
   virtual ConfigNode* GetRootNode() = 0;
};

// An empty configuration that lives in memory only.
TAVRIK_API void CreateScratchConfig(Ref<Config>& out);

}
