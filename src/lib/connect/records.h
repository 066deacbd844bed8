#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <tavrik/lib/connect.h>
#include <tavrik/lib/ssl.h>

#include "lib/misc/fatal.h"
#include "lib/misc/secret.h"
#include "posix/descriptor.h"

namespace Tavrik::Connect {

using OptionalText = std::optional<std::string>;

inline OptionalText CopyOf(char const* text) {
   return text ? OptionalText(text) : std::nullopt;
}

struct EndRecord {
   void operator()(SSLSocketRecord* record) const { SSL_Shutdown(record); }
};
using OwnedRecord = std::unique_ptr<SSLSocketRecord, EndRecord>;
using OwnedParams = std::unique_ptr<ConnectParams>;
using OwnedConnection = std::unique_ptr<CnxConnection>;

enum class Transport { kNone, kRemote, kLocal, kDirect };
enum class Target { kNone, kServerd, kQux, kOrva, kNobody, kProxyService };

struct Login {
   Lib::Secret user;  // may be a ticket
   Lib::Secret password;
};

struct HttpProxy {
   OptionalText host;
   int port;
   std::string exceptions;
};

// A verification block has one field for the thumbprint that is expected and the one that was
// found.
struct LastCheck {
   std::string expected;
   std::optional<std::string> found;  // none before a handshake with these parameters
};

struct CnxTicket {
   Lib::Secret text;
   std::string host;
   int port;
};

}

struct ConnectParams {
   using OptionalText = Tavrik::Connect::OptionalText;

   char const* HostName() const { return host ? host->c_str() : "localhost"; }

   Tavrik::Connect::Transport transport = {};
   std::optional<Tavrik::Connect::Login> login;
   OptionalText listenerName;

   OptionalText host;
   int port = 0;
   std::optional<Tavrik::Connect::HttpProxy> proxy;
   SSLVerifyParam* verify = nullptr;
   Tavrik::Connect::LastCheck lastCheck;
   bool refusesPlainDaemon = false;  // before anything is sent to it

   Tavrik::Connect::Target target = {};
   std::string service;  // or the target's argument
   std::string configPath;
   bool start = false;
   bool debug = false;
   std::vector<std::string> arguments;  // escaped
   OptionalText sessionId;
};

struct CnxConnection {
   using OptionalText = Tavrik::Connect::OptionalText;

   Tavrik::System::Descriptor connection;
   Tavrik::System::Descriptor control;   // of a running exchange, or a listening socket
   Tavrik::Connect::OwnedRecord record;  // over `control`, and so ended before it
   bool isEncrypted = false;             // the record is, or its handshake has failed
   bool (*complete)(CnxConnection& cnx, CnxConnection* accepted) = nullptr;

   CnxErrorCode errorCode = CnxErrorNone;
   std::string errorText;
   bool refusedPlainDaemon = false;

   // What the daemon has said.
   bool isSslRequired = false;
   bool isSoapServer = false;
   bool takesArguments = false;
   int displayProtocol = 0;
   std::optional<Tavrik::Connect::CnxTicket> ticket;
   OptionalText hostId;

   // What a hand-over has said.
   OptionalText userName;
   OptionalText ipAddress;
   OptionalText sessionId;
   bool usedProxyCommand = false;
};

namespace Tavrik::Connect {

// These return false, for a step that fails to return.
bool CnxSetError(CnxConnection& cnx, CnxErrorCode code);
bool CnxSetError(CnxConnection& cnx, CnxErrorCode code, char const* format, ...)
   TAVRIK_PRINTF(3, 4);

std::string CnxEscapeCmdLineArg(std::string_view text);

}
