#pragma once

#include <string>

#include <tavrik/service/config.h>

#include "main/config/configBackend.h"
#include "main/config/configNode.h"

namespace Tavrik::Service {

// What all configurations share: the tree and the views on it. A storage format derives from this
// class and adds loading and writing. Its back end is null when the tree lives in memory only.
class ConfigBase : public Config, public virtual ObjectImpl {
public:
   using Node = ConfigNode;
   class ViewBase;

   explicit ConfigBase(ConfigBackend* backend);
   // Empties the tree. Views that are still held find nothing from then on.
   ~ConfigBase() override;

   void GetMainView(Ref<View>& out) override;
   bool GetView(std::string const& path, Ref<View>& out) override;

protected:
   static Ref<ViewBase> CreateView(std::string const& path, ConfigRoot* root);

   // Has an empty tag. Hold its lock while working on nodes, and call no view then: views take the
   // lock themselves.
   Ref<ConfigRoot> const _root;
   Ref<ViewBase> const _mainView;
   Ref<ConfigBackend> const _backend;
};

}
