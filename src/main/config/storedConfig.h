#pragma once

#include <string>

#include <tavrik/reader.h>
#include <tavrik/system/nativeMutex.h>

#include "main/config/configBase.h"

namespace Tavrik::Service {

// A configuration with a storage. The formats derive from it and say what the stored text means.
// Load and Flush wait for each other; the tree stays usable while the disk works, with the old
// settings until Load has ended.
class StoredConfig : public ConfigBase {
public:
   using ConfigBase::ConfigBase;

   void Load() final;
   bool Flush() final;
   bool Refresh() final { return false; }
   bool IsDirty() final { return false; }

protected:
   // Fills an empty tree that nobody else knows yet. What was read before a failure stays.
   virtual void Parse(Reader* in, ConfigRoot* tree) = 0;
   // The tree as it is stored. Throws InvalidArgumentException for one that Parse could not read
   // again.
   virtual std::string Print() = 0;

private:
   System::NativeMutex _storageLock;
};

}
