#include <fcntl.h>

#include <memory>

#include <tavrik/lib/connect.h>
#include <tavrik/lib/qudb/connection.h>
#include <tavrik/lib/qudb/context.h>
#include <tavrik/lib/ssl.h>

#include "lib/misc/heapText.h"
#include "lib/ssl/start.h"
#include "posix/descriptor.h"

using namespace Tavrik::Lib;

namespace {

constexpr int kDefaultPort = 902;
constexpr char kServerdService[] = "server-qudb";
constexpr char kProxyService[] = "yuz";

template <class T, auto release>
using Handle = std::unique_ptr<T, std::integral_constant<decltype(release), release>>;

// One attempt, from the daemon's greeting to the database's.
class Attempt {
public:
   explicit Attempt(char** outError) : _outError(outError) {
      if (outError) *outError = nullptr;
   }

   // Null without memory.
   ConnectParams* Params() const { return _params.get(); }

   int Run(QudbCtx* ctx, IQudbPoll* poll, char const* host, bool requireTls, char* outPath) {
      if (!TryToStartSsl()) return Fail(QUDB_E_CONNECT_FAILED);
      if (!_params || !_daemon) return Fail(QUDB_E_NO_MEMORY);
      if (requireTls) Cnx_SetSSLRequired(_daemon.get(), true);
      int result = OpenStream();
      if (result >= 0 && Cnx_IsSSLRequired(_daemon.get())) result = ShakeHands(host);
      return result < 0 ? result : Subscribe(ctx, poll, outPath);
   }

private:
   int Fail(int code, char const* text = nullptr) {
      if (_outError) *_outError = NewText(text ? text : Qudb_GetErrorText(code));
      return code;
   }

   int OpenStream() {
      if (!Cnx_Connect(_params.get(), _daemon.get())) {
         char* text = nullptr;
         Cnx_GetLastError(_daemon.get(), &text);
         return Fail(QUDB_E_MESSAGE, HeapText(text).get());
      }
      Tavrik::System::Descriptor socket(Cnx_GetConnectionFD(_daemon.get(), true));
      int const flags = fcntl(socket.Get(), F_GETFL);
      if (flags < 0 || fcntl(socket.Get(), F_SETFL, flags | O_NONBLOCK) < 0)
         return Fail(QUDB_E_CONNECT_FAILED);
      _stream.reset(SSL_New(socket.Get(), true));
      if (!_stream) return Fail(QUDB_E_NO_MEMORY, "Failed to open SSL connection");
      socket.Release();
      return QUDB_S_OK;
   }

   int ShakeHands(char const* host) {
      char const* const identity = Cnx_GetHostId(_daemon.get());
      SSLVerifyParam expected = {};
      std::string_view(identity ? identity : host)
         .copy(expected.hostName, sizeof expected.hostName - 1);
      if (SSL_ConnectAndVerify(_stream.get(), &expected)) return QUDB_S_OK;
      return Fail(QUDB_E_MESSAGE, identity && *expected.errorText ? expected.errorText
                                                                  : "Failed to do SSL handshake");
   }

   int Subscribe(QudbCtx* ctx, IQudbPoll* poll, char* outPath) {
      QudbPipe* const pipe =
         QudbPipe_AllocOnStreams(reinterpret_cast<uintptr_t>(_stream.get()), true);
      if (!pipe) return Fail(QUDB_E_NO_MEMORY, "Failed to create a QUDB pipe");
      _stream.release();
      pipe->AddRef(pipe);
      char* user = nullptr;
      int result = Qudb_GetUser(ctx, nullptr, &user);
      HeapText const owned(user);
      if (result >= 0)
         result = Qudb_AddConnection_Secure(Qudb_GetDb(ctx), false, pipe, poll, user, outPath);
      pipe->Release(pipe);
      return result < 0 ? Fail(result) : result;
   }

   char** const _outError;
   Handle<ConnectParams, Cnx_FreeConnectParams> const _params{Cnx_NewConnectParams()};
   Handle<CnxConnection, Cnx_FreeConnection> const _daemon{Cnx_NewConnection()};
   Handle<SSLSocketRecord, SSL_Shutdown> _stream;
};

}

int QudbCnx_ConnectStreams(QudbCtx* ctx, IQudbPoll* poll, char const* host, int port, int kind,
                           char const*, char const* user, char const* password, Bool requireTls,
                           char* outPath, char** outError) {
   if (kind != QUDB_CNX_KIND_SERVERD && kind != QUDB_CNX_KIND_PROXY) NotImplemented();
   bool const isProxy = kind == QUDB_CNX_KIND_PROXY;
   Attempt attempt(outError);
   if (ConnectParams* const params = attempt.Params()) {
      Cnx_SetRemoteConnectionParams(params, host, port ? port : kDefaultPort, user, password);
      isProxy ? Cnx_SetProxyServiceConnectParams(params, kProxyService, nullptr)
              : Cnx_SetServerdConnectParams(params, kServerdService);
   }
   return attempt.Run(ctx, poll, host ? host : "localhost", isProxy && requireTls, outPath);
}

int QudbCnx_ConnectLocal(QudbCtx* ctx, IQudbPoll* poll, int kind, char const*, char* outPath,
                         char** outError) {
   if (kind != QUDB_CNX_KIND_SERVERD) NotImplemented();
   Attempt attempt(outError);
   if (ConnectParams* const params = attempt.Params()) {
      Cnx_SetLocalConnectionParams(params, nullptr, nullptr, nullptr, 1);
      Cnx_SetServerdConnectParams(params, kServerdService);
   }
   return attempt.Run(ctx, poll, "localhost", false, outPath);
}

int QudbCnx_ConnectHttp() {
   NotImplemented();
}
