#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// A client has been given up as one of too many slow ones. That has been logged, for all of them.
class SlowClientException : public TimeoutException {
   TAVRIK_EXCEPTION_MEMBERS(SlowClientException)
};

// The one way of an exchange's bytes to its client. What the client doesn't take at once is kept,
// and goes out before anything else. One thread at a time.
//
// Whatever fails here closes the stream: the client has got a part that can't be continued.
class OutputQueue {
public:
   // Gets the failure, or null.
   using Completion = Functor<void, Exception*>;

   OutputQueue() = default;
   OutputQueue(OutputQueue const&) = delete;
   OutputQueue& operator=(OutputQueue const&) = delete;
   ~OutputQueue() { Clear(); }

   // Drops what is kept. The stream is borrowed, and may be null.
   void ResetStream(System::Stream* stream);
   bool IsUsable() const { return _stream != nullptr; }
   bool IsEmpty() const { return _unsent.empty(); }

   // Never waits. No piece may be empty.
   void Send(std::span<std::string_view const> pieces);
   // Returns when everything is out. See ClientWait for clients that take too long.
   void Wait();
   // The same without a thread: false means that `done` will run, on a worker; it must keep the
   // queue alive. True: everything is out. It does wait when the queues of the process would keep
   // more than `commonLimit` bytes without a thread, and when no pool can take over.
   bool Drain(int64_t commonLimit, Completion const& done);

private:
   std::string_view GetPiece() const;
   void PieceSent();
   bool SendPieceLater(Completion const& done);
   void Resume(Exception* error, Completion const& done);
   void Clear();
   void Fail();

   System::Stream* _stream = nullptr;  // null after a failure
   std::string _unsent;                // what the client has not taken yet,
   size_t _sent = 0;                   // and so many bytes in front that it has
   int64_t _takenSinceWait = -1;       // negative until the client has made us wait
   int64_t _charged = 0;               // our share of the common limit
};

}
