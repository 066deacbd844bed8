#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "http/http/bodyFraming.h"
#include "posix/descriptor.h"

// For tests of those who talk to servers: a server that does what its script says.
namespace Tavrik::Http {

// One accepted connection. Nothing here fails a test when the other end has left.
class PeerConnection {
public:
   PeerConnection(int socket, int number) : number(number), _socket(socket) {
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
      do request += Take(body.Skip(_ahead));
      while (!body.HasEnded() && !body.HasFailed() && ReadMore());
      return request;
   }
   std::string ReadHead() {
      size_t end;
      while ((end = _ahead.find("\r\n\r\n")) == _ahead.npos)
         if (!ReadMore()) return Take(_ahead.size());
      return Take(end + 4);
   }
   // Empty at the end of the stream.
   std::string ReadSome() {
      if (_ahead.empty()) ReadMore();
      return Take(_ahead.size());
   }
   std::string ReadToEnd() {
      while (ReadMore()) continue;
      return Take(_ahead.size());
   }

   int const number;  // the server's first is 0

private:
   std::string Take(size_t size) {
      std::string taken = _ahead.substr(0, size);
      _ahead.erase(0, size);
      return taken;
   }

   bool ReadMore() {
      char piece[16384];
      ssize_t const count = recv(_socket, piece, sizeof(piece), 0);
      if (count > 0) _ahead.append(piece, count);
      return count > 0;
   }

   int const _socket;
   std::string _ahead;
};

// Runs the script for each connection, on a thread of its own, and closes the connection when the
// script returns. The server's end ends all connections.
class ScriptedServer {
public:
   using Script = std::function<void(PeerConnection&)>;

   // On a free port of 127.0.0.1.
   explicit ScriptedServer(Script const& script) : _script(script) {
      sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
      Listen(address);
      port = ntohs(address.sin_port);
   }
   // On a socket file, which is removed in the end.
   ScriptedServer(std::string const& path, Script const& script) : _script(script), _path(path) {
      sockaddr_un address = {.sun_family = AF_UNIX};
      path.copy(address.sun_path, sizeof(address.sun_path) - 1);
      Listen(address);
   }

   ~ScriptedServer() {
      shutdown(_listener.Get(), SHUT_RDWR);
      _acceptor.join();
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

   template <class Address>
   void Listen(Address& typed) {
      auto* const address = reinterpret_cast<sockaddr*>(&typed);
      socklen_t size = sizeof(typed);
      _listener.Reset(socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
      EXPECT_EQ(bind(_listener.Get(), address, size), 0);
      EXPECT_EQ(listen(_listener.Get(), SOMAXCONN), 0);
      getsockname(_listener.Get(), address, &size);
      _acceptor = std::thread([this] {
         for (int socket; (socket = accept4(_listener.Get(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0;)
            Serve(socket);
      });
   }

   void Serve(int socket) {
      std::lock_guard lock(_lock);
      _served.remove_if([](Served& served) {
         if (!served.socket.IsOpen()) served.thread.join();
         return !served.socket.IsOpen();
      });
      Served& served = _served.emplace_back(Served{System::Descriptor(socket)});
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
   System::Descriptor _listener;
   std::thread _acceptor;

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
