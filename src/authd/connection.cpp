/*
 * Turns a connection of the connect library into a stream of the object layer, and puts a TLS
 * stream around one when asked; the handshake is left to the caller.
 */
#include "authd/connection.h"

#include "posix/socket/tcpStreamPosix.h"

namespace Tavrik::Authd {

Ref<System::StreamBase> TakeStream(CnxConnection& cnx) {
   System::Socket socket(Cnx_GetConnectionFD(&cnx, true));
   Ref<System::StreamBase> stream;
   System::CreateStreamFromTCPSocket(socket, stream);
   return stream;
}

Ref<Ssl::SSLStream> WrapInTls(Ssl::SSLContext* context, System::Stream* stream) {
   if (!context) throw Ssl::SSLException("No SSL context");
   Ref<Ssl::SSLStream> wrapped;
   context->CreateSSLStream(stream, wrapped);
   return wrapped;
}

}
