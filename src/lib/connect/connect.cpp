/*
 * Connects to a service, either directly or through an authentication daemon that may answer with
 * a ticket for another place. Each round with the daemon connects, logs in and asks for the
 * target, and a ticket starts a new round with changed parameters. Starting a process shares the
 * first steps, and can leave its last reply to be read later by a function stored in the
 * connection.
 */
#include <tavrik/lib/connect.h>

#include <tavrik/lib/connectUtil.h>
#include <tavrik/lib/log.h>

#include "lib/connect/lineChannel.h"
#include "lib/connect/protocol.h"
#include "lib/connect/sockets.h"
#include "lib/connect/transports.h"

using namespace Tavrik::Connect;

namespace {

// Five tickets are followed, which makes up to six connections; a sixth ticket is an error.
constexpr int kMaxTickets = 5;

// A host that the caller has named stays, and so does the way to it.
void Redirect(ConnectParams& params, CnxTicket const& ticket) {
   params.transport = Transport::kRemote;
   if (!params.host) params.host = ticket.host;
   params.port = ticket.port;
   // The ticket's text serves as both user name and password.
   params.login = Login{ticket.text, ticket.text};
}

bool CnxConnectAuthd(ConnectParams& params, CnxConnection& cnx) {
   for (int followed = 0;; ++followed) {
      if (!CnxAuthdConnect(params, cnx)) return false;
      // Nobody to ask for means no login either: the connection is done after the greeting.
      if (params.target == Target::kNobody) break;
      if (!CnxAuthdProtoAuthenticate(params, cnx) || !CnxAuthdProtoConnect(params, cnx))
         return false;
      // Empties the field, so that this ticket can't be taken for one from the next round.
      auto const ticket = std::exchange(cnx.ticket, std::nullopt);
      if (!ticket) break;
      if (followed == kMaxTickets)
         return Fail(cnx, CnxErrorUnexpectedReply, "Too many reconnect tickets");
      Log("Connection has ticket.  Reconnecting\n");
      CnxAuthdCloseConnection(cnx);
      Redirect(params, *ticket);
   }
   CnxAuthdConnectionDone(cnx);
   return true;
}

}

Bool Cnx_Connect(ConnectParams* params, CnxConnection* cnx) {
   if (params->transport == Transport::kDirect)
      return params->target == Target::kServerd && CnxServerdConnectDirect(*params, *cnx);
   if (params->target == Target::kNone)
      return CnxSetError(*cnx, CnxErrorInvalidArgument, "No connect type was chosen");
   if (!CnxConnectAuthd(*params, *cnx)) return false;
   // Without a host from the caller this is the one from the first ticket, or null if no ticket
   // came.
   cnx->hostId = params->host;
   return true;
}

// Unless synchronous, success means only that the request went through so far.
// Cnx_CompleteAsyncOperation then has to fetch the outcome.
Bool Cnx_StartProcess(ConnectParams* params, Bool synchronous, CnxConnection* cnx) {
   if (params->transport == Transport::kRemote)
      return CnxSetError(*cnx, CnxErrorRefused, "Starting a VM on remote machine is not supported");
   if (!CnxAuthdConnect(*params, *cnx) || !CnxAuthdProtoAuthenticate(*params, *cnx) ||
       !CnxAuthdProtoStartProcess(*params, *cnx))
      return false;
   if (synchronous) return CnxAuthdProtoStartComplete(*cnx);
   cnx->complete = CnxAuthdProtoStartComplete;
   return true;
}

Bool Cnx_CompleteAsyncOperation(CnxConnection* cnx, CnxConnection* accepted) {
   return cnx->complete ? cnx->complete(*cnx, accepted) : CnxSetError(*cnx, CnxErrorNotConnected);
}

// Bytes that the TLS layer has already taken off the socket no longer show up in a poll, so it is
// asked first.
Bool Cnx_IsReadReady(CnxConnection* cnx) {
   return (cnx->record && SSL_Pending(cnx->record.get()) > 0) ||
          Await(cnx->control.Get(), POLLIN, 0);
}

// With take, the descriptor passes to the caller, who has to close it. Otherwise it stays the
// connection's.
int Cnx_GetWaitFD(CnxConnection* cnx, Bool take) {
   if (!take) return cnx->control.Get();
   return cnx->record ? ReleaseControlSocket(*cnx).Release() : cnx->control.Release();
}

Bool Cnx_IsSoapCapable(ConnectParams* params, CnxConnection* cnx) {
   return Cnx_Connect(params, cnx) && cnx->isSoapServer;
}

Bool Cnx_CanConnectLocally() {
   OwnedParams const params(CnxUtil_NewAuthParams(nullptr, 0, nullptr, nullptr, nullptr, nullptr));
   CnxConnection cnx;
   return params && CnxAuthdConnectUnix(*params, cnx);
}
