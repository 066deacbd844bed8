#pragma once

#include <tavrik/ref.h>
#include <tavrik/system/stream.h>

namespace Tavrik::System {

// While it lives, the calling thread waits on a stream of a host program's own kind, or on one
// above that. Such a stream doesn't know of a stop: only its Close ends the wait.
class ForeignWait {
public:
   enum Kind { ForServer, ForClient };

   // The caller then looks whether the stop has come already.
   ForeignWait(Stream& stream, Kind kind);
   ForeignWait(ForeignWait const&) = delete;
   ForeignWait& operator=(ForeignWait const&) = delete;
   ~ForeignWait();

   static void CloseAll(Kind kind);

private:
   Ref<Stream> const _stream;
   Kind const _kind;
};

}
