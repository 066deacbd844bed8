#include "proxy/sslContextPool.h"

#include <tavrik/system/guard.h>

namespace Tavrik::Http {

using System::Guard;

SSLContextPool::SSLContextPool(Crypto::KeyStore* keyStore, Ssl::SupportedVersion version)
   : _keyStore(keyStore), _version(version) {
   while (_idle.size() < kMaxIdle) _idle.push_back(MakeContext());
}

Ref<Ssl::SSLContext> SSLContextPool::MakeContext() const {
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(_keyStore.Get(), _version, true, context);
   return context;
}

void SSLContextPool::GetContext(Ref<Ssl::SSLContext>& context) {
   Ref<Ssl::SSLContext> taken;
   if (Guard guard(*this); !_idle.empty()) {
      taken.Swap(_idle.front());
      _idle.pop_front();
   }
   context = taken ? taken : MakeContext();
}

void SSLContextPool::ReturnContext(Ssl::SSLContext* context) {
   Guard guard(*this);
   if (context && _idle.size() < kMaxIdle) _idle.emplace_back(context);
}

CtxLease::CtxLease(SSLContextPool* pool, Ssl::SSLContext* context)
   : _context(context), _pool(context ? nullptr : pool) {
   if (!context) pool->GetContext(_context);
}

CtxLease::~CtxLease() {
   if (_pool) _pool->ReturnContext(_context.Get());
}

}
