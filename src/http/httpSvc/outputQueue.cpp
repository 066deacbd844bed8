#include "http/httpSvc/outputQueue.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include <tavrik/finally.h>

#include "posix/pool/clientWait.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using Pieces = std::span<std::string_view const>;

// Buffers that have been full once don't take so much more by themselves.
static constexpr int64_t kProofOfReading = 1 << 20;

// What all queues keep for clients that no thread waits for.
static constinit std::atomic<int64_t> sKeptBytes = 0;

static bool Charge(int64_t size, int64_t limit) {
   int64_t kept = sKeptBytes;
   while (kept + size <= limit)
      if (sKeptBytes.compare_exchange_weak(kept, kept + size)) return true;
   return false;
}

static size_t GetSize(Pieces pieces) {
   size_t size = 0;
   for (std::string_view piece : pieces) size += piece.size();
   return size;
}

// Returns how many bytes the stream has taken at once. A host program's own kind can't do that.
static size_t WriteSome(System::Stream& stream, Pieces pieces) {
   auto* const base = dynamic_cast<System::StreamBase*>(&stream);
   size_t written = 0;
   while (base && !pieces.empty()) {
      Pieces const batch = pieces.first(std::min(pieces.size(), System::StreamBase::kMaxPieces));
      size_t const count = base->WriteSome(batch);
      written += count;
      if (count < GetSize(batch)) break;
      pieces = pieces.subspan(batch.size());
   }
   return written;
}

void OutputQueue::ResetStream(System::Stream* stream) {
   Clear();
   _stream = stream;
   _takenSinceWait = -1;
}

void OutputQueue::Send(Pieces pieces) {
   Finally fail([this] { Fail(); });
   size_t written = IsEmpty() ? WriteSome(*_stream, pieces) : 0;
   if (_takenSinceWait >= 0) _takenSinceWait += written;
   _unsent.reserve(_unsent.size() + GetSize(pieces) - written);
   for (std::string_view piece : pieces) {
      size_t const gone = std::min(written, piece.size());
      written -= gone;
      _unsent += piece.substr(gone);
   }
   fail.Dismiss();
}

void OutputQueue::Wait() {
   Finally fail([this] { Fail(); });
   for (; !IsEmpty(); PieceSent()) {
      _takenSinceWait = std::max<int64_t>(_takenSinceWait, 0);
      System::ClientWait wait(*_stream, _takenSinceWait >= kProofOfReading);
      try {
         _stream->Write(GetPiece().data(), int(GetPiece().size()));
      } catch (Exception const&) {
         if (wait.End()) throw;
      }
      if (!wait.End()) throw SlowClientException();
   }
   fail.Dismiss();
}

bool OutputQueue::Drain(int64_t commonLimit, Completion const& done) {
   if (IsEmpty()) return true;
   if (Charge(_unsent.size(), commonLimit)) {
      _charged = _unsent.size();
      if (SendPieceLater(done)) return false;
   }
   Wait();
   return true;
}

bool OutputQueue::SendPieceLater(Completion const& done) {
   try {
      _stream->AsyncWrite(GetPiece().data(), int(GetPiece().size()),
                          [this, done](System::Stream*, Exception* error) { Resume(error, done); });
      return true;
   } catch (Exception const&) {  // this thread belongs to no pool, or the pool is full or ending
      return false;
   }
}

void OutputQueue::Resume(Exception* error, Completion const& done) {
   try {
      if (error) error->Throw();
      PieceSent();
      if (!IsEmpty() && SendPieceLater(done)) return;
      Wait();
   } catch (Exception& failure) {
      Fail();
      return done.Invoke(&failure);
   }
   done.Invoke(nullptr);
}

// The write time-out is that of one piece, however large the answer is.
std::string_view OutputQueue::GetPiece() const {
   constexpr size_t kPieceSize = 256 * 1024;
   return std::string_view(_unsent).substr(_sent, kPieceSize);
}

void OutputQueue::PieceSent() {
   if (_takenSinceWait >= 0) _takenSinceWait += GetPiece().size();
   _sent += GetPiece().size();
   if (_sent == _unsent.size()) Clear();
}

void OutputQueue::Clear() {
   std::string().swap(_unsent);
   _sent = 0;
   if (_charged) sKeptBytes -= std::exchange(_charged, 0);
}

void OutputQueue::Fail() {
   Clear();
   if (_stream) std::exchange(_stream, nullptr)->Close();
}

}
