#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

#include <tavrik/service/logger.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// The addresses whose connections are closed at once, for a while. Any thread.
class PeerBlacklist : public System::LockableObjectImpl {
public:
   // With a period of 0 or less nobody is ever on it.
   PeerBlacklist(Service::Logger* logger, int64_t period) : _logger(logger), _period(period) {}

   int64_t GetPeriod() const { return _period; }

   // An empty address stands for a peer that has none.
   void Blacklist(std::string const& peerAddress);
   // A peer that returns after its period empties the whole list.
   bool CloseIfBlacklisted(System::Stream* stream, std::string const& peerAddress);

private:
   struct BlackListInfo {
      int64_t expiry = 0;  // of the monotonic clock
      int64_t hangUps = 0;
   };
   using Entries = std::unordered_map<std::string, BlackListInfo>;

   Ref<Service::Logger> const _logger;
   int64_t const _period;
   Entries _entries;
};

}
