#pragma once

#include <atomic>
#include <memory>
#include <string_view>

#include <tavrik/http/connectionSpec.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/stream.h>
#include <tavrik/weakLink.h>

namespace Tavrik::Http {

class HttpConnectionPoolImpl;

// The stream that a pool hands out in place of the real one. While it is idle, a read of length 0,
// the probe, is outstanding: when that ends, the server has closed or said something unasked, and
// the connection leaves the pool. A read can't be withdrawn, so the probe stays when the connection
// is taken, and the user's first read is held back until the probe has ended.
//
// The pool's lock may be held while this one is taken, never the other way round.
class Cnx : public WeakLinkableImpl<System::WaitableObjectImpl>, public virtual System::Stream {
public:
   Cnx(ConnectionSpec* spec, System::Stream* stream) : _spec(spec), _stream(stream) {}
   ~Cnx() override;

   ConnectionSpec* GetSpec() const { return _spec.Get(); }

   // Makes it idle. False when it is so already, or the probe can't be started.
   bool SetPool(HttpConnectionPoolImpl* pool);
   // False when it was not idle: it has died, and is about to leave the pool.
   bool UnsetPool();
   bool IsIdle();

   // Writes as much as needs no waiting, and returns how much that was.
   size_t WriteSome(std::string_view bytes);

   void Write(char const* buffer, int length) override { _stream->Write(buffer, length); }
   void AsyncWrite(char const* buffer, int length, WriteFunctor const& done) override;
   void WaitWrite() override { _stream->WaitWrite(); }
   void TimedWaitWrite(int64_t microseconds) override { _stream->TimedWaitWrite(microseconds); }
   int Read(char* buffer, int length) override;
   void AsyncRead(char* buffer, int length, ReadFunctor const& done) override;
   int WaitRead() override;
   int TimedWaitRead(int64_t microseconds) override;
   bool HasWriteCompleted() override { return _stream->HasWriteCompleted(); }
   bool HasReadCompleted() override;
   void SetWriteTimeout(int64_t microseconds) override { _stream->SetWriteTimeout(microseconds); }
   void SetReadTimeout(int64_t microseconds) override { _stream->SetReadTimeout(microseconds); }
   void Close() override { _stream->Close(); }
   void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override {
      _stream->GetBindingInfo(type, local, peer);
   }

private:
   class Probe;

   void StartRead(char* buffer, int length, ReadFunctor const& done);
   void ProbeEnded(Probe& probe, Exception* error);
   void ProbeLost(Probe& probe);
   void AwaitHeldRead(int64_t microseconds);

   Ref<ConnectionSpec> const _spec;
   Ref<System::Stream> const _stream;
   std::atomic<Probe*> _probeRead = nullptr;  // changes under the lock
   // Of a held-back read without functor, until a wait collects it.
   std::unique_ptr<Exception> _heldFailure;
   std::atomic<int> _functorsOwed = 0;
};

}
