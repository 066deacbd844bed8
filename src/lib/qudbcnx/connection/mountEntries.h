#pragma once

#include <string>
#include <vector>

#include <tavrik/lib/qudb/context.h>

namespace Tavrik::Qudb {

// An element of a "val/path/": a mount that there is, or that a request wants or no longer wants.
// The paths are canonical.
struct MountEntry {
   std::string local;
   std::string remote;
   bool present = true;
   bool doUnset = true;
};

// `val` is the path of a "val/". A publisher's entries have only `local` and `present`.
int ReadMountEntries(QudbCtx* ctx, std::string const& val, bool isSubscriber,
                     std::vector<MountEntry>& entries);

}
