/*
 * Keeps a table of peer addresses with the time until which each is refused. Blacklist adds or
 * renews an entry; CloseIfBlacklisted looks up a stream's peer, counts the refusal and closes the
 * stream. The table is touched only under the object's lock, while logging and closing work on
 * local values after its release.
 */
#include "proxy/peerBlacklist.h"

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

namespace Tavrik::Http {

using System::Guard;

// With more entries, those of peers that have never returned are dropped.
static constexpr size_t kMaxUnswept = 1000;

void PeerBlacklist::Blacklist(std::string const& peerAddress) {
   if (_period <= 0 || peerAddress.empty()) return;
   int64_t const now = System::GetMonotonicTime();
   Guard guard(*this);
   // A renewed entry keeps its hangUps, so the warning about the first one isn't repeated.
   _entries[peerAddress].expiry = now + _period;
   if (_entries.size() > kMaxUnswept)
      std::erase_if(_entries, [now](auto const& entry) { return entry.second.expiry < now; });
}

bool PeerBlacklist::CloseIfBlacklisted(System::Stream* stream, std::string const& peerAddress) {
   Entries removed;
   int64_t hangUps = 0;
   {
      Guard guard(*this);
      auto const found = _entries.find(peerAddress);
      if (found == _entries.end()) return false;
      if (found->second.expiry < System::GetMonotonicTime())
         removed.swap(_entries);
      else
         hangUps = ++found->second.hangUps;
   }
   for (auto const& [address, info] : removed)
      TAVRIK_LOG(_logger, info, "Removing stream with peer %1 from blacklist after %2 hangups",
                 address, info.hangUps);
   if (hangUps == 1)
      TAVRIK_LOG(_logger, warning, "Hanging up for the first time on blacklisted stream: %1",
                 stream->ToString());
   if (hangUps > 0) stream->Close();
   return hangUps > 0;
}

}
