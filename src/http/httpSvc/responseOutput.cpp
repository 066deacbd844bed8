#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <utility>

#include <tavrik/assert.h>

#include "http/http/httpHeaderConstants.h"
#include "http/httpSvc/responseBuffer.h"
#include "http/httpSvc/responseImpl.h"
#include "system/stream/streamBase.h"

// How an answer goes out: buffering, framing, completion.
namespace Tavrik::Http {

// So much of a block's size is left to its head and to its chunk lines. Peers see that in the sizes
// of chunks.
constexpr unsigned int kHeadRoom = 512, kFooterRoom = 16;

static constinit std::atomic<unsigned int> sResponseBufferSize = 102400;

void SetBufferSize(unsigned int newSize) {
   TAVRIK_ASSERT_TEXT(newSize > kMinBufferSize, "newSize > minSize");
   sResponseBufferSize = newSize;
}

size_t GetBlockSize() {
   return sResponseBufferSize - kHeadRoom - kFooterRoom;
}

void ResponseImpl::ApplyTimeout() {
   HttpSvcConfig const& config = _exchange->GetHttpSvcConfig();
   if (!_stream) return;
   _stream->SetWriteTimeout(_useAuthenticatedTimeout || IsAuthenticated()
                               ? config._authenticatedWriteTimeout
                               : config._writeTimeout);
}

void ResponseImpl::PrepareToWrite() {
   if (_isPrepared) return;
   ApplyTimeout();
   _exchange->GetClientCapabilities(_clientCaps);
   int64_t const length = _header->GetContentLength();
   TAVRIK_LOG(GetLogger(), verbose,
              "HTTP Response: Client: NeedsContentLength: %1 UnderstandsChunking: %2 CanKeepAlive: "
              "%3 (PresetContentLength %4)",
              _clientCaps.needsContentLength, _clientCaps.understandsChunking,
              _clientCaps.canKeepAlive, length);
   _isHead = _exchange->IsHeadRequest();
   _buffersWhole = _clientCaps.needsContentLength && length < 0;
   _blockSize = GetBlockSize();
   if (!_header->FindField(HttpHeaderConstants::kConnection))
      SetKeepAlive(_clientCaps.canKeepAlive);
   _isPrepared = true;
}

size_t ResponseImpl::GetBuffered() const {
   return _buffer ? _buffer->Position() - _buffer->PrependPosition() : 0;
}

void ResponseImpl::AppendToBuffer(std::string_view data) {
   constexpr size_t kPieceSize = 16384;
   if (!_buffer) _buffer = std::make_unique<DynamicCharBuffer>(kPieceSize, 0);
   _buffer->Append(data.data(), data.size());
   _bytesProcessed += data.size();
}

void ResponseImpl::Write(char const* data, int length) {
   Accept(data, length);
   if (!IsResponseComplete()) AwaitClient();
}

bool ResponseImpl::WriteSome(char const* data, int length, Functor<void> const& next) {
   Accept(data, length);
   return IsResponseComplete() || SendRest(next);
}

bool WriteSome(Response& response, char const* data, int length, Functor<void> const& next) {
   if (auto* const ours = dynamic_cast<ResponseImpl*>(&response))
      return ours->WriteSome(data, length, next);
   response.Write(data, length);
   return true;
}

void ResponseImpl::Accept(char const* data, int length) {
   if (IsResponseComplete())
      throw IOException(
         "IO error: response has been send already and completed; cannot write more");
   TAVRIK_ASSERT_TEXT(length >= 0, "len >= 0");
   if (length == 0) return;
   PrepareToWrite();

   std::string_view rest(data, length);
   if (_isHead) {
      _bytesProcessed += length;
      rest = {};
   } else if (_buffersWhole) {
      if (_bytesProcessed + length > _exchange->GetHttpSvcConfig()._maxBufferedResponseBytes)
         throw IOException("IO error: Write would exceeded maximum buffered response size");
   } else {
      while (GetBuffered() + rest.size() > _blockSize) {
         AwaitClient();
         std::string_view const piece = rest.substr(0, _blockSize - GetBuffered());
         FlushInt(false, piece);
         rest.remove_prefix(piece.size());
      }
   }

   int64_t const announced = _header->GetContentLength();
   int64_t const processed = _bytesProcessed + rest.size();
   if (announced < 0 || processed < announced) return AppendToBuffer(rest);
   TAVRIK_LOG(GetLogger(), verbose, "HTTP Response: Auto-completing at %1/%2 bytes", processed,
              announced);
   FlushInt(true, rest);
   Finish();
}

void ResponseImpl::FlushToStream() {
   if (_clientCaps.needsContentLength || GetBuffered() == 0) return;
   FlushInt(_bytesProcessed == _header->GetContentLength());
   AwaitClient();
}

void ResponseImpl::Complete() {
   TAVRIK_LOG(GetLogger(), verbose, "HTTP Response: Complete (processed %1 bytes)",
              _bytesProcessed);
   if (_currState == RESPONSE_COMPLETE) return;
   if (!IsResponseComplete()) FlushInt(true);
   Finish();
}

// A client that has got another length than announced would take the next answer for a part of this
// one, or the other way round.
void ResponseImpl::Finish() {
   int64_t const announced = _header->GetContentLength();
   bool const isWhole = _isHead || announced < 0 || announced == _bytesProcessed;
   _currState = RESPONSE_COMPLETE;
   _exchange->ResponseCompleted(!isWhole || !GetKeepAlive());
}

void ResponseImpl::Close() {
   _isBroken = true;
   _exchange->Abort();
}

void ResponseImpl::FlushInt(bool lastBlock, std::string_view data) {
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Flush(lastBlock = %1)", lastBlock);
   if (IsResponseComplete() || _isBroken || !_stream)
      throw IOException("IO error: Cannot flush -- Already flushed or output not set?");
   PrepareToWrite();
   size_t const size = GetBuffered() + data.size();
   _bytesProcessed += data.size();

   _front.clear();
   if (!IsHeaderSent()) AppendHead(lastBlock);
   std::string_view footer;
   if (_currState == RESPONSE_ACCEPT_WRITE_CHUNKED) {
      footer = lastBlock ? "\r\n0\r\n\r\n" : "\r\n";
      char line[24];
      if (size > 0)
         _front.append(line, snprintf(line, sizeof(line), "%zX\r\n", size));
      else
         footer.remove_prefix(2);
   }
   Transmit(data, footer);
   if (lastBlock) _currState = RESPONSE_LAST_BLOCK_SENT;
}

// Here it is decided how the client finds the end of the body.
void ResponseImpl::AppendHead(bool lastBlock) {
   bool const hasLength = _header->GetContentLength() >= 0;
   State next = _currState;
   if (lastBlock) {
      if (!_isHead || !hasLength) SetContentLength(_bytesProcessed);
   } else {
      bool const isChunked = !hasLength && _clientCaps.understandsChunking;
      TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Setting chunking to %1", isChunked);
      if (isChunked)
         _header->SetTransferEncoding(HttpHeaderConstants::kChunked);
      else
         SetKeepAlive(_clientCaps.canKeepAlive && hasLength && GetKeepAlive());
      next = isChunked ? RESPONSE_ACCEPT_WRITE_CHUNKED : RESPONSE_ACCEPT_WRITE;
   }
   if (!_exchange->CanReuseStream(lastBlock)) SetKeepAlive(false);
   _header->AppendTo(_front);
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Header size is %1", _front.size());
   _currState = next;
}

static size_t WriteToStream(System::Stream& stream, std::span<std::string_view const> pieces) {
   if (auto* const base = dynamic_cast<System::StreamBase*>(&stream))
      return base->WriteSome(pieces);
   size_t written = 0;
   for (std::string_view piece : pieces) {
      stream.Write(piece.data(), int(piece.size()));
      written += piece.size();
   }
   return written;
}

// What the client doesn't take at once goes into _unsent.
void ResponseImpl::Transmit(std::string_view data, std::string_view footer) {
   size_t const total = _front.size() + GetBuffered() + data.size() + footer.size();
   std::array<std::string_view, System::StreamBase::kMaxPieces> pieces;
   size_t count = 0;
   auto const send = [&] {
      std::span const ready(pieces.data(), std::exchange(count, 0));
      if (ready.empty()) return;
      size_t written = _unsent.empty() ? WriteToStream(*_stream, ready) : 0;
      for (std::string_view piece : ready) {
         size_t const gone = std::min(written, piece.size());
         written -= gone;
         if (gone == piece.size()) continue;
         if (_unsent.empty()) _unsent.reserve(total);
         _unsent += piece.substr(gone);
      }
   };
   auto const add = [&](std::string_view piece) {
      if (piece.empty()) return;
      if (count == pieces.size()) send();
      pieces[count++] = piece;
   };
   try {
      add(_front);
      if (GetBuffered() > 0) {
         _buffer->Flip();
         _buffer->Write([&add](char const* piece, int size) { add({piece, size_t(size)}); });
      }
      add(data);
      add(footer);
      send();
   } catch (...) {
      Close();
      throw;
   }
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Writing %1 bytes to stream", total);
   if (_buffer) _buffer->Clear();
}

// What is to go out next. The write time-out is that of one write, however large the answer is.
std::string_view ResponseImpl::GetUnsent() const {
   constexpr size_t kPieceSize = 256 * 1024;
   return std::string_view(_unsent).substr(_sent, kPieceSize);
}

void ResponseImpl::Sent(size_t count) {
   _sent += count;
   if (_sent < _unsent.size()) return;
   _unsent.clear();
   _sent = 0;
}

void ResponseImpl::AwaitClient() {
   try {
      while (!_unsent.empty()) {
         std::string_view const piece = GetUnsent();
         _stream->Write(piece.data(), int(piece.size()));
         Sent(piece.size());
      }
   } catch (...) {
      Break();
      throw;
   }
}

// The stream can't carry another request yet, even if the answer is complete.
void ResponseImpl::Break() {
   _isBroken = true;
   _stream->Close();
}

bool ResponseImpl::SendRest(Functor<void> const& next) {
   if (_unsent.empty()) return true;
   std::string_view const piece = GetUnsent();
   int const length = int(piece.size());
   try {
      _stream->AsyncWrite(
         piece.data(), length,
         [self = Ref<ResponseImpl>(this), length, next](System::Stream*, Exception* error) {
            self->RestSent(error, length, next);
         });
      return false;
   } catch (Exception const&) {  // this thread belongs to no pool, or the pool is full or ending
   }
   AwaitClient();
   return true;
}

void ResponseImpl::RestSent(Exception* error, int length, Functor<void> const& next) {
   try {
      if (error) {
         Break();
         error->Throw();
      }
      Sent(length);
      if (SendRest(next)) next.Invoke();
   } catch (Exception const& failure) {
      _exchange->HandlerFailed(failure);
   }
}

void ResponseImpl::SendContinue() {
   if (IsHeaderSent() || _isBroken || !_stream)
      throw IOException("IO error: Cannot send continue -- not in state where output is valid.");
   static constexpr std::string_view kLine = "HTTP/1.1 100 Continue\r\n\r\n";
   ApplyTimeout();
   _stream->Write(kLine.data(), int(kLine.size()));
}

}
