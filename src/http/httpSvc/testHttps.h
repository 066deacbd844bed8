#pragma once

#include "http/httpSvc/testServer.h"
#include "ssl/testTls.h"

// For tests of the HTTP server that have to hold over TLS too.
namespace Tavrik::Http {

class TlsTransport : public TestTransport {
public:
   Ref<System::ServerSocket> Serve(System::ServerSocket* socket) const override {
      Ref<System::ServerSocket> secure;
      Ssl::TestServerContext()->CreateSSLServerSocket(socket, secure);
      return secure;
   }

   End Connect(int socket) const override {
      System::IgnoreBrokenPipes();
      auto const peer = std::make_shared<Ssl::BarePeer>(socket);
      EXPECT_TRUE(peer->Connect());
      return {[peer](std::string const& text) { return peer->Write(text); },
              [peer](char* buffer, size_t size) -> ssize_t {
                 errno = 0;
                 int const count = __wrap_SSL_read(peer->Get(), buffer, int(size));
                 return count > 0 || errno != 0 ? count : 0;
              }};
   }
};

// For suites that are instantiated with testing::Bool().
class OverTcpAndTls : public testing::TestWithParam<bool> {
public:
   static std::string Name(testing::TestParamInfo<bool> const& info) {
      return info.param ? "Tls" : "Tcp";
   }

protected:
   static TestTransport const& Transport() {
      static TlsTransport const tls;
      return GetParam() ? tls : *TestTransport::Plain();
   }
};

}
