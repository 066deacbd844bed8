#pragma once

#include <unordered_map>
#include <vector>

#include <tavrik/http/connectionPool.h>
#include <tavrik/system/mutex.h>
#include <tavrik/weakLink.h>

#include "http/httpClient/pooledConnection.h"

namespace Tavrik::Http {

// Connections are opened, closed and let go without the lock.
class HttpConnectionPoolImpl : public System::LockableObjectImpl,
                               public virtual HttpConnectionPool {
public:
   explicit HttpConnectionPoolImpl(size_t capacity) : _capacity(capacity) {}

   void GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) override;
   void ReturnConnection(System::Stream* stream) override;
   void PurgeConnections(ConnectionSpec* spec) override;
   void GetBindingInfo(ConnectionSpec* spec, std::type_info const& type,
                       Ref<System::BindingInfo>& local, Ref<System::BindingInfo>& peer) override;

   // For one that has died while it was idle.
   void RemoveConnection(Cnx* connection);

private:
   struct Ends {
      std::type_info const* type;
      Ref<System::BindingInfo> local, peer;
   };
   struct Bindings {
      Ref<WeakLink> spec;  // detached: the key may be the address of another one by now
      std::vector<Ends> ends;
   };
   using BindingCache = std::unordered_map<ConnectionSpec*, Bindings>;

   static constexpr size_t kLeastSweepSize = 32;

   Ref<Cnx> TakeIdle(ConnectionSpec* spec);
   void UpdateBindingInfo(ConnectionSpec* spec, System::Stream& stream);

   size_t const _capacity;
   RefDeque<Cnx> _idle;  // the one that came last is at the front
   BindingCache _bindings;
   size_t _sweepSize = kLeastSweepSize;  // at which dead bindings are looked for
};

}
