#pragma once

#include <memory>

#include <tavrik/lib/qudb/pipe.h>
#include <tavrik/lib/qudb/pipeBuf.h>

#include "system/time/deadline.h"

struct z_stream_s;

// The library's own pipes also ask a reader what it holds, and lower its limit.
struct QudbPipeBuf {
   // A pipe stops reading while more than this waits in whole messages.
   static constexpr size_t kMaxBacklog = 1 << 20;

   bool HasMessage() const { return position < wholeEnd; }
   bool IsBackedUp() const { return wholeEnd > position + kMaxBacklog; }

   char* data = nullptr;
   size_t allocated = 0;
   size_t used = 0;
   size_t count = 0;     // bytes added since it was last empty; a compressor may hold some back
   size_t position = 0;  // the next byte to read or send
   size_t wholeEnd = 0;  // reader: where the last whole message ends
   size_t maxMessage = 512 << 20;
   z_stream_s* stream = nullptr;  // only with compression
   bool isWriter = false;
};

namespace Tavrik::Qudb {

using OwnedPipeBuf =
   std::unique_ptr<QudbPipeBuf, std::integral_constant<void (*)(QudbPipeBuf*), QudbPipeBuf_Free>>;

// When a wait for a peer ends. A large message may take any time, as long as it moves by more than
// kSlowest bytes a second.
class ProgressDeadline {
public:
   explicit ProgressDeadline(uint32_t timeoutMs)
      : _timeout(timeoutMs == QUDB_PIPE_NO_TIMEOUT ? -1 : timeoutMs * int64_t{1000}) {}

   // `moved` only grows.
   int64_t After(uint64_t moved) {
      if (moved >= _enough) {
         _enough = moved + 1 + _timeout * kSlowest / 1'000'000;
         _deadline = System::DeadlineAfter(_timeout);
      }
      return _deadline;
   }

private:
   static constexpr int64_t kSlowest = 364;  // 64 KiB in QUDB_PIPE_TIMEOUT_MS

   int64_t const _timeout;
   int64_t _deadline = 0;
   uint64_t _enough = 0;
};

}
