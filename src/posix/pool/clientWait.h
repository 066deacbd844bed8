#pragma once

#include <cstdint>
#include <optional>

#include <tavrik/system/stream.h>

#include "posix/pool/threadPoolHelper.h"

namespace Tavrik::System {

// Marks a moment in which the calling thread waits for a client to take its output.
//
// Clients must not keep a whole group of the pool's workers that way. So a worker waits in slices,
// and looks round in between. In a crowd it keeps the output and goes on, as long as there is
// memory for it. When there is none, and others need the worker, the slowest clients have to go.
//
// Threads that are no workers may wait as long as they like.
class ClientWait {
public:
   static constexpr int64_t kSlice = 20'000;  // microseconds

   ClientWait();
   ClientWait(ClientWait const&) = delete;
   ClientWait& operator=(ClientWait const&) = delete;
   ~ClientWait();

   // With the calling worker more than half of its group would wait, or workers are short.
   static bool IsCrowded();

   // For a worker that has to wait in a crowd, and has done so for its client for so many
   // microseconds. The result is the least speed, in bytes a second, at which that client may stay.
   // It rises while workers are short. None: any will do.
   static std::optional<double> GetLeastSpeed(int64_t waited);
   // The client was slower. The caller closes its stream.
   static void GiveUp(Stream& stream);

   // The process is ending: from now on nobody shall wait for a client.
   static void GiveUpAll();
   static bool IsEnding();

private:
   std::optional<ThreadLabel> const _group;
};

}
