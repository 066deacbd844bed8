#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <string_view>

#include <tavrik/system/stream.h>

namespace Tavrik::System {

class StreamBase;

}

namespace Tavrik::Http {

// A client has been given up as one of too many slow ones. That has been logged, for all of them.
class SlowClientException : public TimeoutException {
   TAVRIK_EXCEPTION_MEMBERS(SlowClientException)
};

// The one way of an exchange's bytes to its client. What the client doesn't take at once is kept,
// and goes out before anything else. One thread at a time.
//
// The queues of the process have a common limit for what they keep while no thread waits.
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
   bool IsEmpty() const { return _pieces.empty(); }

   // Never waits. No piece may be empty.
   void Send(std::span<std::string_view const> pieces);
   // Returns when everything is out. See ClientWait for clients that take too long.
   void Wait();
   // The same for an unfinished answer, but when workers are scarce the rest is kept until more is
   // sent, as far as the common limit allows.
   void WaitOrKeep(int64_t commonLimit);
   // For a finished one, the same without a thread: false means that `done` will run, on a worker;
   // it must keep the queue alive. True: everything is out. It does wait while the common limit is
   // reached, and when no pool can take over.
   bool Drain(int64_t commonLimit, Completion const& done);

private:
   template <class KeepRest>
   bool WaitUnless(KeepRest const& keepRest);
   bool CanWriteSome() const;
   void LimitTime();
   void WaitForASlice();
   void WriteWholePiece();
   int64_t CountTaken();
   bool IsTooSlow();

   size_t WriteSome(std::span<std::string_view const> pieces);
   void SendKept();
   void Keep(std::span<std::string_view const> pieces, size_t written);
   std::string_view GetPiece() const { return std::string_view(_pieces.front()).substr(_sent); }
   void Sent(size_t count);
   bool SendPieceLater(Completion const& done);
   void Resume(Exception* error, Completion const& done);

   bool Charge(int64_t commonLimit);
   void Uncharge();
   void Clear();
   void Fail();

   System::Stream* _stream = nullptr;  // null after a failure
   System::StreamBase* _base;          // the same, if it is one
   std::deque<std::string> _pieces;    // what the client has not taken yet,
   size_t _sent = 0;                   // and so many bytes in front that it has
   int64_t _size = 0;                  // of the pieces
   int64_t _charged = 0;               // so much of it is our share of the common limit
   int64_t _pieceBegin = 0;            // since when the first piece has to go; 0: not yet

   // How fast the client is, since the first wait for it.
   int64_t _waited = 0;
   int64_t _taken = 0;   // what was written, less the growth
   int64_t _unsent = 0;  // of what the system still had of it then
};

}
