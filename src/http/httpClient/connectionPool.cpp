#include "http/httpClient/connectionPool.h"

#include <algorithm>

#include <tavrik/system/guard.h>

#include "http/httpClient/connect.h"

namespace Tavrik::Http {

using System::Guard;

static constexpr std::type_info const* kBindingTypes[] = {&typeid(System::TCPBindingInfo),
                                                          &typeid(System::NamedPipeBindingInfo),
                                                          &typeid(System::SSLBindingInfo)};

void HttpConnectionPoolImpl::GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) {
   while (Ref<Cnx> const idle = TakeIdle(spec)) {
      if (idle->UnsetPool()) {
         out = idle;
         return;
      }
      idle->Close();
   }
   auto const opened = MakeRef<Cnx>(spec, Connect(spec).Get());
   UpdateBindingInfo(spec, *opened);
   out = opened;
}

Ref<Cnx> HttpConnectionPoolImpl::TakeIdle(ConnectionSpec* spec) {
   Guard guard(*this);
   auto const idle = std::ranges::find(_idle, spec, [](auto& each) { return each->GetSpec(); });
   if (idle == _idle.end()) return nullptr;
   Ref<Cnx> taken = std::move(*idle);
   _idle.erase(idle);
   return taken;
}

void HttpConnectionPoolImpl::ReturnConnection(System::Stream* stream) {
   Ref<Cnx> const connection = NarrowToType<Cnx>(stream);
   if (!connection->SetPool(this)) return;
   Ref<Cnx> evicted;
   BindingCache::node_type forgotten;
   {
      Guard guard(*this);
      if (!connection->IsIdle()) return;  // it has died, and may have looked for itself already
      _idle.push_front(connection);
      if (_idle.size() <= _capacity) return;
      evicted = std::move(_idle.back());
      _idle.pop_back();
      forgotten = _bindings.extract(evicted->GetSpec());
   }
   evicted->Close();
}

void HttpConnectionPoolImpl::PurgeConnections(ConnectionSpec* spec) {
   RefVector<Cnx> purged;
   BindingCache::node_type forgotten;
   {
      Guard guard(*this);
      for (Ref<Cnx>& idle : _idle) {
         if (spec && idle->GetSpec() != spec) continue;
         purged.push_back(std::move(idle));
      }
      std::erase(_idle, nullptr);
      forgotten = _bindings.extract(spec);
   }
   for (auto const& connection : purged) connection->Close();
}

// The caller holds the connection.
void HttpConnectionPoolImpl::RemoveConnection(Cnx* connection) {
   Guard guard(*this);
   std::erase(_idle, connection);
}

void HttpConnectionPoolImpl::UpdateBindingInfo(ConnectionSpec* spec, System::Stream& stream) {
   auto* const linkable = dynamic_cast<WeakLinkable*>(spec);
   if (!linkable) return;  // we would never know that it has gone
   Bindings bindings;
   linkable->GetWeakLink(bindings.spec);
   for (std::type_info const* const type : kBindingTypes) {
      Ends ends = {type};
      try {
         stream.GetBindingInfo(*type, ends.local, ends.peer);
      } catch (Exception const&) {  // the peer has no account, or has left
         continue;
      }
      if (ends.local && ends.peer) bindings.ends.push_back(std::move(ends));
   }

   BindingCache dead;
   Guard guard(*this);
   std::swap(_bindings[spec], bindings);
   if (_bindings.size() < _sweepSize) return;
   for (auto next = _bindings.begin(); next != _bindings.end();) {
      auto const entry = next++;
      if (entry->second.spec->IsDetached()) dead.insert(_bindings.extract(entry));
   }
   _sweepSize = std::max(2 * _bindings.size(), kLeastSweepSize);
}

void HttpConnectionPoolImpl::GetBindingInfo(ConnectionSpec* spec, std::type_info const& type,
                                            Ref<System::BindingInfo>& local,
                                            Ref<System::BindingInfo>& peer) {
   local = peer = nullptr;
   Guard guard(*this);
   auto const found = _bindings.find(spec);
   if (found == _bindings.end() || found->second.spec->IsDetached()) return;
   if (std::ranges::none_of(kBindingTypes, [&](auto* known) { return *known == type; }))
      TAVRIK_NOT_IMPLEMENTED();
   for (Ends const& ends : found->second.ends) {
      if (*ends.type != type) continue;
      local = ends.local;
      peer = ends.peer;
   }
}

void CreateHttpConnectionPool(int capacity, Ref<HttpConnectionPool>& out) {
   out = MakeRef<HttpConnectionPoolImpl>(std::max(capacity, 0));
}

HttpConnectionPool* GetDefaultConnectionPool() {
   constexpr size_t kCapacity = 20;
   static auto const& pool =
      *new Ref<HttpConnectionPool>(MakeRef<HttpConnectionPoolImpl>(kCapacity));
   return pool.Get();
}

}
