#pragma once

#include <tavrik/ssl/sslContext.h>

namespace Tavrik::Http {

// Interchangeable server contexts, lent in rotation. All of them ask for a client's certificate.
class SSLContextPool : public System::LockableObjectImpl {
public:
   static constexpr size_t kMaxIdle = 10;

   SSLContextPool(Crypto::KeyStore* keyStore, Ssl::SupportedVersion version);

   // Makes a new one when none is idle.
   void GetContext(Ref<Ssl::SSLContext>& context);
   void ReturnContext(Ssl::SSLContext* context);

private:
   Ref<Ssl::SSLContext> MakeContext() const;

   Ref<Crypto::KeyStore> const _keyStore;
   Ssl::SupportedVersion const _version;
   RefDeque<Ssl::SSLContext> _idle;
};

// For a scope: `context`, or if that is null one of the pool's.
class CtxLease {
public:
   CtxLease(SSLContextPool* pool, Ssl::SSLContext* context);
   CtxLease(CtxLease const&) = delete;
   CtxLease& operator=(CtxLease const&) = delete;
   ~CtxLease();

   Ssl::SSLContext* Get() const { return _context.Get(); }

private:
   Ref<Ssl::SSLContext> _context;
   Ref<SSLContextPool> const _pool;
};

}
