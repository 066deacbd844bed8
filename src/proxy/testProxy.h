#pragma once

#include <string>

#include <tavrik/http/proxySvc.h>

#include "http/http/testPeer.h"
#include "http/httpSvc/testHttps.h"

// For tests of the reverse proxy.
namespace Tavrik::Http {

// A started proxy that logs everything, with an application and a thread pool of its own.
class TestProxy : private TestHost {
public:
   explicit TestProxy(bool secure = false, System::Settings const& settings = {}, int sslPort = 443)
      : TestHost(settings, {}), _secure(secure) {
      Service::GetDefaultLogger()->SetLevel(Service::Logger::trivia);
      CreateReverseHttpProxy(Service::GetDefaultLogger(), System::ListenOnFreePort(port).Get(),
                             secure ? Ssl::TestServerContext().Get() : nullptr, sslPort, service);
      service->Start();
   }
   ~TestProxy() { service->Stop(); }

   template <class Spec = LocalServiceSpec, class... Arguments>
   void Add(Arguments const&... arguments) {
      service->AddEndpoint(MakeRef<Spec>(arguments...).Get());
   }

   TestClient Connect() const {
      static TlsTransport const tls;
      TestClient client;
      client.Connect(port, _secure ? &tls : TestTransport::Plain());
      int const on = 1;
      setsockopt(client.GetSocket(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
      return client;
   }
   // All that comes until the proxy closes.
   std::string Ask(std::string const& request) const {
      TestClient client = Connect();
      client.Send(request);
      return client.ReadToEnd();
   }

   // Ends the pool and returns the log.
   std::string End() {
      service->Stop();
      return pool.End();
   }

   Ref<ProxySvc> service;
   int port = 0;

private:
   bool const _secure;
};

inline std::string Get(std::string const& path, std::string const& fields = "") {
   return "GET " + path + " HTTP/1.1\r\n" + fields + "\r\n";
}

inline std::string Sized(std::string const& body) {
   return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// A back end that answers each request with the request.
inline void Mirror(PeerConnection& peer) {
   for (std::string request; !(request = peer.ReadRequest()).empty();) peer.Send(Sized(request));
}

inline std::string WithoutDate(std::string text) {
   size_t const date = text.find("\r\nDate: "), end = text.find(" GMT\r\n", date);
   return end == text.npos ? "no date in: " + text : text.erase(date, end + 4 - date);
}

// The proxy's own page, without its date.
inline std::string Page(std::string const& status, std::string const& location = "") {
   return "HTTP/1.1 " + status + (location.empty() ? "" : "\r\nLocation: " + location) +
          "\r\nConnection: close\r\nContent-Type: text/html\r\nContent-Length: " +
          std::to_string(status.size() + 35) + "\r\n\r\n<HTML><BODY><H1>" + status +
          "</H1></BODY></HTML>";
}

inline testing::AssertionResult Has(std::string const& log, std::string const& text) {
   if (log.find(text) != log.npos) return testing::AssertionSuccess();
   return testing::AssertionFailure() << "no \"" << text << "\" in\n" << log.substr(0, 5000);
}

}
