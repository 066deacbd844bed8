#pragma once

#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/stat.h>

#include <functional>
#include <memory>
#include <vector>

#include <tavrik/lib/connect.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/ssl/testBarePeer.h"
#include "posix/socket/testLoopback.h"

// For tests: a stand-in for the authentication daemon, which plays a script.
//
//    using namespace Tavrik::Connect::Scripts;
//    TestDaemon daemon({Banner(" SSL"), StartTls(certificate), LogIn("bob", "abcd"),
//                       Expect("GLOBAL server-qudb"), Say("200 Connect ok"), EndTls(),
//                       StartTls(certificate), Echo()});
//    ... connect to 127.0.0.1, daemon.Port() ...
namespace Tavrik::Connect {

// The daemon's end of one connection. It blocks, and never reads ahead: what follows a line may be
// for TLS or for a service.
struct DaemonEnd {
   bool Write(std::string const& bytes) const {
      if (tls) return tls->Write(bytes);
      return System::WriteAll(socket.Get(), bytes.data(), int(bytes.size())) == 0;
   }
   // Empty at the end.
   std::string Read(int most) const {
      if (tls) return tls->Read(most);
      std::string bytes(most, 0);
      ssize_t const count = TEMP_FAILURE_RETRY(read(socket.Get(), bytes.data(), most));
      bytes.resize(std::max<ssize_t>(count, 0));
      return bytes;
   }
   std::string ReadLine() const {
      std::string line;
      for (std::string byte; !line.ends_with('\n') && !(byte = Read(1)).empty();) line += byte;
      return line;
   }

   System::Descriptor socket;  // a step may take it, to give it to a service
   std::unique_ptr<Lib::BarePeer> tls;
};

// False ends the script. At its end the connection is closed.
using Step = std::function<bool(DaemonEnd&)>;
using Script = std::vector<Step>;

namespace Scripts {

inline Step All(Script const& steps) {
   return [=](DaemonEnd& end) {
      return std::all_of(steps.begin(), steps.end(), [&](Step const& step) { return step(end); });
   };
}
inline Step Send(std::string const& bytes) {
   return [=](DaemonEnd& end) { return end.Write(bytes); };
}
inline Step Say(std::string const& line) {
   return Send(line + "\r\n");
}
inline Step Banner(std::string const& capabilities = "") {
   return Say("220 Zarvel Authentication Daemon Version 1.10" + capabilities);
}
// Anything else fails the test.
inline Step Expect(std::string const& line) {
   return [=](DaemonEnd& end) {
      std::string const received = end.ReadLine();
      EXPECT_EQ(received, line + "\r\n");
      return received == line + "\r\n";
   };
}
inline Step ExpectEnd() {
   return [](DaemonEnd& end) {
      EXPECT_EQ(end.Read(4096), "");
      return false;
   };
}
// Of a client without a munging key.
inline Step LogIn(std::string const& user, std::string const& password) {
   return All({Expect("USER " + user), Say("331 Password required"), Expect("PASS " + password),
               Say("230 Logged in")});
}
// A client that refuses the handshake ends the script.
inline Step StartTls(Lib::TestCertificate const& certificate) {
   return [context = std::shared_ptr<SSL_CTX>(certificate.NewContext())](DaemonEnd& end) {
      end.tls = std::make_unique<Lib::BarePeer>(end.socket.Get(), context.get());
      return end.tls->Accept();
   };
}
inline Step EndTls() {
   return [](DaemonEnd& end) {
      end.tls.reset();
      return true;
   };
}
inline Step Echo() {
   return [](DaemonEnd& end) {
      for (std::string bytes; !(bytes = end.Read(4096)).empty();) end.Write(bytes);
      return false;
   };
}

}

// Plays its script to every client on 127.0.0.1, one after the other. Its destructor waits for the
// script that is under way: let the clients go first.
class TestDaemon {
public:
   explicit TestDaemon(Script const& script)
      : _play(Scripts::All(script)),
        _acceptor(System::BindToFreePort(_port), std::bind_front(&TestDaemon::Serve, this)) {
      System::IgnoreBrokenPipes();
   }

   int Port() const { return _port; }
   int CountClients() const { return _clients; }

   // Local connections reach this stand-in too, through a relay. For `Native` tests.
   void PlayLocalDaemon() const {
      SetLocalDaemon("exec 3<>/dev/tcp/127.0.0.1/" + std::to_string(_port) +
                     "\ncat <&3 & a=$!; cat <&0 >&3 & b=$!; wait -n; kill $a $b");
   }
   // Local connections run these commands of bash.
   static void SetLocalDaemon(std::string const& commands) {
      static Lib::ScratchDirectory const directory;  // a process looks for its daemon only once
      std::string const path = directory.Write("daemon", "#!/bin/bash\n" + commands + "\n");
      chmod(path.c_str(), 0755);
      Cnx_SetAuthdLocation(path.c_str());
   }

private:
   void Serve(System::Descriptor client) {
      int const on = 1;
      setsockopt(client.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      DaemonEnd end{std::move(client)};
      ++_clients;
      _play(end);
   }

   Step const _play;
   int _port;
   std::atomic<int> _clients = 0;
   System::TestAcceptor const _acceptor;
};

}
