/*
 * Connects to a service through the authd daemon on this host or another. Both ways fill in the
 * connect library's parameters, let ConnectInt name the service and make the connection, and get a
 * stream back or an exception. Only the remote way checks a thumbprint and can put TLS around the
 * service's stream.
 */
#include <tavrik/authd/client.h>

#include "authd/connection.h"

namespace Tavrik::Authd {

namespace {

class ClientImpl : public ObjectImpl, public virtual Client {
public:
   explicit ClientImpl(Ssl::SSLContext* context) : _sslContext(context) {}

   void ConnectLocally(ServerType type, Ref<System::Stream>& out) override;
   void ConnectRemotely(ServerType type, std::string const& host, int port, std::string const& user,
                        std::string const& password, Ref<System::Stream>& out) override;
   void SetPeerSSLThumbprint(std::string const& thumbprint) override { _thumbprint = thumbprint; }
   void SetUseSSL(bool useSSL) override { _useSSL = useSSL; }

private:
   Ref<Ssl::SSLContext> const _sslContext;
   std::string _thumbprint;
   bool _useSSL = false;
};

void SetServerType(ConnectParams& params, Client::ServerType type) {
   switch (type) {
      case Client::SERVER_TYPE_DEFAULT:
      case Client::SERVER_TYPE_YUZ:
         return Cnx_SetProxyServiceConnectParams(&params, "yuz", nullptr);
      case Client::SERVER_TYPE_ORVA_QUDB:
         return Cnx_SetOrvaConnectParams(&params, "orva-qudb");
      case Client::SERVER_TYPE_SERVER_QUDB:
         return Cnx_SetServerdConnectParams(&params, "server-qudb");
   }
}

Ref<System::Stream> ConnectInt(ConnectParams& params, Client::ServerType type, CnxConnection& cnx) {
   SetServerType(params, type);
   if (Cnx_Connect(&params, &cnx)) return TakeStream(cnx);
   // The special causes come before the general one: a plain daemon that the caller refuses, then
   // a certificate that failed, then the library's own text and code.
   if (cnx.refusedPlainDaemon) throw Ssl::SSLException(cnx.errorText.c_str());
   if (SSLVerifyParam const* const found = params.verify; found && found->verificationFailed)
      throw Ssl::SSLVerifyException(found->errorText, found->thumbprint, nullptr,
                                    found->selfSigned);
   throw LastErrorOf(cnx);
}

void ClientImpl::ConnectLocally(ServerType type, Ref<System::Stream>& out) {
   ConnectParams params;
   Cnx_SetLocalConnectionParams(&params, nullptr, nullptr, nullptr, 0);
   CnxConnection cnx;
   out = ConnectInt(params, type, cnx);
}

void ClientImpl::ConnectRemotely(ServerType type, std::string const& host, int port,
                                 std::string const& user, std::string const& password,
                                 Ref<System::Stream>& out) {
   SSLVerifyParam verify = {};
   // verify starts zeroed and its last byte is left so, which keeps the text terminated; a longer
   // thumbprint is cut.
   _thumbprint.copy(verify.thumbprint, sizeof verify.thumbprint - 1);
   ConnectParams params;
   Cnx_SetRemoteConnectionParams2(&params, host.c_str(), port, &verify, user.c_str(),
                                  password.c_str());
   // Has the library give up on a daemon that offers no TLS, which ConnectInt then reports as an
   // SSLException.
   params.refusesPlainDaemon = _useSSL;
   CnxConnection cnx;
   Ref<System::Stream> stream = ConnectInt(params, type, cnx);
   // The login's own TLS is over by now. If the daemon asks for it, the service's stream gets a
   // session of its own, checked against the same thumbprint.
   if (Cnx_IsSSLRequired(&cnx)) {
      Ref<Ssl::SSLStream> const secured = WrapInTls(_sslContext.Get(), stream.Get());
      secured->SetVerifyPeer(host, _thumbprint);
      secured->DoClientHandshake();
      stream = secured;
   }
   // Assigned last, so a failed handshake leaves the caller's stream as it was.
   out = stream;
}

}

void CreateClient(Ssl::SSLContext* context, Ref<Client>& out) {
   out = MakeRef<ClientImpl>(context);
}

}
