#pragma once

#include <initializer_list>

#include "lib/connect/records.h"

// Lines to and from the daemon or a proxy, over a handle's control socket. What fails records why
// in the handle and closes the exchange.
namespace Tavrik::Connect {

constexpr size_t kMaxCommand = 1015;
constexpr size_t kMaxReplyLine = 1021;
constexpr int kMaxReplyLines = 1000;
constexpr int64_t kReplyMicroseconds = 600'000'000;

// Makes the socket, which is non-blocking, the handle's control socket.
void BeginExchange(CnxConnection& cnx, System::Descriptor socket);
// Takes SSL off and makes the socket blocking.
System::Descriptor ReleaseControlSocket(CnxConnection& cnx);
// The control socket becomes the connection.
void CnxAuthdConnectionDone(CnxConnection& cnx);
void CnxAuthdCloseConnection(CnxConnection& cnx);

// CnxSetError, and closes the exchange.
template <class... Arguments>
bool Fail(CnxConnection& cnx, CnxErrorCode code, Arguments... arguments) {
   CnxSetError(cnx, code, arguments...);
   CnxAuthdCloseConnection(cnx);
   return false;
}

// A line in pieces, so that no secret has to be copied for it.
using Command = std::initializer_list<std::string_view>;

// All in one write; none of them when one is too long or has a line break.
bool CnxAuthdProtoWriteCommand(CnxConnection& cnx, std::initializer_list<Command> commands,
                               size_t maxLength = kMaxCommand);
// One line without its CR LF. Takes no byte beyond it off the socket: that one is the service's.
bool CnxAuthdReadStringCRLF(CnxConnection& cnx, size_t maxLength, int64_t deadline,
                            Lib::Secret& line);

struct Reply {
   int32_t code = 0;
   Lib::Secret text;  // its lines with their codes, joined with LF; as many as fit in 1023 bytes
};
bool CnxAuthdProtoReadResponse(CnxConnection& cnx, Reply& reply,
                               int64_t microseconds = kReplyMicroseconds);

// As strtol() where a long has 32 bits.
int32_t ParseNumber(char const* text, char** end = nullptr);

constexpr std::string_view kTicketStart = "630 Ticket ";
// A daemon's text for a log line: escaped, and without a ticket.
std::string LoggedReply(std::string_view text);

}
