#include "http/httpClient/pooledConnection.h"

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/threadPool.h>

#include "http/httpClient/connectionPool.h"
#include "posix/socket/sharedDescriptor.h"

namespace Tavrik::Http {

using System::Guard;

// Belongs to the registration in the thread pool. When that is over, and nobody has taken the
// connection meanwhile, it leaves its pool: the server has ended it, or the thread pool is no more.
class Cnx::Watch : public ObjectImpl {
public:
   Watch(Cnx* connection, HttpConnectionPoolImpl* pool) : _connection(connection), _pool(pool) {}
   ~Watch() override {
      Ref<Cnx> connection;
      if (!_connection.Promote(connection)) return;
      Watch* self = this;
      if (connection->_watch.compare_exchange_strong(self, nullptr))
         _pool->RemoveConnection(connection.Get());
   }

   void Readable() {
      if (Ref<Cnx> connection; _connection.Promote(connection)) connection->Look(*this);
   }

private:
   WeakRef<Cnx> const _connection;
   Ref<HttpConnectionPoolImpl> const _pool;
};

System::StreamBase* Cnx::FindBase(System::Stream* stream) {
   auto* const base = dynamic_cast<System::StreamBase*>(stream);
   return base && base->HoldDescriptor() ? base : nullptr;
}

bool Cnx::SetPool(HttpConnectionPoolImpl* pool) {
   TAVRIK_ASSERT_TEXT(_functorsOwed == 0, "_readFun.IsNull() && _writeFun.IsNull()");
   Ref<Watch> const watch = MakeRef<Watch>(this, pool);
   Guard guard(*this);
   if (_watch) return false;
   try {
      Register(watch);
   } catch (Exception const&) {
      return false;
   }
   _watch = watch.Get();
   return true;
}

void Cnx::Register(Ref<Watch> const& watch) {
   auto const descriptor = _base ? _base->HoldDescriptor() : nullptr;
   if (!descriptor) throw CanceledException();
   System::GetThreadPool()->SchedulePollable(MakeFunctor(watch, &Watch::Readable),
                                             descriptor->Get(), _registration);
}

// Over TLS there may be bytes that say nothing.
void Cnx::Look(Watch& watch) {
   Guard guard(*this);
   if (_watch != &watch) return;
   try {
      if (!_base->WaitReadable(0)) return Register(&watch);
   } catch (Exception const&) {  // it has failed
   }
   _stream->Close();
}

bool Cnx::UnsetPool() {
   _watch = nullptr;
   CancelRegistration();
   // Those of the last user are not the next one's.
   _stream->SetReadTimeout(-1);
   _stream->SetWriteTimeout(-1);
   try {
      return !_base->WaitReadable(0);
   } catch (Exception const&) {
      return false;
   }
}

// The stream goes first: that ends a look, however much the server has to say.
void Cnx::Close() {
   _stream->Close();
   CancelRegistration();
}

void Cnx::CancelRegistration() {
   Ref<System::ScheduledItem> registration;
   {
      Guard guard(*this);  // a look may be registering anew
      registration = _registration;
   }
   if (registration) registration->Cancel();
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

}
