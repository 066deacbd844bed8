#include "proxy/relay.h"

#include <array>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using System::Stream;

// Then other connections get the worker.
static constexpr int kMaxBlocksAtOnce = 8;

// Most buffers come back within microseconds, and to the same thread. They are too large for the
// allocator's own short cuts.
static thread_local std::array<std::unique_ptr<char[]>, 2> sSpareBuffers;

char* RelayBuffer::Get() {
   for (auto& spare : sSpareBuffers)
      if (!_bytes) _bytes.swap(spare);
   if (!_bytes) _bytes = std::make_unique_for_overwrite<char[]>(kSize);
   return _bytes.get();
}

void RelayBuffer::Release() {
   for (auto& spare : sSpareBuffers)
      if (!spare) spare.swap(_bytes);
   _bytes.reset();
}

RelayStream::RelayStream(Stream* stream)
   : _stream(stream), _base(dynamic_cast<System::StreamBase*>(stream)) {}

std::string_view RelayStream::WriteSome(std::string_view bytes) const {
   return _base ? bytes.substr(_base->WriteSome({&bytes, 1})) : bytes;
}

bool RelayStream::IsReadable() const {
   try {
      return _base && _base->WaitReadable(0);
   } catch (Exception const&) {  // the next wait hears of it too
      return false;
   }
}

void Relay::StartRelay(Stream* source, Stream* sink) {
   _source = RelayStream(source);
   _sink = RelayStream(sink);
   AwaitBlock();
}

void Relay::AwaitBlock() {
   _buffer.Release();
   try {
      _source->AsyncRead(nullptr, 0, WhileRunning([this](Stream*, Exception* error, int) {
                            error ? Failed(Step::Read, *error) : CopyBlocks();
                         }));
   } catch (Exception const& error) {
      Failed(Step::StartRead, error);
   }
}

void Relay::CopyBlocks() {
   unsigned const run = _run;
   for (int blocks = 1;; blocks++) {
      std::string_view block;
      try {
         char* const buffer = _buffer.Get();
         block = {buffer, size_t(_source->Read(buffer, RelayBuffer::kSize))};
      } catch (Exception const& error) {
         _buffer.Release();
         return Failed(Step::Read, error);
      }
      if (block.empty()) {
         _buffer.Release();
         return SourceEnded();
      }
      BlockRead(block);
      if (_run != run || !WriteBlock(block)) return;
      BlockWritten();
      if (_run != run) return;
      if (block.size() < RelayBuffer::kSize || blocks == kMaxBlocksAtOnce || !_source.IsReadable())
         return AwaitBlock();
   }
}

// True when all of it is out.
bool Relay::WriteBlock(std::string_view block) {
   if (!_sink.Get()) return true;
   Step step = Step::Write;
   try {
      std::string_view const rest = _sink.WriteSome(block);
      if (rest.empty()) return true;
      step = Step::StartWrite;
      _sink->AsyncWrite(rest.data(), int(rest.size()),
                        WhileRunning([this](Stream*, Exception* error) { WriteDone(error); }));
   } catch (Exception const& error) {
      WriteFailed(step, error);
   }
   return false;
}

// Nobody has to hear of a sink that is done with.
void Relay::WriteFailed(Step step, Exception const& error) {
   unsigned const run = _run;
   if (_sink.Get()) Failed(step, error);
   DropRest();
   if (_run == run) AwaitBlock();
}

void Relay::WriteDone(Exception* error) {
   if (error) return WriteFailed(Step::Write, *error);
   unsigned const run = _run;
   BlockWritten();
   if (_run == run) AwaitBlock();
}

}
