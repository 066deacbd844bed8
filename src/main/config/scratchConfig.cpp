/*
 * Offers a configuration that lives in memory only: it has no backend, so Load and Flush throw,
 * while Refresh reports success and IsDirty reports no changes.
 */
#include <tavrik/exception.h>

#include "main/config/configBase.h"
#include "main/config/configView.h"

namespace Tavrik::Service {

namespace {

class ScratchConfigImpl : public ConfigBase {
public:
   ScratchConfigImpl() : ConfigBase(nullptr) {}

   void Load() override { throw NotSupportedException(); }
   bool Flush() override { throw NotSupportedException(); }
   bool Refresh() override { return true; }
   bool IsDirty() override { return false; }
};

}

void CreateScratchConfig(Ref<Config>& out) {
   out = MakeRef<ScratchConfigImpl>();
}

}
