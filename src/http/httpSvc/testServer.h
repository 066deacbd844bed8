#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include <tavrik/http/httpSvc.h>
#include <tavrik/http/request.h>
#include <tavrik/http/requestHandler.h>
#include <tavrik/http/response.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"
#include "posix/descriptor.h"
#include "posix/pool/testPool.h"

// For tests of the HTTP server.
namespace Tavrik::Http {

// Serves every method with one function.
class TestHandler : public ObjectImpl, public RequestHandlerMixin {
public:
   using Function = std::function<void(Request*, Response*)>;

   explicit TestHandler(Function const& serve) : _serve(serve) {}
   void HandleGet(Request* request, Response* response) override { _serve(request, response); }
   void HandleHead(Request* request, Response* response) override { _serve(request, response); }
   void HandlePost(Request* request, Response* response) override { _serve(request, response); }
   void HandlePut(Request* request, Response* response) override { _serve(request, response); }
   void HandleDelete(Request* request, Response* response) override { _serve(request, response); }
   void RegisterURIHandler(std::string const&, Functor<void, Request*, Response*> const&) override {
   }
   void UnregisterURIHandler(std::string const&) override {}
   bool GetURIHandler(std::string const&, Functor<void, Request*, Response*>&) override {
      return false;
   }

private:
   Function const _serve;
};

// What lies between TCP and HTTP. Here: nothing.
class TestTransport {
public:
   // A client's end.
   struct End {
      std::function<bool(std::string const&)> send;
      std::function<ssize_t(char*, size_t)> receive;
   };

   static TestTransport const* Plain() {
      static TestTransport const plain;
      return &plain;
   }
   virtual ~TestTransport() = default;

   virtual Ref<System::ServerSocket> Serve(System::ServerSocket* socket) const { return socket; }
   virtual End Connect(int socket) const {
      return {[socket](std::string const& text) {
                 return send(socket, text.data(), text.size(), MSG_NOSIGNAL) ==
                        ssize_t(text.size());
              },
              [socket](char* buffer, size_t size) { return recv(socket, buffer, size, 0); }};
   }
};

// A client without any manners: a bare connection.
class TestClient {
public:
   TestClient() : _socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      timeval const patience = {.tv_sec = 60};
      setsockopt(_socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
   }

   void Connect(int port, TestTransport const* transport = TestTransport::Plain()) {
      sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(port)};
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      EXPECT_EQ(connect(_socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
      _end = transport->Connect(_socket.Get());
   }

   int GetSocket() const { return _socket.Get(); }

   void Send(std::string const& text) const { EXPECT_TRUE(_end.send(text)); }

   // All that comes until the server closes.
   std::string ReadToEnd() {
      while (ReadMore()) {
      }
      return std::exchange(_received, {});
   }

   // The head of a response, with the empty line at its end.
   std::string ReadHead() {
      while (_received.find("\r\n\r\n") == std::string::npos && ReadMore()) {
      }
      return Take(_received.find("\r\n\r\n") + 4);
   }

   std::string ReadBody(size_t size) {
      while (_received.size() < size && ReadMore()) {
      }
      return Take(size);
   }

   // One response with a body of the length that its head announces.
   std::string ReadResponse() {
      std::string const head = ReadHead();
      size_t const length = head.find("Content-Length: ");
      size_t const size = length == std::string::npos ? 0 : std::atoi(&head[length + 16]);
      while (_received.size() < size && ReadMore()) {
      }
      return head + Take(size);
   }

   // One request on a connection that stays open.
   std::string Ask(std::string const& request) {
      Send(request);
      return request.starts_with("HEAD") ? ReadHead() : ReadResponse();
   }

private:
   std::string Take(size_t size) {
      std::string const taken = _received.substr(0, size);
      _received.erase(0, size);
      return taken;
   }

   bool ReadMore() {
      char buffer[65536];
      ssize_t const count = _end.receive(buffer, sizeof(buffer));
      EXPECT_TRUE(count >= 0 || errno == ECONNRESET) << "waited in vain";
      if (count > 0) _received.append(buffer, count);
      return count > 0;
   }

   System::Descriptor _socket;
   TestTransport::End _end;
   std::string _received;
};

// A service on a port of its own, not started yet. Needs an application and an enlisted thread.
class TestService {
public:
   explicit TestService(TestTransport const* transport = TestTransport::Plain())
      : _transport(transport) {
      System::GetSystemFactory()->CreateTCPServerSocket(_socket);
      _socket->BindAndListen("127.0.0.1", 0);
      Ref<System::TCPBindingInfo> address;
      _socket->GetTCPBindingInfo(address);
      port = address->GetPort();
      CreateHttpSvc(transport->Serve(_socket.Get()).Get(), nullptr, service);
   }
   ~TestService() { service->Stop(); }

   // Serves all paths with one function.
   void Start(TestHandler::Function const& serve) { Start(MakeRef<TestHandler>(serve).Get()); }
   void Start(RequestHandler* handler) {
      service->SetRequestHandler(handler);
      service->Start();
   }

   TestClient Connect() const {
      TestClient client;
      client.Connect(port, _transport);
      return client;
   }
   // One request on a connection of its own. The service closes it.
   std::string Ask(std::string const& request) const {
      TestClient client = Connect();
      client.Send(request);
      return client.ReadToEnd();
   }

   Ref<HttpSvc> service;
   int port = 0;

private:
   TestTransport const* const _transport;
   Ref<System::TCPServerSocket> _socket;
};

struct TestHost {
   TestHost(System::Settings const& settings, System::Settings const& poolSettings)
      : pool(poolSettings) {
      Ref<Service::TestApp> const app = MakeRef<Service::TestApp>();
      app->config = System::TestConfig(settings).config;
      EXPECT_TRUE(Service::InstallApp(app.Get()));
   }
   System::ScopedPool pool;
};

// A service with an application and a thread pool of its own.
class TestServer : private TestHost, public TestService {
public:
   explicit TestServer(System::Settings const& settings = {}, System::Settings const& pool = {})
      : TestHost(settings, pool) {}
   explicit TestServer(TestTransport const& transport, System::Settings const& settings = {})
      : TestHost(settings, {}), TestService(&transport) {}

   // Ends the pool and returns the log.
   std::string End() {
      service->Stop();
      return pool.End();
   }
};

}
