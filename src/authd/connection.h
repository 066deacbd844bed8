#pragma once

#include <tavrik/ssl/sslContext.h>

#include "lib/connect/records.h"
#include "system/stream/streamBase.h"

// From the connect library's handles to the object layer.
namespace Tavrik::Authd {

inline AuthdException LastErrorOf(CnxConnection const& cnx) {
   return AuthdException(cnx.errorText, cnx.errorCode);
}

// Takes the handle's connection.
Ref<System::StreamBase> TakeStream(CnxConnection& cnx);
// No handshake yet. A null context is an SSLException.
Ref<Ssl::SSLStream> WrapInTls(Ssl::SSLContext* context, System::Stream* stream);

}
