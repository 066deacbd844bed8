#include "main/config/configBase.h"

#include "main/config/configView.h"

namespace Tavrik::Service {

ConfigBase::ConfigBase(ConfigBackend* backend)
   : _root(MakeRef<ConfigRoot>()), _mainView(CreateView("/", _root.Get())), _backend(backend) {}

ConfigBase::~ConfigBase() {
   _mainView->Unset("/");
}

void ConfigBase::GetMainView(Ref<View>& out) {
   _mainView->GetView("", out);
}

bool ConfigBase::GetView(std::string const& path, Ref<View>& out) {
   return _mainView->GetView(path, out);
}

Ref<ConfigBase::ViewBase> ConfigBase::CreateView(std::string const& path, ConfigRoot* root) {
   return MakeRef<ViewBase>(path, root);
}

}
