#pragma once

#include "lib/connect/records.h"

// The ways to a daemon. Each begins an exchange on the handle, or records why not.
namespace Tavrik::Connect {

// Over TCP, through the proxy where there is one for the host.
bool CnxAuthdConnectRemote(ConnectParams const& params, CnxConnection& cnx);
// Starts a daemon of the connection's own.
bool CnxAuthdConnectUnix(ConnectParams const& params, CnxConnection& cnx);

// No daemon and no exchange: this one leaves the finished connection in the handle.
bool CnxServerdConnectDirect(ConnectParams const& params, CnxConnection& cnx);

}
