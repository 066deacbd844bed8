#include "http/httpClient/pooledConnection.h"

#include <optional>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>

#include "http/httpClient/awaitWorkers.h"
#include "http/httpClient/connectionPool.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using System::Guard;

// Belongs to the outstanding read, and holds all that waits for it: a thread pool that ends leaves
// no ring behind. The connection's lock guards it.
class Cnx::Probe : public ObjectImpl {
public:
   struct HeldRead {
      Ref<Cnx> connection;
      char* buffer;
      int length;
      ReadFunctor done;
      bool isAwaited;  // a wait looks for it on the real stream
   };

   explicit Probe(Cnx* connection) : _connection(connection) {}
   ~Probe() override {
      if (Ref<Cnx> connection; isOutstanding && _connection.Promote(connection))
         connection->ProbeLost(*this);
   }

   void Ended(System::Stream*, Exception* error, int) {
      if (Ref<Cnx> connection; _connection.Promote(connection))
         connection->ProbeEnded(*this, error);
   }

   bool isOutstanding = false;
   Ref<System::ThreadPool> threadPool;
   Ref<HttpConnectionPoolImpl> pool;  // while the connection is idle
   std::optional<HeldRead> heldRead;

private:
   WeakRef<Cnx> const _connection;
};

Cnx::~Cnx() {
   if (_probeRead) _stream->Close();  // the probe would keep it open
}

bool Cnx::SetPool(HttpConnectionPoolImpl* pool) {
   Ref<Probe> const probe = MakeRef<Probe>(this);
   Guard guard(*this);
   TAVRIK_ASSERT_TEXT(_functorsOwed == 0, "_readFun.IsNull() && _writeFun.IsNull()");
   if (Probe* const last = _probeRead) {  // nobody has read since it was taken
      TAVRIK_ASSERT_TEXT(!last->heldRead, "_readFun.IsNull()");
      if (last->pool) return false;
      last->pool = pool;
      return true;
   }
   try {
      probe->threadPool = System::GetThreadPool();
      _stream->AsyncRead(nullptr, 0, MakeFunctor(probe, &Probe::Ended));
   } catch (Exception const&) {
      return false;
   }
   probe->isOutstanding = true;
   probe->pool = pool;
   _probeRead = probe.Get();
   return true;
}

// The caller is the pool, so its reference is not the last one.
bool Cnx::UnsetPool() {
   Guard guard(*this);
   Probe* const probe = _probeRead;
   return probe && std::exchange(probe->pool, nullptr);
}

bool Cnx::IsIdle() {
   Guard guard(*this);
   Probe* const probe = _probeRead;
   return probe && probe->pool;
}

void Cnx::ProbeEnded(Probe& probe, Exception* error) {
   std::unique_ptr<Exception> failure(error ? error->Clone() : nullptr);
   {
      Guard guard(*this);
      _probeRead = nullptr;
      probe.isOutstanding = false;
      if (auto const& held = probe.heldRead; held && held->isAwaited) {
         Broadcast();
         try {
            if (!failure) return StartRead(held->buffer, held->length, held->done);
         } catch (Exception const& thrown) {
            failure.reset(thrown.Clone());
         }
         if (held->done.IsNull()) return _heldFailure.swap(failure);
      }
   }
   if (probe.pool) {
      Close();
      return probe.pool->RemoveConnection(this);
   }
   if (!probe.heldRead) return;
   // The bytes are there: no reason to hand the read to another thread.
   int count = 0;
   try {
      if (!failure) count = _stream->Read(probe.heldRead->buffer, probe.heldRead->length);
   } catch (Exception const& thrown) {
      failure.reset(thrown.Clone());
   }
   probe.heldRead->done.Invoke(this, failure.get(), count);
}

// Its thread pool has ended. The next one must not be given a connection that can't read.
void Cnx::ProbeLost(Probe& probe) {
   {
      Guard guard(*this);
      _probeRead = nullptr;
      if (probe.heldRead) _heldFailure = std::make_unique<CanceledException>();
      Broadcast();
   }
   if (probe.pool) probe.pool->RemoveConnection(this);
}

size_t Cnx::WriteSome(std::string_view bytes) {
   auto* const base = dynamic_cast<System::StreamBase*>(_stream.Get());
   return base ? base->WriteSome({&bytes, 1}) : 0;
}

void Cnx::AsyncWrite(char const* buffer, int length, WriteFunctor const& done) {
   if (done.IsNull()) return _stream->AsyncWrite(buffer, length, done);
   _functorsOwed++;
   Finally refused([this] { _functorsOwed--; });
   _stream->AsyncWrite(buffer, length, [self = Ref<Cnx>(this), done](Stream*, Exception* error) {
      self->_functorsOwed--;
      done.Invoke(self.Get(), error);
   });
   refused.Dismiss();
}

void Cnx::AsyncRead(char* buffer, int length, ReadFunctor const& done) {
   Guard guard(*this);
   Probe* const probe = _probeRead;
   if (!probe) return StartRead(buffer, length, done);
   if (probe->heldRead) throw InProgressException();
   probe->heldRead = {this, buffer, length, done, done.IsNull()};
}

void Cnx::StartRead(char* buffer, int length, ReadFunctor const& done) {
   if (done.IsNull()) return _stream->AsyncRead(buffer, length, done);
   _functorsOwed++;
   Finally refused([this] { _functorsOwed--; });
   _stream->AsyncRead(buffer, length,
                      [self = Ref<Cnx>(this), done](Stream*, Exception* error, int count) {
                         self->_functorsOwed--;
                         done.Invoke(self.Get(), error, count);
                      });
   refused.Dismiss();
}

int Cnx::Read(char* buffer, int length) {
   TAVRIK_ASSERT(!_probeRead);
   return _stream->Read(buffer, length);
}

bool Cnx::HasReadCompleted() {
   TAVRIK_ASSERT(!_probeRead);
   return _stream->HasReadCompleted();
}

// Afterwards the read is the real stream's.
void Cnx::AwaitHeldRead(int64_t microseconds) {
   Ref<System::ThreadPool> threadPool;
   Guard guard(*this);
   if (Probe* const probe = _probeRead) {
      TAVRIK_ASSERT_TEXT(probe->heldRead.has_value(), "!_probeRead");
      probe->heldRead->isAwaited = true;
      threadPool = probe->threadPool;
      try {
         AwaitWorkers(*this, *threadPool, microseconds, [this] { return !_probeRead; });
      } catch (Exception const&) {
         // Nobody will collect the result, and the buffer may go.
         if (_probeRead == probe && probe->heldRead->done.IsNull()) probe->heldRead.reset();
         throw;
      }
   }
   if (auto const failure = std::move(_heldFailure)) failure->Throw();
}

int Cnx::WaitRead() {
   AwaitHeldRead(-1);
   return _stream->WaitRead();
}

int Cnx::TimedWaitRead(int64_t microseconds) {
   if (microseconds < 0) throw InvalidArgumentException();
   AwaitHeldRead(microseconds);
   return _stream->TimedWaitRead(microseconds);
}

}
