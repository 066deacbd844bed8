#include "lib/connect/records.h"

#include <array>
#include <cstdio>
#include <new>

#include <tavrik/lib/escape.h>

#include "lib/misc/heapText.h"

namespace Tavrik::Connect {

bool CnxSetError(CnxConnection& cnx, CnxErrorCode code) {
   cnx.errorCode = code;
   cnx.errorText.clear();
   return false;
}

bool CnxSetError(CnxConnection& cnx, CnxErrorCode code, char const* format, ...) {
   char text[1024];
   va_list arguments;
   va_start(arguments, format);
   std::vsnprintf(text, sizeof text, format, arguments);
   va_end(arguments);
   cnx.errorCode = code;
   cnx.errorText = text;
   return false;
}

std::string CnxEscapeCmdLineArg(std::string_view text) {
   static constexpr auto kEscaped = [] {
      std::array<int, 256> set = {};
      set[' '] = set['\n'] = set['\r'] = set['%'] = 1;
      return set;
   }();
   Lib::HeapText const escaped(Escape_Do('%', kEscaped.data(), text.data(), text.size(), nullptr));
   if (!escaped) Lib::PanicMemAlloc();
   return escaped.get();
}

static char const* OrEmpty(char const* text) {
   return text ? text : "";
}

static char const* OrNull(OptionalText const& text) {
   return text ? text->c_str() : nullptr;
}

static Login LoginOf(char const* user, char const* password) {
   return {Lib::Secret(user), Lib::Secret(OrEmpty(password))};
}

static void SetTarget(ConnectParams& params, Target target, char const* service) {
   params.target = target;
   params.service = OrEmpty(service);
}

}

using namespace Tavrik::Connect;

Bool Cnx_Init() {
   return true;
}

Bool Cnx_Exit() {
   return true;
}

ConnectParams* Cnx_NewConnectParams() {
   return new (std::nothrow) ConnectParams;
}

void Cnx_FreeConnectParams(ConnectParams* params) {
   delete params;
}

CnxConnection* Cnx_NewConnection() {
   return new (std::nothrow) CnxConnection;
}

void Cnx_FreeConnection(CnxConnection* cnx) {
   delete cnx;
}

void Cnx_SetRemoteConnectionParams2(ConnectParams* params, char const* host, int port,
                                    SSLVerifyParam* verify, char const* user,
                                    char const* password) {
   params->transport = Transport::kRemote;
   params->host = CopyOf(host);
   params->port = port;
   params->verify = verify;
   params->lastCheck = {};
   if (user) params->login = LoginOf(user, password);
}

void Cnx_SetRemoteConnectionParams(ConnectParams* params, char const* host, int port,
                                   char const* user, char const* password) {
   Cnx_SetRemoteConnectionParams2(params, host, port, nullptr, user, password);
}

void Cnx_SetHTTPProxyParams(ConnectParams* params, char const* proxyHost, int proxyPort,
                            char const* noProxyList) {
   if (params->transport != Transport::kRemote) return;
   params->proxy = HttpProxy{CopyOf(proxyHost), proxyPort, OrEmpty(noProxyList)};
}

void Cnx_SetLocalConnectionParams(ConnectParams* params, char const* name, char const* user,
                                  char const* password, int) {
   params->transport = Transport::kLocal;
   params->listenerName = CopyOf(name);
   params->host.reset();
   params->verify = nullptr;
   params->login.reset();
   if (user) params->login = LoginOf(user, password);
}

void Cnx_SetDirectConnectionParams(ConnectParams* params) {
   params->transport = Transport::kDirect;
   params->login.reset();
}

void Cnx_SetServerdConnectParams(ConnectParams* params, char const* service) {
   SetTarget(*params, Target::kServerd, service);
}

void Cnx_SetQuxConnectParams(ConnectParams* params, char const* configPath, char const* argument,
                             Bool start, Bool debug) {
   SetTarget(*params, Target::kQux, argument);
   params->configPath = OrEmpty(configPath);
   params->start = start;
   params->debug = debug;
}

void Cnx_SetQuxCmdLineParams(ConnectParams* params, char const* const* argv) {
   params->arguments.clear();
   for (; argv && *argv; ++argv) params->arguments.push_back(CnxEscapeCmdLineArg(*argv));
}

void Cnx_SetOrvaConnectParams(ConnectParams* params, char const* argument) {
   SetTarget(*params, Target::kOrva, argument);
}

void Cnx_SetNobodyConnectParams(ConnectParams* params) {
   params->target = Target::kNobody;
}

void Cnx_SetProxyServiceConnectParams(ConnectParams* params, char const* service,
                                      char const* session) {
   SetTarget(*params, Target::kProxyService, service);
   params->sessionId = CopyOf(session);
   params->login.reset();
}

void Cnx_SetQUKConnectionParams(ConnectParams*) {
   Tavrik::Lib::NotImplemented();
}

CnxErrorCode Cnx_GetLastError(CnxConnection const* cnx, char** message) {
   bool const hasText = cnx->errorCode != CnxErrorNone && !cnx->errorText.empty();
   if (message) *message = hasText ? strdup(cnx->errorText.c_str()) : nullptr;
   return cnx->errorCode;
}

int Cnx_GetConnectionFD(CnxConnection* cnx, Bool take) {
   return take ? cnx->connection.Release() : cnx->connection.Get();
}

int Cnx_GetWaitTimeout(CnxConnection const*) {
   return 0;
}

void Cnx_SetSSLRequired(CnxConnection* cnx, Bool required) {
   cnx->isSslRequired = required;
}

Bool Cnx_IsSSLRequired(CnxConnection const* cnx) {
   return cnx->isSslRequired;
}

int Cnx_GetKYVDisplayProtocol(CnxConnection const* cnx) {
   return cnx->displayProtocol;
}

char const* Cnx_GetHostId(CnxConnection const* cnx) {
   return OrNull(cnx->hostId);
}

char const* Cnx_GetUsername(CnxConnection const* cnx) {
   return OrNull(cnx->userName);
}

char const* Cnx_GetIPAddress(CnxConnection const* cnx) {
   return OrNull(cnx->ipAddress);
}

char const* Cnx_GetSessionId(CnxConnection const* cnx) {
   return OrNull(cnx->sessionId);
}

Bool Cnx_ClientUsedProxyCmd(CnxConnection const* cnx) {
   return cnx->usedProxyCommand;
}
