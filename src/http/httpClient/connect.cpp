#include "http/httpClient/connect.h"

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/http/clientRequest.h>
#include <tavrik/http/httpException.h>
#include <tavrik/ssl/sslContext.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/namedPipe.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "http/http/httpHeaderConstants.h"
#include "http/httpClient/clientResponse.h"
#include "posix/pool/shutdownPatience.h"
#include "ssl/handshakes.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Http {

namespace {

constexpr int64_t kTunnelTimeout = 120'000'000;
constexpr int kTunnelPiece = 256;

Ref<System::Stream> SimpleConnect(ConnectionSpec* spec) {
   if (auto* const tcp = dynamic_cast<TCPConnectionSpec*>(spec)) {
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactory()->CreateTCPClientSocket(socket);
      socket->Connect(tcp->GetHost(), tcp->GetPort());
      return socket;
   }
   if (auto* const named = dynamic_cast<NamedPipeConnectionSpec*>(spec)) {
      Ref<System::NamedPipeClientStream> pipe;
      System::GetSystemFactory()->CreateNamedPipeClientStream(named->GetPipeName(), false, pipe);
      pipe->Connect();
      return pipe;
   }
   TAVRIK_NOT_REACHED();
}

Ref<System::Stream> Secure(System::Stream* inner, SSLConnectionSpec& spec) {
   Ref<Ssl::SSLStream> stream;
   spec.GetSSLContext()->CreateSSLStream(inner, stream);
   if (spec.GetVerifyPeer()) {
      std::string const host = spec.GetHost(), thumbprint = spec.GetThumbprint();
      stream->SetVerifyPeer(host, thumbprint);
      if (host.empty() && thumbprint.empty()) Ssl::RequireChainCheck(stream.Get());
   }
   stream->DoClientHandshake();
   return stream;
}

void SendHttpConnectReq(System::Stream& stream, std::string const& path, std::string const& host) {
   Ref<ClientRequest> request;
   CreateHttpRequest(HttpMethod::Connect, path, request);
   request->SetHeader(HttpHeaderConstants::kContentType, "text/xml; charset=utf-8");
   request->SetHeader(HttpHeaderConstants::kHost, host);
   char piece[kTunnelPiece];
   for (int count; (count = request->Read(piece, sizeof(piece))) > 0;) stream.Write(piece, count);
}

// There is no deadline over a stream of the host's own kind.
void ExpectHttpOKResponse(System::Stream& stream, int64_t deadline) {
   auto* const base = dynamic_cast<System::StreamBase*>(&stream);
   ResponseHeadScanner scanner(" \r\t");
   std::string received;
   Ref<ClientResponseHeader> header;
   while (!header) {
      if (received.size() > kMaxResponseHead) throw MalformedHeaderException("header is too large");
      int64_t const left = deadline - System::GetMonotonicTime();
      if (base && (left <= 0 || !base->WaitReadable(left))) throw TimeoutException();
      char piece[kTunnelPiece];
      int const count = stream.Read(piece, sizeof(piece));
      if (count == 0) throw MalformedHeaderException("end of header not found");
      header = scanner.Scan(received.append(piece, count));
   }
   ResponseCode::Info const& status = header->GetResponseCode();
   if (status.code != ResponseCode::Ok.code)
      throw HttpException(status, "HTTP error response: " + std::string(status.reason));
}

Ref<System::Stream> LayeredConnect(LayeredConnectionSpec& spec) {
   Ref<ConnectionSpec> innerSpec;
   spec.GetInnerConnectionSpec(innerSpec);
   Ref<System::Stream> stream = Connect(innerSpec.Get());
   Finally close([&] { stream->Close(); });
   if (auto* const ssl = dynamic_cast<SSLConnectionSpec*>(&spec)) {
      stream = Secure(stream.Get(), *ssl);
   } else if (auto* const tunnel = dynamic_cast<TunneledConnectionSpec*>(&spec)) {
      int64_t const deadline = System::GetMonotonicTime() + kTunnelTimeout;
      SendHttpConnectReq(*stream, tunnel->GetPathForConnectReq(), GetHostField(spec));
      ExpectHttpOKResponse(*stream, deadline);
   } else {
      TAVRIK_NOT_REACHED();
   }
   close.Dismiss();
   return stream;
}

}

Ref<System::Stream> Connect(ConnectionSpec* spec) {
   System::ShutdownPatience const patience(kShutdownPatience);
   auto* const layered = dynamic_cast<LayeredConnectionSpec*>(spec);
   return layered ? LayeredConnect(*layered) : SimpleConnect(spec);
}

std::string GetHostField(ConnectionSpec& spec) {
   std::string const host = spec.GetHost();
   if (host.empty()) return "localhost";
   bool const isIPv6 = host.find(':') != host.npos;
   return isIPv6 ? '[' + host + ']' : host;
}

}
