#pragma once

#include <memory>
#include <new>
#include <string_view>

#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/stream.h>

namespace Tavrik::System {
class StreamBase;
}

namespace Tavrik::Http {

// Room for bytes that are under way. It has memory only from Get to Release, and none is zeroed.
class RelayBuffer {
public:
   static constexpr int kSize = 102400;

   char* Get();
   void Release();

private:
   std::unique_ptr<char[]> _bytes;
};

// A stream, with the short cuts that the library's own streams have.
class RelayStream {
public:
   RelayStream() = default;
   explicit RelayStream(System::Stream* stream);

   Ref<System::Stream> const& Get() const { return _stream; }
   System::Stream* operator->() const { return _stream.Get(); }

   // Writes as much as goes without waiting, and returns the rest.
   std::string_view WriteSome(std::string_view bytes) const;
   // True when a read is known not to wait.
   bool IsReadable() const;

private:
   Ref<System::Stream> _stream;
   System::StreamBase* _base = nullptr;
};

// Copies one stream to another, block by block: waits without a buffer, reads on the worker, and
// writes there too as far as the sink takes it at once. The next block is read only when the last
// one is out.
//
// Everything runs under the lock of the owner, which the relay doesn't keep alive: only what is
// outstanding holds the two.
class Relay : public ObjectImpl {
public:
   void StartRelay(System::Stream* source, System::Stream* sink);
   // What is outstanding completes unheard. The streams are left as they are.
   void StopRelay() { _run++; }
   // The sink takes no more: what else the source sends is dropped, up to its end.
   void DropRest() { _sink = {}; }

protected:
   enum class Step { StartRead, Read, StartWrite, Write };

   explicit Relay(System::LockableObjectImpl& owner) : _owner(owner) {}

   // A completion that runs `action` under the lock, unless StopRelay is called before. For lack of
   // memory it closes all: nobody else would go on.
   template <class Action>
   auto WhileRunning(Action action) {
      return [owner = Ref(&_owner), self = Ref(this), run = _run, action](auto... arguments) {
         System::Guard guard(*owner);
         if (self->_run != run) return;
         try {
            action(arguments...);
         } catch (std::bad_alloc const&) {
            self->CloseAll();
         }
      };
   }

private:
   // All of these may stop the relay. Behind SourceEnded and a failure of the source it does
   // nothing more. When a write has failed, it drops the rest. BlockRead may shorten the block.
   virtual void BlockRead(std::string_view& block) {}
   virtual void BlockWritten() {}
   virtual void SourceEnded() = 0;
   virtual void Failed(Step step, Exception const& error) = 0;
   // All connections of the owner.
   virtual void CloseAll() = 0;

   void AwaitBlock();
   void CopyBlocks();
   bool WriteBlock(std::string_view block);
   void WriteDone(Exception* error);
   void WriteFailed(Step step, Exception const& error);

   System::LockableObjectImpl& _owner;
   RelayStream _source, _sink;
   RelayBuffer _buffer;
   unsigned _run = 0;
};

}
