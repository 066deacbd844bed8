/*
 * Moves settings between a backend and the tree. Load parses into a tree of its own and then swaps
 * it in; Flush prints the whole tree before it writes and commits, so a refused tree never reaches
 * Commit.
 */
#include "main/config/storedConfig.h"

#include <climits>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/lib/log.h>
#include <tavrik/system/guard.h>

namespace Tavrik::Service {

void StoredConfig::Load() {
   if (!_backend) throw NotSupportedException();
   System::Guard guard(_storageLock);
   Ref<Reader> in;
   try {
      _backend->Open(in);
   } catch (FileIONotFoundException const&) {
      return;
   } catch (FileIOException const& error) {
      // The next Flush replaces this file.
      Warning("The configuration is there but can't be read: %s", error.what());
      return;
   }
   auto const loaded = MakeRef<ConfigRoot>();
   // Runs after `close`, as destructors go in reverse order, and also when Parse throws: the lines
   // read until then still replace the old settings.
   Finally const replace([&] {
      System::Guard guard(_root->lock);
      _root->ReplaceSubtree(loaded.Get());
   });
   Finally close([this] { _backend->Close(); });
   Parse(in.Get(), loaded.Get());
}

bool StoredConfig::Flush() {
   if (!_backend) throw NotSupportedException();
   System::Guard guard(_storageLock);
   Ref<Writer> out;
   _backend->Open(out);
   Finally close([this] { _backend->Close(); });
   std::string const text = Print();
   if (text.size() > INT_MAX) throw InvalidArgumentException("The settings are too long to store");
   out->Write(text.data(), int(text.size()));
   _backend->Commit();
   return true;
}

}
