#pragma once

#include "lib/connect/records.h"

// The steps of an exchange with the daemon. What fails records why in the handle and closes the
// exchange.
namespace Tavrik::Connect {

// The transport, the banner, and SSL where the banner announces it.
bool CnxAuthdConnect(ConnectParams& params, CnxConnection& cnx);
bool CnxAuthdProtoAuthenticate(ConnectParams const& params, CnxConnection& cnx);
// Names the service. Also true when the daemon has left a ticket in the handle instead.
bool CnxAuthdProtoConnect(ConnectParams const& params, CnxConnection& cnx);
bool CnxAuthdProtoStartProcess(ConnectParams const& params, CnxConnection& cnx);
bool CnxAuthdProtoStartComplete(CnxConnection& cnx, CnxConnection* = nullptr);

// The client's handshake; a remote peer is verified. Only records the failure.
bool ShakeHands(ConnectParams& params, CnxConnection& cnx, SSLSocketRecord& record);

}
