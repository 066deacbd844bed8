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

   // Replaces the tree by what is stored, in one step at the end. A file that is missing or can't
   // be opened leaves the tree as it was; one in the wrong format throws, and only what could be
   // read of it is there.
   virtual void Load() = 0;
   // Stores the whole tree. Failures throw and leave the stored one as it was, and so does a crash.
   // What is there and neither a file nor a link, such as a device, stays: FileIOException.
   // A file keeps its owner and group, as far as the caller may give it to them. The writer of a
   // host program's own SystemFactory opens the new file by its name, so nobody else should be able
   // to write to the directory then.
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
   // Takes any tag, also one that the storage can't hold: then Flush fails until it is unset. Let
   // no peer choose tags. InvalidArgumentException where a value would stand beside children.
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
   // Names in the tree's order, which is alphabetical. The second form lists the children with one
   // tag.
   virtual bool GetChildren(std::string const& path, std::vector<std::string>* out) = 0;
   virtual bool GetChildren(std::string const& path, std::string const& tag,
                            std::vector<std::string>* out) = 0;
   // Moves the whole tree of another configuration under a new node.
   virtual void ImportConfig(std::string const& path, Config& other) = 0;
   virtual void GenerateId(std::string const& path, std::string* out) = 0;
   // No reference is added; null when the view's path does not exist.
   virtual ConfigNode* GetRootNode() = 0;
};

// These make an empty configuration. None reads anything: that is Load's work.

// Lives in memory only: Load and Flush throw NotSupportedException.
TAVRIK_API void CreateScratchConfig(Ref<Config>& out);

// Stored in a file. A relative path counts from the working directory of this moment. Flush writes
// the file anew: comments are lost, and siblings are sorted by name. Tags are XML names without
// ":".
TAVRIK_API void CreateXmlFileConfig(std::string const& path, Ref<Config>& out);
// A line for each value: /server[1]/port = "80"
TAVRIK_API void CreateFlatFileConfig(std::string const& path, Ref<Config>& out);
// key = value, with backslash escapes. Flush throws NotSupportedException.
TAVRIK_API void CreatePropertiesFileConfig(std::string const& path, Ref<Config>& out);
// key = "value", with escapes like |0a. One level without ids; keys are read in lower case.
TAVRIK_API void CreateQuxFileConfig(std::string const& path, Ref<Config>& out);

// Stored in the caller's text, which must live as long as the configuration.
TAVRIK_API void CreateXmlStringConfig(std::string& text, Ref<Config>& out);
TAVRIK_API void CreateFlatStringConfig(std::string& text, Ref<Config>& out);

}
