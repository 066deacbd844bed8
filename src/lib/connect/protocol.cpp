#include "lib/connect/protocol.h"

#include <charconv>
#include <span>

#include <tavrik/lib/connectUtil.h>

#include "lib/connect/lineChannel.h"
#include "lib/connect/settings.h"
#include "lib/connect/transports.h"
#include "lib/ssl/connection.h"
#include "lib/ssl/peerCheck.h"
#include "lib/ssl/start.h"

namespace Tavrik::Connect {

namespace {

constexpr uint32_t kMajorVersion = 1, kMinorVersion = 10;
constexpr int64_t kBannerMicroseconds = 10'000'000;

struct Refusal {
   int32_t code;
   CnxErrorCode error;
   char const* text = nullptr;  // null: the reply's own
};

// What the replies to a command mean. Those that aren't named are unexpected.
struct Replies {
   int32_t success;
   std::string_view successStart;
   std::span<Refusal const> refusals;
   bool isClipped = false;  // error texts lose the codes of their lines
};

constexpr Refusal kLoginRefusals[] = {
   {530, CnxErrorRefused, "Login (username/password) incorrect"}};
constexpr Refusal kServerdRefusals[] = {{550, CnxErrorRefused}};
constexpr Refusal kOrvaRefusals[] = {{550, CnxErrorRefused}, {500, CnxErrorServer}};
constexpr Refusal kQuxRefusals[] = {
   {513, CnxErrorServer, "Error creating ticket."},  // not for a start
   {550, CnxErrorRefused},
   {551, CnxErrorConfigNotFound},
   {552, CnxErrorConsole, "Check to see if it is running in a Local Console."},
   {553, CnxErrorConfigNotFound, "Virtual machine config file does not exist."}};

constexpr Replies kLoginReplies = {230, "", kLoginRefusals};
constexpr Replies kServerdReplies = {200, "200 Connect ", kServerdRefusals};
constexpr Replies kOrvaReplies = {200, "200 Connect ", kOrvaRefusals};
constexpr Replies kProxyReplies = {200, "", {}};
constexpr Replies kQuxReplies = {200, "200 Connect ", kQuxRefusals, true};
constexpr Replies kStartReplies = {200, "200 Start ", std::span(kQuxRefusals).subspan(1), true};

std::string CnxAuthdProtoClipString(std::string_view text) {
   std::string clipped;
   while (text.size() >= 4) {
      text.remove_prefix(4);
      size_t const length = std::min(text.find('\n'), text.size() - 1) + 1;
      clipped += text.substr(0, length);
      text.remove_prefix(length);
   }
   return clipped += text;
}

bool FailUnexpected(CnxConnection& cnx, Reply const& reply) {
   return Fail(cnx, CnxErrorUnexpectedReply, "%s", reply.text.c_str());
}

bool Judge(CnxConnection& cnx, Reply const& reply, Replies const& replies) {
   if (reply.code == replies.success)
      return reply.text.View().starts_with(replies.successStart) || FailUnexpected(cnx, reply);
   std::string const text =
      replies.isClipped ? CnxAuthdProtoClipString(reply.text.View()) : reply.text.c_str();
   for (Refusal const& refusal : replies.refusals) {
      if (refusal.code == reply.code)
         return Fail(cnx, refusal.error, "%s", refusal.text ? refusal.text : text.c_str());
   }
   return Fail(cnx, CnxErrorUnexpectedReply, "%s", text.c_str());
}

bool ReadAndJudge(CnxConnection& cnx, Replies const& replies) {
   Reply reply;
   return CnxAuthdProtoReadResponse(cnx, reply) && Judge(cnx, reply, replies);
}

bool Ask(CnxConnection& cnx, std::initializer_list<Command> commands, Replies const& replies) {
   return CnxAuthdProtoWriteCommand(cnx, commands) && ReadAndJudge(cnx, replies);
}

bool IsKnownVersion(std::string_view text) {
   char const* const end = text.data() + text.size();
   uint32_t major = 0, minor = 0;
   char const* const dot = std::from_chars(text.data(), end, major).ptr;
   return major == kMajorVersion && dot != end && *dot == '.' &&
          std::from_chars(dot + 1, end, minor).ec == std::errc() && minor <= kMinorVersion;
}

bool CnxAuthdCheckAuthdVersion(CnxConnection& cnx, char const* banner) {
   constexpr char kWord[] = "Version ";
   char const* const word = std::strstr(banner, kWord);
   char const* const version = word ? word + std::strlen(kWord) : "";
   if (std::string_view(banner).starts_with("220 Zarvel Authentication Daemon Version ") &&
       IsKnownVersion(version))
      return true;
   return Fail(cnx, CnxErrorServer,
               "zarvel-authd version (%s) does not match that of client (%u.%u)", version,
               kMajorVersion, kMinorVersion);
}

bool OpenTransport(ConnectParams const& params, CnxConnection& cnx) {
   if (params.transport == Transport::kLocal) return CnxAuthdConnectUnix(params, cnx);
   if (params.transport != Transport::kRemote) return CnxSetError(cnx, CnxErrorNotConnected);
   if (!params.login && params.target != Target::kNobody && params.target != Target::kProxyService)
      return CnxSetError(cnx, CnxErrorInvalidArgument, "Must specify username and password");
   return CnxAuthdConnectRemote(params, cnx);
}

bool UpgradeToSsl(ConnectParams& params, CnxConnection& cnx) {
   cnx.isSslRequired = cnx.isEncrypted = true;
   // No reply will be read that takes a later version's session tickets out of the caller's data.
   if (params.target == Target::kNobody) Lib::LimitToTls12(*cnx.record);
   // With the local daemon a failure shows at the next read or write.
   if (ShakeHands(params, cnx, *cnx.record) || params.transport == Transport::kLocal) return true;
   CnxAuthdCloseConnection(cnx);
   return false;
}

// "630 Ticket TEXT,HOST,PORT"
bool CnxAuthdProtoReceiveTicket(CnxConnection& cnx, Reply const& reply) {
   if (!reply.text.View().starts_with(kTicketStart)) return FailUnexpected(cnx, reply);
   char const* const text = reply.text.c_str() + kTicketStart.size();
   char const* const first = std::strchr(text, ',');
   char const* const second = first ? std::strchr(first + 1, ',') : nullptr;
   if (!second) return FailUnexpected(cnx, reply);
   int32_t const port = ParseNumber(second + 1);
   if (port == INT32_MIN || port == INT32_MAX) return FailUnexpected(cnx, reply);
   cnx.ticket = CnxTicket{Lib::Secret(text, first - text), std::string(first + 1, second), port};
   return true;
}

bool WriteQuxCommand(ConnectParams const& params, CnxConnection& cnx) {
   if (!params.start || !cnx.takesArguments) {
      char const* const verb = params.start ? "CONNECT " : "CONNECT_NOSTART ";
      return CnxAuthdProtoWriteCommand(cnx, {{verb, params.configPath, " ", params.service}});
   }
   std::string line = params.debug ? "CONNECT_DEBUG_ARGV " : "CONNECT_ARGV ";
   for (std::string const& argument : params.arguments) line += argument + ' ';
   line += CnxEscapeCmdLineArg(params.configPath) + ' ' + CnxEscapeCmdLineArg(params.service) + ' ';
   if (line.size() > kMaxReplyLine) return CnxSetError(cnx, CnxErrorInvalidArgument);
   return CnxAuthdProtoWriteCommand(cnx, {{line}}, kMaxReplyLine);
}

bool ConnectQux(ConnectParams const& params, CnxConnection& cnx) {
   Reply reply;
   if (!WriteQuxCommand(params, cnx) || !CnxAuthdProtoReadResponse(cnx, reply)) return false;
   if (reply.code == 630) return CnxAuthdProtoReceiveTicket(cnx, reply);
   return Judge(cnx, reply, kQuxReplies);
}

bool WritePassword(CnxConnection& cnx, Lib::Secret const& password) {
   Lib::SecretText const munged(CnxUtil_MungePassword(password.c_str(), GetMungingKey().c_str()));
   if (munged) return CnxAuthdProtoWriteCommand(cnx, {{"XPAS ", munged.get()}});
   return CnxAuthdProtoWriteCommand(cnx, {{"PASS ", password.View()}});
}

template <size_t size>
std::string TextOf(char const (&field)[size]) {
   return {field, strnlen(field, size)};
}

}

bool ShakeHands(ConnectParams& params, CnxConnection& cnx, SSLSocketRecord& record) {
   if (!Lib::TryToStartSsl()) return CnxSetError(cnx, CnxErrorNetwork);
   if (params.transport != Transport::kRemote)
      return SSL_Connect(&record) || CnxSetError(cnx, CnxErrorNetwork);

   SSLVerifyParam own = {};
   SSLVerifyParam& block = params.verify ? *params.verify : own;
   // What a handshake has left in the block is the peer's word, and must not vouch for the next.
   LastCheck& check = params.lastCheck;
   std::string const thumbprint = TextOf(block.thumbprint);
   bool const isCallers = check.found != thumbprint;
   if (isCallers) check.expected = thumbprint;
   // Other parameters' handshake has refused a peer, whose thumbprint this may be.
   bool const isSpent = isCallers && Lib::MayExpectRefused(block);
   block = {};
   block.verificationFailed = isSpent;
   check.expected.copy(block.thumbprint, sizeof block.thumbprint - 1);
   std::string_view(params.HostName()).copy(block.hostName, sizeof block.hostName - 1);

   bool const isVerified = SSL_ConnectAndVerify(&record, &block);
   check.found.reset();
   if (!isSpent) check.found = TextOf(block.thumbprint);
   return isVerified || CnxSetError(cnx, CnxErrorNetwork, "%s", block.errorText);
}

bool CnxAuthdConnect(ConnectParams& params, CnxConnection& cnx) {
   Reply reply;
   if (!OpenTransport(params, cnx) || !CnxAuthdProtoReadResponse(cnx, reply, kBannerMicroseconds))
      return false;
   char const* const banner = reply.text.c_str();
   if (!CnxAuthdCheckAuthdVersion(cnx, banner)) return false;

   if (std::strstr(banner, "SSL")) {
      if (!UpgradeToSsl(params, cnx)) return false;
   } else if (params.refusesPlainDaemon) {
      cnx.refusedPlainDaemon = true;
      return Fail(cnx, CnxErrorNetwork, "SSL not enabled at requested host");
   }
   cnx.takesArguments = std::strstr(banner, "QUXARGS supported");
   cnx.displayProtocol = CnxUtil_StringToKYVDisplayProtocol(banner);
   cnx.isSoapServer = CnxUtil_IsSoapServer(banner);
   return true;
}

bool CnxAuthdProtoAuthenticate(ConnectParams const& params, CnxConnection& cnx) {
   if (!params.login) return true;
   Reply reply;
   if (!CnxAuthdProtoWriteCommand(cnx, {{"USER ", params.login->user.View()}}) ||
       !CnxAuthdProtoReadResponse(cnx, reply))
      return false;
   if (reply.code != 331) return Judge(cnx, reply, kLoginReplies);
   return WritePassword(cnx, params.login->password) && ReadAndJudge(cnx, kLoginReplies);
}

bool CnxAuthdProtoConnect(ConnectParams const& params, CnxConnection& cnx) {
   std::string const& service = params.service;
   switch (params.target) {
      case Target::kServerd:
         return Ask(cnx, {{"GLOBAL ", service}}, kServerdReplies);
      case Target::kQux:
         return ConnectQux(params, cnx);
      case Target::kOrva:
         return Ask(cnx, {{"CONNECT_ORVA ", service}}, kOrvaReplies);
      case Target::kProxyService:
         if (!params.sessionId) return Ask(cnx, {{"PROXY ", service}}, kProxyReplies);
         return Ask(cnx, {{"SESSION ", *params.sessionId}, {"PROXY ", service}}, kProxyReplies);
      default:
         Lib::NotImplemented();
   }
}

bool CnxAuthdProtoStartProcess(ConnectParams const& params, CnxConnection& cnx) {
   char const* const verb = params.debug ? "STARTDEBUG " : "START ";
   return CnxAuthdProtoWriteCommand(cnx, {{verb, params.configPath}});
}

bool CnxAuthdProtoStartComplete(CnxConnection& cnx, CnxConnection*) {
   return ReadAndJudge(cnx, kStartReplies);
}

}
