#pragma once

#include <string>

#include <tavrik/system/stream.h>

namespace Tavrik::Ssl {
class SSLContext;
}

namespace Tavrik::Authd {

// Reaches a server through the authentication daemon; <tavrik/lib/connect.h> has the time limits
// and the process's settings. A connect blocks its thread. A failure leaves `out` as it was; the
// daemon's are AuthdExceptions with a CnxErrorCode. Once it is set up, any number of threads may
// connect with it.
class TAVRIK_API Client : public virtual Object {
public:
   enum ServerType : int {
      // These two don't authenticate: user and password aren't sent.
      SERVER_TYPE_DEFAULT = 0,
      SERVER_TYPE_YUZ = 2,

      SERVER_TYPE_ORVA_QUDB = 1,
      SERVER_TYPE_SERVER_QUDB = 3,
   };

   // As the process's user, and never with TLS.
   virtual void ConnectLocally(ServerType type, Ref<System::Stream>& out) = 0;

   // A daemon that announces SSL means two handshakes. The first is the daemon's, before the login:
   // the thumbprint decides, or without one the host's name and the authorities of
   // SSL_DefaultContext, not those of this client's context. A refusal is an SSLVerifyException
   // with the daemon's thumbprint. The second is the server's, as SSLStream::SetVerifyPeer
   // describes it, and gives `out`.
   virtual void ConnectRemotely(ServerType type, std::string const& host, int port,
                                std::string const& user, std::string const& password,
                                Ref<System::Stream>& out) = 0;

   // SHA-1, "0A:1B:...:FF". Empty by default.
   virtual void SetPeerSSLThumbprint(std::string const& thumbprint) = 0;
   // Refuses a remote daemon without SSL, with an SSLException, before anything is sent to it. Off
   // by default: whoever is on the way can then have the password.
   virtual void SetUseSSL(bool useSSL) = 0;
};

// Without a context, a connection that needs TLS is an SSLException.
TAVRIK_API void CreateClient(Ssl::SSLContext* context, Ref<Client>& out);

}
