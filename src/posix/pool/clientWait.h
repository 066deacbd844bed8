#pragma once

#include <cstdint>

#include <tavrik/system/stream.h>

#include "posix/pool/threadPoolSettings.h"

namespace Tavrik::System {

// Marks the time in which the calling thread waits for a client to take one piece of output.
//
// Clients must not take a whole group of the pool that way. While more than half of a group's
// workers wait, each of them that has waited for kPatience has its stream closed. That is long
// enough for a good client to lose a packet or its processor, but too long for a queue of bad ones:
// while more than half of the workers are stuck with clients that have not been seen to read, those
// get kShortPatience.
// Threads that are no workers may wait as long as they like.
class ClientWait {
public:
   // Microseconds.
   static constexpr int64_t kPatience = 3'000'000;
   static constexpr int64_t kShortPatience = 400'000;

   explicit ClientWait(Stream& stream, bool isReader = false);
   ClientWait(ClientWait const&) = delete;
   ClientWait& operator=(ClientWait const&) = delete;
   ~ClientWait() { End(); }

   // False when the client has been given up: its stream is closed, or is about to be.
   bool End();

   // The process is ending: from now on no worker waits for a client.
   static void GiveUpAll();

private:
   class Watch;

   Stream& _stream;
   ThreadPoolSettings::LabelInfo const* _group;  // null: not watched
   int64_t const _since;
   bool const _isReader;  // it has taken more than buffers would
   bool _isGivenUp = false;
};

}
