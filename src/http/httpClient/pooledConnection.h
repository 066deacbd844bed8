#pragma once

#include <atomic>
#include <string_view>

#include <tavrik/http/connectionSpec.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/scheduledItem.h>
#include <tavrik/weakLink.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

class HttpConnectionPoolImpl;

// The stream that a pool hands out in place of the real one. While it is idle, the thread pool
// watches its descriptor: a connection that the server closes, or on which it says something
// unasked, is closed and leaves the pool. A stream of the host's own kind can't be watched, and is
// never idle.
//
// The lock is held while the real stream is asked, so nobody takes it under the pool's lock.
class Cnx : public WeakLinkableImpl<System::LockableObjectImpl>, public virtual System::Stream {
public:
   Cnx(ConnectionSpec* spec, System::Stream* stream)
      : _spec(spec), _stream(stream), _base(FindBase(stream)) {}

   ConnectionSpec* GetSpec() const { return _spec.Get(); }

   // Makes it idle. False when it is so already, or can't be watched.
   bool SetPool(HttpConnectionPoolImpl* pool);
   // Ends that. False when the server has closed it or said something, which may be news to the
   // watch too: the connection is of no use any more.
   bool UnsetPool();
   bool IsIdle() const { return _watch; }

   // Its bytes go through a stream of the host's own kind.
   bool IsForeign() const { return !_base; }

   // Writes as much as needs no waiting, and returns how much that was.
   size_t WriteSome(std::string_view bytes) { return _base ? _base->WriteSome({&bytes, 1}) : 0; }

   void Write(char const* buffer, int length) override { _stream->Write(buffer, length); }
   void AsyncWrite(char const* buffer, int length, WriteFunctor const& done) override;
   void WaitWrite() override { _stream->WaitWrite(); }
   void TimedWaitWrite(int64_t microseconds) override { _stream->TimedWaitWrite(microseconds); }
   int Read(char* buffer, int length) override { return _stream->Read(buffer, length); }
   void AsyncRead(char* buffer, int length, ReadFunctor const& done) override;
   int WaitRead() override { return _stream->WaitRead(); }
   int TimedWaitRead(int64_t microseconds) override { return _stream->TimedWaitRead(microseconds); }
   bool HasWriteCompleted() override { return _stream->HasWriteCompleted(); }
   bool HasReadCompleted() override { return _stream->HasReadCompleted(); }
   void SetWriteTimeout(int64_t microseconds) override { _stream->SetWriteTimeout(microseconds); }
   void SetReadTimeout(int64_t microseconds) override { _stream->SetReadTimeout(microseconds); }
   void Close() override;
   void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override {
      _stream->GetBindingInfo(type, local, peer);
   }

private:
   class Watch;

   static System::StreamBase* FindBase(System::Stream* stream);
   void Register(Ref<Watch> const& watch);
   void Look(Watch& watch);
   void CancelRegistration();

   Ref<ConnectionSpec> const _spec;
   Ref<System::Stream> const _stream;
   System::StreamBase* const _base;           // the same; null when it is foreign
   std::atomic<Watch*> _watch = nullptr;      // while it is idle
   Ref<System::ScheduledItem> _registration;  // the latest
   std::atomic<int> _functorsOwed = 0;
};

}
