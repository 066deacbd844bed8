#pragma once

#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "http/http/bodyFraming.h"
#include "posix/socket/testInput.h"
#include "posix/socket/testLoopback.h"

// For tests of those who talk to servers: a server that does what its script says.
namespace Tavrik::Http {

// One accepted connection. Nothing here fails a test when the other end has left.
class PeerConnection : public System::TestInput {
public:
   PeerConnection(int socket, int number) : TestInput(socket), number(number), _socket(socket) {
      int const on = 1;
      setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
   }

   int GetSocket() const { return _socket; }

   bool Send(std::string_view text) const {
      return send(_socket, text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size());
   }
   // With a moment between the bytes, so that most of them are read alone.
   void SendByteByByte(std::string_view text) const {
      for (size_t i = 0; i < text.size() && Send(text.substr(i, 1)); i++)
         std::this_thread::sleep_for(std::chrono::microseconds(100));
   }

   // Head and body as they have come. At the end of the stream: what there is, perhaps nothing.
   std::string ReadRequest() {
      static constexpr BodyFraming::Rules kRules = {.maxSizeLine = SIZE_MAX};
      std::string request = ReadHead();
      BodyFraming body(kRules);
      body.StartRequest(ScanRequestHead(request));
      while (!body.HasEnded() && !body.HasFailed() && !Peek().empty())
         request += Read(body.Skip(Peek()));
      return request;
   }
   std::string ReadHead() { return ReadThrough("\r\n\r\n"); }

   int const number;  // the server's first is 0

private:
   int const _socket;
};

// Runs the script for each connection, on a thread of its own, and closes the connection when the
// script returns. The server's end ends all connections.
class ScriptedServer {
public:
   using Script = std::function<void(PeerConnection&)>;

   // On a free port of 127.0.0.1.
   explicit ScriptedServer(Script const& script) : _script(script) {
      Listen(System::BindToFreePort(port));
   }
   // On a socket file, which is removed in the end.
   ScriptedServer(std::string const& path, Script const& script) : _script(script), _path(path) {
      sockaddr_un address = {.sun_family = AF_UNIX};
      path.copy(address.sun_path, sizeof(address.sun_path) - 1);
      System::Descriptor bound(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
      EXPECT_EQ(bind(bound.Get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
      Listen(std::move(bound));
   }

   ~ScriptedServer() {
      _acceptor.reset();
      {
         std::lock_guard lock(_lock);
         for (Served& served : _served) shutdown(served.socket.Get(), SHUT_RDWR);
      }
      for (Served& served : _served) served.thread.join();
      if (!_path.empty()) unlink(_path.c_str());
   }

   int CountAccepted() {
      std::lock_guard lock(_lock);
      return _accepted;
   }
   // Until so many scripts have returned and their connections are closed. False after a minute.
   bool AwaitEnded(int count) {
      std::unique_lock lock(_lock);
      return _changed.wait_for(lock, std::chrono::minutes(1), [&] { return _ended >= count; });
   }

   int port = 0;

private:
   struct Served {
      System::Descriptor socket;
      std::thread thread;
   };

   void Listen(System::Descriptor bound) {
      _acceptor.emplace(std::move(bound), std::bind_front(&ScriptedServer::Serve, this));
   }

   void Serve(System::Descriptor client) {
      int const socket = client.Get();
      std::lock_guard lock(_lock);
      _served.remove_if([](Served& served) {
         if (!served.socket.IsOpen()) served.thread.join();
         return !served.socket.IsOpen();
      });
      Served& served = _served.emplace_back(Served{std::move(client)});
      served.thread = std::thread([this, &served, socket, number = _accepted++] {
         PeerConnection connection(socket, number);
         _script(connection);
         std::lock_guard lock(_lock);
         served.socket.Reset();
         _ended++;
         _changed.notify_all();
      });
   }

   Script const _script;
   std::string const _path;
   std::optional<System::TestAcceptor> _acceptor;

   std::mutex _lock;
   std::condition_variable _changed;
   std::list<Served> _served;
   int _accepted = 0, _ended = 0;
};

// What scripts have seen, for the test's thread.
class PeerRecord {
public:
   void Add(std::string const& text) {
      std::lock_guard lock(_lock);
      _texts.push_back(text);
   }
   std::vector<std::string> Get() {
      std::lock_guard lock(_lock);
      return _texts;
   }

private:
   std::mutex _lock;
   std::vector<std::string> _texts;
};

}
