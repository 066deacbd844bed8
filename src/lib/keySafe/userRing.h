#pragma once

#include <optional>
#include <vector>

#include <tavrik/lib/keySafe.h>

#include "lib/keyLocator/locator.h"

namespace Tavrik::Lib {

struct KeySafeUserRingEntry {
   LocatorPtr locator;
   KeyRef key;
   // Each passphrase locator has a salt of its own, so only this opens the pairs of other rings.
   std::optional<Secret> passphrase;
};

// The key that the passphrase gives for a phrase locator, or null. The state may be null.
KeyRef FollowPassphrase(KeyLocatorState* state, KeyLocator const* locator, char const* passphrase);

}

struct KeySafeUserRing {
   std::vector<Tavrik::Lib::KeySafeUserRingEntry> entries;
};
