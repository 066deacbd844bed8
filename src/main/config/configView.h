#pragma once

#include <string>
#include <vector>

#include "main/config/configBase.h"

namespace Tavrik::Service {

// The view on one path of a tree. It keeps the tree alive, not the configuration.
//
// Every operation takes the tree's lock: one view may serve many threads, as may many views on one
// tree.
class ConfigBase::ViewBase : public Config::View, public ObjectImpl {
public:
   ViewBase(std::string const& path, ConfigRoot* tree);

   bool Get(std::string const& path, int* out) override;
   bool Get(std::string const& path, long long* out) override;
   bool Get(std::string const& path, bool* out) override;
   bool Get(std::string const& path, double* out) override;
   bool Get(std::string const& path, std::string* out) override;
   void Set(std::string const& path, std::string const& value) override;
   void Set(std::string const& path, char const* value) override;
   void Set(std::string const& path, int value) override;
   void Set(std::string const& path, long long value) override;
   void Set(std::string const& path, bool value) override;
   void Set(std::string const& path, double value) override;
   bool Unset(std::string const& path) override;
   bool IsSet(std::string const& path) override;
   bool GetView(std::string const& path, Ref<View>& out) override;
   void CopyView(std::string const& path, View* source) override;
   void MergeView(View* source, bool keepExisting) override;
   bool GetChildren(std::string const& path, std::vector<std::string>* out) override;
   bool GetChildren(std::string const& path, std::string const& tag,
                    std::vector<std::string>* out) override;
   void ImportConfig(std::string const& path, Config& other) override;
   void GenerateId(std::string const& path, std::string* out) override;
   Node* GetRootNode() override;

private:
   class TwoTreesGuard;

   // The rest is called with the tree's lock held.

   // The node that the view's path names, or null. It is looked up again after it was removed.
   Node* GetViewRoot();
   Node* FindNode(std::string const& path);
   // Creates what is missing along the path; returns whether anything was.
   bool CreateNode(std::string const& path, Ref<Node>& out);

   Ref<ConfigRoot> const _tree;
   std::string const _path;
   Ref<Node> _node;
};

}
