#include "http/httpSvc/outputQueue.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

#include <tavrik/finally.h>
#include <tavrik/system/clock.h>

#include "posix/pool/clientWait.h"
#include "posix/pool/foreignWait.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using Pieces = std::span<std::string_view const>;
using System::ClientWait;

// Those of a piece: the write time-out is that of one piece, however large the answer is.
static constexpr size_t kLeastPiece = 1024, kLargestPiece = 256 * 1024;

// What all queues keep for clients that no thread waits for.
static constinit std::atomic<int64_t> sKeptBytes = 0;

static size_t GetSize(Pieces pieces) {
   size_t size = 0;
   for (std::string_view piece : pieces) size += piece.size();
   return size;
}

void OutputQueue::ResetStream(System::Stream* stream) {
   Clear();
   _stream = stream;
   _base = dynamic_cast<System::StreamBase*>(stream);
   _waited = 0;
}

// Returns how many bytes the stream has taken at once.
size_t OutputQueue::WriteSome(Pieces pieces) {
   size_t written = 0;
   while (_base && !pieces.empty()) {
      Pieces const batch = pieces.first(std::min(pieces.size(), System::StreamBase::kMaxPieces));
      size_t const count = _base->WriteSome(batch);
      written += count;
      if (count < GetSize(batch)) break;
      pieces = pieces.subspan(batch.size());
   }
   _taken += written;
   return written;
}

void OutputQueue::Send(Pieces pieces) {
   Finally fail([this] { Fail(); });
   size_t const sent = _sent;
   SendKept();
   // Nobody has tried since the last call, so the client is not to blame for the time in between.
   if (_sent != sent) _pieceBegin = 0;
   Keep(pieces, IsEmpty() ? WriteSome(pieces) : 0);
   fail.Dismiss();
}

void OutputQueue::SendKept() {
   while (!IsEmpty()) {
      std::string_view const piece = GetPiece();
      size_t const written = WriteSome({&piece, 1});
      Sent(written);
      if (written < piece.size()) return;
   }
}

// The pieces lie apart, so that each can be let go when it is out, and none is ever copied again.
void OutputQueue::Keep(Pieces pieces, size_t written) {
   size_t left = GetSize(pieces) - written;
   _size += left;
   for (std::string_view piece : pieces) {
      size_t const gone = std::min(written, piece.size());
      written -= gone;
      piece.remove_prefix(gone);
      while (!piece.empty()) {
         if (IsEmpty() || _pieces.back().size() == _pieces.back().capacity())
            _pieces.emplace_back().reserve(std::clamp(left, kLeastPiece, kLargestPiece));
         std::string& last = _pieces.back();
         size_t const count = std::min(piece.size(), last.capacity() - last.size());
         last += piece.substr(0, count);
         piece.remove_prefix(count);
         left -= count;
      }
   }
}

void OutputQueue::Sent(size_t count) {
   _sent += count;
   if (_sent < _pieces.front().size()) return;
   _size -= _sent;
   _pieces.pop_front();
   _sent = 0;
   _pieceBegin = 0;
   Uncharge();
}

void OutputQueue::Wait() {
   WaitUnless([] { return false; });
}

void OutputQueue::WaitOrKeep(int64_t commonLimit) {
   if (_charged == _size) return;  // nothing new
   // Others need room too, and files are sent in small pieces that no thread should wait for.
   WaitUnless([&] {
      return ClientWait::IsCrowded() && _size <= commonLimit / 2 && CanWriteSome() &&
             Charge(commonLimit - commonLimit / 16);
   });
}

bool OutputQueue::Drain(int64_t commonLimit, Completion const& done) {
   bool canSendLater = true;
   return WaitUnless([&] {
      if (!canSendLater || !Charge(commonLimit)) return false;
      return canSendLater = SendPieceLater(done);
   });
}

// True when everything is out, false when `keepRest` has taken care of the rest; another thread may
// be using the queue then.
template <class KeepRest>
bool OutputQueue::WaitUnless(KeepRest const& keepRest) {
   Finally fail([this] { Fail(); });
   while (!IsEmpty()) {
      LimitTime();
      if (ClientWait::IsEnding()) throw SlowClientException();
      if (keepRest()) {
         fail.Dismiss();
         return false;
      }
      if (IsTooSlow()) {
         ClientWait::GiveUp(*_stream);
         throw SlowClientException();
      }
      WaitForASlice();
   }
   fail.Dismiss();
   return true;
}

// A host program's own kind of stream can't, nor can TLS over one: they only wait.
bool OutputQueue::CanWriteSome() const {
   return _base && _base->HoldDescriptor();
}

void OutputQueue::LimitTime() {
   if (!_pieceBegin)
      _pieceBegin = System::GetMonotonicTime();
   else if (_base)
      _base->LimitWrite(_pieceBegin);
}

// A full socket becomes writable only when a third of its buffer has gone, but takes more before.
void OutputQueue::WaitForASlice() {
   ClientWait const wait;
   if (!CanWriteSome()) return WriteWholePiece();
   if (_waited == 0) {
      _taken = 0;
      _unsent = _base->CountUnsent();
   }
   int64_t const begin = System::GetMonotonicTime();
   _base->WaitWritable(ClientWait::kSlice);
   // That this thread wakes up late is no fault of the client.
   _waited += std::min(System::GetMonotonicTime() - begin, ClientWait::kSlice);
   SendKept();

   constexpr int64_t kMemory = 3'600'000;
   if (_waited <= kMemory) return;
   _taken = CountTaken() / 2;
   _waited /= 2;
}

void OutputQueue::WriteWholePiece() {
   System::ForeignWait const foreign(*_stream, System::ForeignWait::ForClient);
   if (ClientWait::IsEnding()) throw SlowClientException();
   try {
      _stream->Write(GetPiece().data(), int(GetPiece().size()));
   } catch (Exception const&) {
      if (ClientWait::IsEnding()) throw SlowClientException();
      throw;
   }
   Sent(GetPiece().size());
}

int64_t OutputQueue::CountTaken() {
   int64_t const before = std::exchange(_unsent, _base->CountUnsent());
   return _taken -= _unsent - before;
}

bool OutputQueue::IsTooSlow() {
   constexpr int64_t kPeerBuffer = 256 * 1024;  // the peer's system takes so much by itself
   std::optional<double> const least = _base ? ClientWait::GetLeastSpeed(_waited) : std::nullopt;
   return least && (CountTaken() - kPeerBuffer) * 1e6 < *least * _waited;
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
      Sent(GetPiece().size());
      if (!IsEmpty() && SendPieceLater(done)) return;
      Wait();
   } catch (Exception& failure) {
      Fail();
      return done.Invoke(&failure);
   }
   done.Invoke(nullptr);
}

// All that is here. False when the queues would keep more than the limit.
bool OutputQueue::Charge(int64_t commonLimit) {
   int64_t const more = _size - _charged;
   int64_t kept = sKeptBytes;
   while (kept + more <= commonLimit) {
      if (!sKeptBytes.compare_exchange_weak(kept, kept + more)) continue;
      _charged = _size;
      return true;
   }
   return false;
}

// What has gone.
void OutputQueue::Uncharge() {
   if (_charged <= _size) return;
   sKeptBytes -= _charged - _size;
   _charged = _size;
}

void OutputQueue::Clear() {
   _pieces.clear();
   _sent = _size = _pieceBegin = 0;
   Uncharge();
}

void OutputQueue::Fail() {
   Clear();
   if (_stream) std::exchange(_stream, nullptr)->Close();
}

}
