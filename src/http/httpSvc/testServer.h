#pragma once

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

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"
#include "posix/pool/testPool.h"
#include "posix/socket/testInput.h"
#include "posix/socket/testLoopback.h"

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
      System::TestInput::Source receive;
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
   TestClient() : _socket(System::NewTcpSocket()) {
      timeval const patience = {.tv_sec = 60};
      setsockopt(_socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
   }

   void Connect(int port, TestTransport const* transport = TestTransport::Plain()) {
      EXPECT_TRUE(System::ConnectToLoopback(_socket.Get(), port));
      TestTransport::End const end = transport->Connect(_socket.Get());
      _send = end.send;
      _input = System::TestInput([receive = end.receive](char* buffer, size_t size) {
         ssize_t const count = receive(buffer, size);
         EXPECT_TRUE(count >= 0 || errno == ECONNRESET) << "waited in vain";
         return count;
      });
   }

   int GetSocket() const { return _socket.Get(); }
   // At its end the client resets the connection.
   void SetRude() const {
      linger const reset = {1, 0};
      setsockopt(_socket.Get(), SOL_SOCKET, SO_LINGER, &reset, sizeof(reset));
   }

   void Send(std::string const& text) const { EXPECT_TRUE(_send(text)); }

   // All that comes until the server closes.
   std::string ReadToEnd() { return _input.ReadToEnd(); }
   // The head of a response, with the empty line at its end.
   std::string ReadHead() { return _input.ReadThrough("\r\n\r\n"); }
   std::string ReadBody(size_t size) { return _input.Read(size); }

   // One response with a body of the length that its head announces.
   std::string ReadResponse() {
      std::string const head = ReadHead();
      size_t const length = head.find("Content-Length: ");
      size_t const size = length == std::string::npos ? 0 : std::atoi(&head[length + 16]);
      return head + ReadBody(size);
   }

   // One request on a connection that stays open.
   std::string Ask(std::string const& request) {
      Send(request);
      return request.starts_with("HEAD") ? ReadHead() : ReadResponse();
   }

private:
   System::Descriptor _socket;
   std::function<bool(std::string const&)> _send;
   System::TestInput _input;
};

// A service on a port of its own, not started yet. Needs an application and an enlisted thread.
class TestService {
public:
   explicit TestService(TestTransport const* transport = TestTransport::Plain())
      : _transport(transport) {
      _socket = System::ListenOnFreePort(port);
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
