/*
 * Puts a server that can be bound again in front of listeners that each live for one bind. The
 * lock covers the choice of the current listener and the making of a new one; accepts and closes
 * take their reference under it and run after it is released. So an accept that blocks keeps
 * nobody from calling Close.
 */
#include <tavrik/authd/server.h>

#include <tavrik/system/guard.h>

#include "authd/listener.h"

namespace Tavrik::Authd {

using System::Guard;

namespace {

class ServerImpl : public System::LockableObjectImpl, public virtual Server {
public:
   explicit ServerImpl(Ssl::SSLContext* context) : _sslContext(context) {}
   ~ServerImpl() override { Close(); }

   void BindAndListen(std::string const& name) override {
      Guard guard(*this);
      if (_listener && !_listener->IsClosed()) throw AlreadyInitializedException();
      // If this throws, the old listener stays, and another bind may be tried.
      _listener = MakeRef<Listener>(name, _sslContext.Get());
   }

   void Accept(Ref<System::Stream>& out) override { out = RequireListener()->Accept(); }

   void AsyncAccept(AcceptFunctor const& done) override {
      TAVRIK_ASSERT_TEXT(!done.IsNull(), "!IsNull()");
      // The captured reference keeps the destructor, and its Close, from running while the accept
      // is outstanding.
      RequireListener()->AsyncAccept(
         [self = Ref<ServerImpl>(this), done](Exception* error, System::Stream* stream) {
            done.Invoke(self.Get(), error, stream);
         });
   }

   void Close() override {
      if (Ref<Listener> const listener = GetListener()) listener->Close();
   }

private:
   Ref<Listener> GetListener() {
      Guard guard(*this);
      return _listener;
   }

   Ref<Listener> RequireListener() {
      Ref<Listener> listener = GetListener();
      if (!listener) throw NotInitializedException();
      return listener;
   }

   Ref<Ssl::SSLContext> const _sslContext;
   Ref<Listener> _listener;  // stays when it is closed, to tell why accepts are refused
};

}

void CreateServer(Ssl::SSLContext* context, Ref<Server>& out) {
   out = MakeRef<ServerImpl>(context);
}

}
