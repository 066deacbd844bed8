/*
 * Cuts the body into blocks, frames them and passes them to the output queue. Write and WriteSome
 * both go through Accept, which buffers data and calls FlushInt for each full block; FlushInt puts
 * the head or a chunk line in front, and Transmit sends the pieces. They differ in what follows:
 * Write may wait for the client, WriteSome leaves a functor to be called. Finish tells the
 * exchange whether the connection can go on.
 */
#include <algorithm>
#include <atomic>
#include <cstdio>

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
   // The smallest size allowed is 545, which leaves 545 - 512 - 16 = 17 bytes for a block. With a
   // block of 0 bytes the loop in Accept would make no progress.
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
   // Runs once per answer. A second run behind the head would throw in SetKeepAlive, and a changed
   // block size must not meet a half-filled buffer.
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
   // A Connection field that is already there wins, such as the one from SendError.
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
   if (IsHeaderSent() && !IsResponseComplete()) _output.WaitOrKeep(GetCommonLimit());
}

bool ResponseImpl::WriteSome(char const* data, int length, Functor<void> const& next) {
   Accept(data, length);
   // When the announced length is reached, Accept has completed the answer, and `next` is not
   // called.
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
      // The bytes are counted already; emptying the rest keeps them from being counted again or
      // buffered.
      rest = {};
   } else if (_buffersWhole) {
      if (_bytesProcessed + length > _exchange->GetHttpSvcConfig()._maxBufferedResponseBytes)
         throw IOException("IO error: Write would exceeded maximum buffered response size");
   } else {
      // With blocks of 101872 bytes, a write of 250000 to an empty buffer sends two blocks and
      // keeps 46256. A block that is just full stays here, so a body of that size can still go out
      // whole, with its length.
      while (GetBuffered() + rest.size() > _blockSize) {
         _output.WaitOrKeep(GetCommonLimit());
         std::string_view const piece = rest.substr(0, _blockSize - GetBuffered());
         FlushInt(false, piece);
         rest.remove_prefix(piece.size());
      }
   }

   int64_t const announced = _header->GetContentLength();
   int64_t const processed = _bytesProcessed + rest.size();
   // With 10 bytes announced, writes of 6 and 4 complete the answer in the second one, without a
   // call to Complete.
   if (announced < 0 || processed < announced) return AppendToBuffer(rest);
   TAVRIK_LOG(GetLogger(), verbose, "HTTP Response: Auto-completing at %1/%2 bytes", processed,
              announced);
   FlushInt(true, rest);
   Finish();
}

void ResponseImpl::FlushToStream() {
   if (_isHead && IsHeaderSent()) return VerifyClientStays();
   // Such a client gets its answer in one piece at the end. For HEAD nothing is buffered, so the
   // count tells whether the handler has written anything.
   if (_clientCaps.needsContentLength || (_isHead ? _bytesProcessed : GetBuffered()) == 0) return;
   FlushInt(_bytesProcessed == _header->GetContentLength());
   _output.Wait();
}

// Behind the head of an answer without a body there is no write that could fail.
void ResponseImpl::VerifyClientStays() {
   if (IsResponseComplete()) return;
   // Only this kind of stream can tell that the peer has gone; for others CanSend has to do.
   auto* const stream = dynamic_cast<System::StreamBase*>(_stream.Get());
   if (stream && stream->HasPeerLeft()) Close();
   if (!CanSend()) throw IOException("IO error: The client has left.");
}

void ResponseImpl::Complete() {
   TAVRIK_LOG(GetLogger(), verbose, "HTTP Response: Complete (processed %1 bytes)",
              _bytesProcessed);
   // A handler may call this after the announced length has already completed the answer. If the
   // last block is out but the exchange doesn't know yet, only Finish is left to do.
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
   _exchange->ResponseCompleted(!isWhole || !CanSend() || !GetKeepAlive());
}

void ResponseImpl::Close() {
   _isClosed = true;
   _exchange->Abort();
}

void ResponseImpl::FlushInt(bool lastBlock, std::string_view data) {
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Flush(lastBlock = %1)", lastBlock);
   if (IsResponseComplete() || !CanSend())
      throw IOException("IO error: Cannot flush -- Already flushed or output not set?");
   PrepareToWrite();
   size_t const size = GetBuffered() + data.size();
   // Must come before AppendHead, which takes this count for the length.
   _bytesProcessed += data.size();

   _front.clear();
   if (!IsHeaderSent()) AppendHead(lastBlock);
   std::string_view footer;
   // Asked only after AppendHead, which may just have chosen chunks. Twelve last bytes go out as
   // "C", the data, and then "0" with an empty line.
   if (_currState == RESPONSE_ACCEPT_WRITE_CHUNKED && !_isHead) {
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
   // The state changes only at the end, because SetContentLength and SetKeepAlive throw once it
   // says that the head is out.
   State next = _currState;
   if (lastBlock) {
      // The whole body is known here, so the real count replaces what was announced: 4 bytes
      // written of 10 give a length of 4. An answer to HEAD keeps the handler's length.
      if (!_isHead || !hasLength) SetContentLength(_bytesProcessed);
   } else {
      // With neither a length nor chunks, the end of the connection is the end of the body, so
      // keep-alive must go.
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

// A whole answer that the client doesn't take moves to the queue in steps: it may be too large to
// be in memory twice.
void ResponseImpl::Transmit(std::string_view data, std::string_view footer) {
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Writing %1 bytes to stream",
              _front.size() + GetBuffered() + data.size() + footer.size());
   constexpr size_t kStep = 64 * 1024;
   _pieces.assign({_front});
   // For 200000 buffered bytes this sends three steps of 65536 and leaves 3392. The first step
   // takes the head along; clearing the pieces afterwards keeps it from going out twice.
   for (std::string step; _buffersWhole && GetBuffered() > kStep; _pieces.clear()) {
      step.resize(kStep);
      _buffer->Flip();
      _buffer->Get(step.data(), step.size());
      _buffer->Compact();
      _pieces.push_back(step);
      std::erase(_pieces, std::string_view());
      _output.Send(_pieces);
   }
   if (GetBuffered() > 0) {
      _buffer->Flip();
      _buffer->Write([this](char const* piece, int size) { _pieces.emplace_back(piece, size); });
   }
   _pieces.insert(_pieces.end(), {data, footer});
   std::erase(_pieces, std::string_view());
   // The pieces point into _front, the buffer and the caller's data, so the buffer can be cleared
   // only after this.
   _output.Send(_pieces);
   if (_buffer) _buffer->Clear();
}

int64_t ResponseImpl::GetCommonLimit() const {
   int64_t const largest = _exchange->GetHttpSvcConfig()._maxBufferedResponseBytes;
   // The cap keeps the doubling from overflowing when the configured maximum is huge.
   return 2 * std::min(largest, INT64_MAX / 2);
}

bool ResponseImpl::SendRest(Functor<void> const& next) {
   if (_output.IsEmpty()) return true;
   return _output.Drain(GetCommonLimit(),
                        [exchange = Ref<Exchange>(_exchange), next](Exception* error) {
                           try {
                              if (error) error->Throw();
                              next.Invoke();
                           } catch (Exception const& failure) {
                              exchange->HandlerFailed(failure);
                           }
                        });
}

// A client that has no room for the line has not read its earlier answers. Unless it holds back its
// body for the line, that can go out with the answer.
void ResponseImpl::SendContinue() {
   if (IsHeaderSent() || !CanSend())
      throw IOException("IO error: Cannot send continue -- not in state where output is valid.");
   static constexpr std::string_view kLine = "HTTP/1.1 100 Continue\r\n\r\n";
   ApplyTimeout();
   // The state is left alone, so the real head can still be changed and sent afterwards.
   _output.Send({&kLine, 1});
   if (!_output.IsEmpty() && _exchange->IsBodyHeldBack()) _output.Wait();
}

}
