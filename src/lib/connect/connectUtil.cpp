/*
 * Packs building parameters, connecting and handing over a TLS socket record into single calls,
 * and converts display protocol lists and munged passwords to and from text. The builders choose
 * transport and target from the arguments that are null or not. ConnectOnce owns such parameters
 * for one attempt and passes them to CnxUtil_Connect, which moves the finished connection's socket
 * into a record for the caller.
 */
#include <tavrik/lib/connectUtil.h>

#include <tavrik/lib/asyncIo.h>
#include <tavrik/lib/base64.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/str.h>

#include "lib/connect/lineChannel.h"
#include "lib/connect/protocol.h"

using namespace Tavrik::Connect;
using Tavrik::Lib::Secret;

namespace {

constexpr int kDefaultPort = 902;
constexpr char kDisplayMark[] = "KYVDisplayProtocol:";
constexpr char kBase64Alphabet[] =
   "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Its own inverse.
void Scramble(Secret& bytes, std::string_view key) {
   // The key repeats over the bytes and mustn't be empty, or the remainder would divide by zero;
   // both callers check that first. With the key "12345678", 'a' is 0x61 XOR (0x31 + 0x80), which
   // is 0xD0.
   for (size_t i = 0; i < bytes.size(); ++i) bytes.data()[i] ^= uint8_t(key[i % key.size()] + 0x80);
}

// A null host chooses the local daemon, and then port and verify go unused. For a remote host,
// port 0 becomes the default.
ConnectParams* NewDaemonParams(char const* host, int port, SSLVerifyParam* verify, char const* user,
                               char const* password) {
   ConnectParams* const params = Cnx_NewConnectParams();
   if (!params) return nullptr;
   if (host) {
      Cnx_SetRemoteConnectionParams2(params, host, port ? port : kDefaultPort, verify, user,
                                     password);
   } else {
      Cnx_SetLocalConnectionParams(params, nullptr, user, password, 1);
   }
   return params;
}

// Taking the parameters by value frees them on each way out, even when out is null. Null
// parameters come from a builder that couldn't allocate them. The connection ends with this call,
// and what outlives it is the record.
CnxErrorCode ConnectOnce(OwnedParams params, SSLSocketRecord** out) {
   if (!out) return CnxErrorInvalidArgument;
   CnxConnection cnx;
   return params ? CnxUtil_Connect(params.get(), &cnx, out) : CnxErrorNoMemory;
}

}

Bool CnxUtil_IsSoapServer(char const* banner) {
   return std::strstr(banner, "ServerDaemonProtocol:SOAP");
}

// Looks from the mark to the end of the text, and falls back to IPC if the mark or VNC is absent.
// "KYVDisplayProtocol:VNC, ServerDaemonProtocol:SOAP" gives VNC alone.
int CnxUtil_StringToKYVDisplayProtocol(char const* text) {
   char const* const list = std::strstr(text, kDisplayMark);
   if (!list || !std::strstr(list, "VNC")) return CnxDisplayIPC;
   return std::strstr(list, "IPC") ? CnxDisplayIPC | CnxDisplayVNC : CnxDisplayVNC;
}

char* CnxUtil_KYVDisplayProtocolToString(int mask, char* buffer, size_t size) {
   // Str_Strcat appends, so the buffer has to start as an empty string and needs room for at least
   // one byte.
   buffer[0] = '\0';
   Str_Strcat(buffer, kDisplayMark, size);
   if (mask & CnxDisplayIPC) Str_Strcat(buffer, "IPC ", size);
   if (mask & CnxDisplayVNC) Str_Strcat(buffer, "VNC ", size);
   return buffer;
}

// Gives null for a missing or empty key, otherwise a heap text that the caller frees.
char* CnxUtil_MungePassword(char const* password, char const* key) {
   if (!key || !*key) return nullptr;
   Secret bytes(password);
   // Rounds up to a multiple of three, so that the base64 text needs no '='. The four bytes of
   // "abcd" become six and encode to eight characters, which are "0NDQ0LW2" under the key
   // "12345678".
   bytes.Resize((bytes.size() + 2) / 3 * 3);
   Scramble(bytes, key);
   char* text;
   return Base64_EasyEncode(bytes.c_str(), bytes.size(), &text) ? text : nullptr;
}

// Accepts only the form that CnxUtil_MungePassword produces: "0NDQ0" fails by its length and
// "0ND=" by its last character. The alphabet check also keeps out spaces, which a lenient decoder
// might skip.
char* CnxUtil_UnmungePassword(char const* munged, char const* key) {
   size_t const length = std::strlen(munged);
   if (!key || !*key || length % 4 != 0 || std::strspn(munged, kBase64Alphabet) != length)
      return nullptr;
   // With '=' ruled out, four characters stand for exactly three bytes, so the buffer fits.
   Secret bytes(length / 4 * 3);
   size_t decoded;
   if (!Base64_Decode(munged, bytes.data(), bytes.size(), &decoded)) return nullptr;
   // This also turns the padding back into zero bytes, and the first of them ends the password.
   Scramble(bytes, key);
   return bytes.ReleaseText();
}

ConnectParams* CnxUtil_NewDirectParams(char const* service) {
   ConnectParams* const params = Cnx_NewConnectParams();
   if (!params) return nullptr;
   Cnx_SetDirectConnectionParams(params);
   Cnx_SetServerdConnectParams(params, service);
   return params;
}

ConnectParams* CnxUtil_NewProxyServiceParams(char const* host, int port, SSLVerifyParam* verify,
                                             char const* service) {
   ConnectParams* const params = NewDaemonParams(host, port, verify, nullptr, nullptr);
   if (params) Cnx_SetProxyServiceConnectParams(params, service, nullptr);
   return params;
}

// The configuration path decides the target: with one the request is for that machine, without one
// for the server daemon. Each has its own default service.
ConnectParams* CnxUtil_NewAuthParams2(char const* host, int port, SSLVerifyParam* verify,
                                      char const* user, char const* password,
                                      char const* configPath, char const* service) {
   ConnectParams* const params = NewDaemonParams(host, port, verify, user, password);
   if (!params) return nullptr;
   if (configPath) {
      Cnx_SetQuxConnectParams(params, configPath, service ? service : "qux-qudb", true, false);
   } else {
      Cnx_SetServerdConnectParams(params, service ? service : "server-qudb");
   }
   return params;
}

ConnectParams* CnxUtil_NewAuthParams(char const* host, int port, char const* user,
                                     char const* password, char const* configPath,
                                     char const* service) {
   return CnxUtil_NewAuthParams2(host, port, nullptr, user, password, configPath, service);
}

// Sets *out only on success. The caller then owns the record, whose socket is non-blocking.
CnxErrorCode CnxUtil_Connect(ConnectParams* params, CnxConnection* cnx, SSLSocketRecord** out) {
   if (!Cnx_Connect(params, cnx)) {
      Warning("Error %d: %s\n", cnx->errorCode, LoggedReply(cnx->errorText).c_str());
      // Direct parameters for another target fail without a code, which would read as success.
      return cnx->errorCode != CnxErrorNone ? cnx->errorCode : CnxErrorInvalidArgument;
   }
   // The socket leaves the connection here, and from now on an early return drops it along with
   // the record.
   OwnedRecord record(SSL_New(cnx->connection.Release(), true));
   if (!AsyncIO_MakeNonBlocking(SSL_GetFd(record.get()))) return CnxErrorSocketSetUp;
   // A handshake of its own with the service that the daemon has put behind the same socket. The
   // parameters are needed again because the service's certificate is checked too.
   if (cnx->isSslRequired && !ShakeHands(*params, *cnx, *record)) return CnxErrorNetwork;
   *out = record.release();
   return CnxErrorNone;
}

CnxErrorCode CnxUtil_ConnectDirect(char const* service, SSLSocketRecord** out) {
   return ConnectOnce(OwnedParams(CnxUtil_NewDirectParams(service)), out);
}

CnxErrorCode CnxUtil_ConnectProxyService2(char const* host, int port, SSLVerifyParam* verify,
                                          char const* service, SSLSocketRecord** out) {
   return ConnectOnce(OwnedParams(CnxUtil_NewProxyServiceParams(host, port, verify, service)), out);
}

CnxErrorCode CnxUtil_ConnectProxyService(char const* host, int port, char const* service,
                                         SSLSocketRecord** out) {
   return CnxUtil_ConnectProxyService2(host, port, nullptr, service, out);
}

CnxErrorCode CnxUtil_ConnectAuth2(char const* host, int port, SSLVerifyParam* verify,
                                  char const* user, char const* password, char const* configPath,
                                  char const* service, SSLSocketRecord** out) {
   return ConnectOnce(
      OwnedParams(CnxUtil_NewAuthParams2(host, port, verify, user, password, configPath, service)),
      out);
}

CnxErrorCode CnxUtil_ConnectAuth(char const* host, int port, char const* user, char const* password,
                                 char const* configPath, char const* service,
                                 SSLSocketRecord** out) {
   return CnxUtil_ConnectAuth2(host, port, nullptr, user, password, configPath, service, out);
}
