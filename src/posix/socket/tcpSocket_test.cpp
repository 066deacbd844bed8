/*
 * Tests the TCP server and client sockets through the system factory, over real loopback
 * connections. Name lookups go through a replacement of getaddrinfo that answers from the shared
 * map names, so a test fills in its names before it connects or listens. Try turns the outcome of
 * a blocking call into text, and EndpointResult does so for an asynchronous one, which lets both
 * be compared with the same strings. Gates and the state shown by ToString bring the sockets into
 * a certain phase before a test acts on them.
 */
#include <tavrik/system/tcpSocket.h>

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <netinet/in.h>

#include <tavrik/system/systemFactory.h>

#include "posix/pool/testPool.h"
#include "posix/socket/socketUtil.h"
#include "posix/socket/testLoopback.h"
#include "posix/socket/testNames.h"
#include "posix/socket/testStream.h"

using namespace Tavrik;
using namespace Tavrik::System;

namespace {

// Counts the lookups that reached a gate, which shows how many clients shared one.
std::atomic<int> gateVisitors = 0;

}

// Takes the place of the system's in the whole test program.
extern "C" int getaddrinfo(char const* host, char const* service, addrinfo const* hints,
                           addrinfo** result) {
   // RTLD_NEXT finds the definition that comes after this one in the search order; a plain call
   // would end up here again.
   static auto* const real =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
   auto const name = names.find(host ? host : "");
   // Names that no test has listed, and purely numeric lookups, get the system's answer.
   if (name == names.end() || hints->ai_flags & AI_NUMERICHOST)
      return real(host, service, hints, result);
   if (name->second.gate) {
      gateVisitors++;
      // Holds the lookup, and the thread that runs it, until the test opens the gate.
      name->second.gate->Pass();
   }
   if (name->second.addresses.empty()) return EAI_NONAME;
   for (char const* address : name->second.addresses) {
      if (int error = real(address, service, hints, result)) return error;
      // The next answer is hung onto the entry just made, so two addresses give a list of two.
      // Each address must yield a single entry, or the next one would overwrite the link to the
      // rest.
      result = &(*result)->ai_next;
   }
   return 0;
}

namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

using Server = Ref<TCPServerSocket>;
using Client = Ref<TCPClientSocket>;

Server MakeServer() {
   Server server;
   GetSystemFactory()->CreateTCPServerSocket(server);
   return server;
}

Client MakeClient() {
   Client client;
   GetSystemFactory()->CreateTCPClientSocket(client);
   return client;
}

struct Listener {
   explicit Listener(std::string const& host = "127.0.0.1") {
      // Port 0 lets the kernel choose; the binding info then tells which port it was.
      server->BindAndListen(host, 0);
      server->GetTCPBindingInfo(address);
   }
   int GetPort() const { return address->GetPort(); }

   Server const server = MakeServer();
   Ref<TCPBindingInfo> address;
};

std::string Read(Stream* stream) {
   char buffer[10];
   // The buffer is filled before the string copies it, since arguments are evaluated before the
   // constructor runs. One read of up to ten bytes is enough for the four-byte messages here.
   return std::string(buffer, stream->Read(buffer, sizeof(buffer)));
}

auto Connecting(Client const& client, int port, std::string const& host = "127.0.0.1") {
   return Try([&] { client->Connect(host, port); });
}

// Nobody listens there.
int GetClosedPort() {
   // The temporary Listener lives until the end of this statement, so the port is read while it is
   // still bound.
   return Listener().GetPort();
}

}

TEST(TCPSocket, ConnectsStreamsOverBothFamilies) {
   ScopedPool pool;
   for (std::string host : {"127.0.0.1", "::1"})
      for (bool async : {false, true}) {
         SCOPED_TRACE(host);
         Listener const listener(host);
         Client const client = MakeClient();
         Ref<Stream> accepted;
         if (async) {
            EndpointResult accept, connect;
            listener.server->AsyncAccept(accept.Accept());
            client->AsyncConnect(host, listener.GetPort(), connect.Connect<TCPClientSocket>());
            EXPECT_EQ(accept.Get(), "ok");
            EXPECT_EQ(connect.Get(), "ok");
            EXPECT_EQ(connect.stream, client);
            accepted = accept.stream;
         } else {
            // Connect returns before anybody accepts, because the kernel completes the connection
            // in the listen queue. That is why one thread can do both in turn.
            client->Connect(host, listener.GetPort());
            listener.server->Accept(accepted);
         }
         // The temporary Ref only converts the type; client keeps the object alive through the
         // loop.
         for (Stream* end : {accepted.Get(), Ref<Stream>(client).Get()})
            EXPECT_TRUE(
               NoticesVanishedPeer(NarrowToType<StreamBase>(end)->HoldDescriptor()->Get()));
         client->Write("ping", 4);
         EXPECT_EQ(Read(accepted.Get()), "ping");
         accepted->Write("pong", 4);
         EXPECT_EQ(Read(client.Get()), "pong");

         Ref<BindingInfo> local, peer;
         client->GetBindingInfo(typeid(TCPBindingInfo), local, peer);
         EXPECT_EQ(peer->ToString(), listener.address->ToString());
         // The two ends mirror each other: what the client calls its peer is the local address of
         // the accepted stream.
         EXPECT_EQ(accepted->ToString(),
                   "TCP(local=" + peer->ToString() + ", peer=" + local->ToString() + ")");
         EXPECT_THAT(client->ToString(),
                     MatchesRegex("TCPClientSocket\\(this=0x[0-9a-f]+, state=CONNECTED, "
                                  "_connectSocket=TCP\\(null\\), error=\\(null\\)\\) "
                                  "Socket\\(fd=[0-9]+\\)"));
      }
}

TEST(TCPServerSocket, WithoutAHostServesBothFamiliesOnOnePort) {
   ScopedPool pool;
   Server const server = MakeServer(), second = MakeServer();
   int port = 0;
   // The kernel picks a port that is free for IPv6, but by the time of the second bind it may be
   // taken, or be in use for IPv4. In that case another port is tried.
   for (std::string taken = "in use"; taken != "ok";) {
      port = Listener("::").GetPort();
      taken = Try([&] { server->BindAndListen("", port); });
   }
   std::string const number = std::to_string(port);
   // Without a host the error names the IPv4 wildcard, with "::" the IPv6 one, so the text tells
   // which bind has failed.
   EXPECT_EQ(Try([&] { second->BindAndListen("", port); }),
             "Resource is already in use: 0.0.0.0:" + number);
   EXPECT_EQ(Try([&] { second->BindAndListen("::", port); }),
             "Resource is already in use: [::]:" + number);

   // Both wait at once; each accept takes one.
   Client const clients[] = {MakeClient(), MakeClient()};
   EXPECT_EQ(Connecting(clients[0], port, "127.0.0.1"), "ok");
   EXPECT_EQ(Connecting(clients[1], port, "::1"), "ok");
   std::vector<std::string> peers;
   for (int i = 0; i < 2; i++) {
      EndpointResult accept;
      server->AsyncAccept(accept.Accept());
      EXPECT_EQ(accept.Get(), "ok");
      peers.push_back(accept.stream->ToString());
   }
   // Which of the two waiting connections is accepted first is left open.
   EXPECT_THAT(
      peers, testing::UnorderedElementsAre(HasSubstr("peer=127.0.0.1:"), HasSubstr("peer=[::1]:")));

   server->Close();
   // Both clients are still open, so the port has to be free again although connections through it
   // may linger.
   EXPECT_EQ(Try([&] { second->BindAndListen("", port); }), "ok") << "the port is free at once";
}

TEST(TCPServerSocket, RefusesWhatItCannotListenOn) {
   ScopedPool pool;
   Server const server = MakeServer();
   names["LocalHost"] = {{"127.0.0.1", "127.0.0.2"}};
   // Compared after the refusals: a failed attempt must not leave a descriptor open.
   int const before = CountDescriptors();
   auto listen = [&](std::string const& host, int port) {
      return Try([&] { server->BindAndListen(host, port); });
   };
   std::string const nothing = "Invalid argument : No IP addresses found for addr=";
   EXPECT_THAT(listen("some.host", 80), HasSubstr(nothing + "'some.host', port=80 : (-2) '"));
   // Ports end at 65535, so this one fails in the lookup as a bad service (-8), whereas the
   // unknown host above gives -2.
   EXPECT_THAT(listen("127.0.0.1", 65536), HasSubstr(nothing + "'127.0.0.1', port=65536 : (-8) '"));
   EXPECT_EQ(listen("LocalHost", 0),
             "Invalid argument : getaddrinfo returned more than one IPv4 "
             "address for addr='LocalHost' port=0");
   // This address is reserved for documentation, so no interface of the machine should have it and
   // the bind fails.
   EXPECT_EQ(listen("198.51.100.1", 0), GetErrorMessage(EADDRNOTAVAIL));
   EXPECT_EQ(CountDescriptors(), before);
   // The same server has been refused four times by now and can still be bound; only a success
   // uses it up.
   EXPECT_EQ(listen("127.0.0.1", 0), "ok");
   EXPECT_EQ(listen("127.0.0.1", 0), "Already initialized");
}

TEST(TCPServerSocket, TakesOneAcceptAtATime) {
   ScopedPool pool;
   Server const server = MakeServer();
   EndpointResult refused;
   Ref<Stream> accepted;
   Ref<TCPBindingInfo> address;
   auto calls = [&] {
      // A braced list is evaluated from left to right, so the three texts stand in the order of
      // the calls.
      return std::vector{Try([&] { server->Accept(accepted); }),
                         Try([&] { server->AsyncAccept(refused.Accept()); }),
                         Try([&] { server->GetTCPBindingInfo(address); })};
   };
   EXPECT_THAT(calls(), testing::Each("Not initialized"));
   EXPECT_EQ(server->ToString(), "TCPServerSocket(NEW, ipv4=TCP(null), ipv6=TCP(null))");

   server->BindAndListen("127.0.0.1", 0);
   std::vector<std::string> offPool;
   // A plain thread is not enlisted in the pool and may not accept, but it may ask for the
   // address. This call also fills address, which the connect further down needs.
   std::thread([&] { offPool = calls(); }).join();
   EXPECT_THAT(offPool, testing::ElementsAre("Wrong Thread", "Wrong Thread", "ok"));
   // Nobody is asked for a name: that takes as long as a name server likes.
   EXPECT_THAT(server->ToString(), MatchesRegex("TCPServerSocket\\(LISTENING, ipv4=TCP\\(fd=[0-9]+ "
                                                "name=127.0.0.1:[0-9]+\\), ipv6=TCP\\(null\\)\\)"));

   // Most servers accept the next connection from inside the functor.
   EndpointResult first, second;
   server->AsyncAccept([&](ServerSocket* socket, Exception* error, Stream* stream) {
      // The second accept starts before the first result is published. Once first.Get() returns,
      // the second one is therefore pending and Close has something to cancel.
      socket->AsyncAccept(second.Accept());
      first.Accept().Invoke(socket, error, stream);
   });
   std::string const busy = "Operation is already in progress";
   EXPECT_THAT(calls(), testing::ElementsAre(busy, busy, "Not initialized"));
   EXPECT_EQ(Connecting(MakeClient(), address->GetPort()), "ok");
   EXPECT_EQ(first.Get(), "ok");

   server->Close();
   EXPECT_EQ(second.Get(), "Operation was canceled");
   EXPECT_THAT(calls(), testing::ElementsAre("Invalid state", "Invalid state", "Not initialized"));
   // Closing is final: a closed server cannot be bound again.
   EXPECT_EQ(Try([&] { server->BindAndListen("127.0.0.1", 0); }), "Already initialized");
   EXPECT_THAT(server->ToString(), HasSubstr("(CLOSED, "));
}

TEST(TCPServerSocket, CloseEndsASynchronousAccept) {
   ScopedPool pool;
   Listener const listener;
   std::string result;
   std::thread caller([&] {
      // Accept refuses a thread that is not enlisted with "Wrong Thread".
      pool->EnlistThisThread();
      Ref<Stream> accepted;
      result = Try([&] { listener.server->Accept(accepted); });
      pool->DelistThisThread();
   });
   // Waits until the accept has really begun. An earlier Close would make it fail with "Invalid
   // state" and not with the cancellation that is tested.
   while (listener.server->ToString().find("SYNC_ACCEPT") == std::string::npos)
      std::this_thread::yield();
   listener.server->Close();
   caller.join();
   EXPECT_EQ(result, "Operation was canceled");
}

// The port would else stay taken until the process ends.
TEST(TCPServerSocket, APoolThatEndsLetsGoOfItsServers) {
   int port;
   {
      ScopedPool pool;
      Listener const listener;
      port = listener.GetPort();
      // The pending functor holds a reference to its own server, so the end of listener doesn't
      // release it. The pool has to drop the functor when it ends, without running it.
      listener.server->AsyncAccept([server = listener.server](auto...) { ADD_FAILURE(); });
   }
   EXPECT_EQ(Try([&] { MakeServer()->BindAndListen("127.0.0.1", port); }), "ok");
}

// A dead address must not hide a good one, and what the last one that was tried has answered is
// what the user has to hear.
TEST(TCPClientSocket, TriesAllAddresses) {
   ScopedPool pool;
   Listener const listener("127.0.0.3");
   std::string const refused = GetErrorMessage(ECONNREFUSED);
   // The kernel refuses to begin with the second one.
   char const *const dead = "127.0.0.1", *const impossible = "255.255.255.255";
   struct {
      std::vector<char const*> addresses;
      // An address that the kernel won't even begin with doesn't count as tried while another has
      // answered: {dead, impossible} reports the refusal of dead, though impossible comes last.
      // Only when it stands alone is its own error reported.
      std::string result;
   } const cases[] = {{{dead, impossible, "127.0.0.3"}, "ok"},
                      {{impossible, dead}, refused},
                      {{dead, impossible}, refused},
                      {{impossible}, GetErrorMessage(ENETUNREACH)}};
   for (auto const& [addresses, result] : cases) {
      names["server"] = {addresses};
      EXPECT_EQ(Connecting(MakeClient(), listener.GetPort(), "server"), result);
      EndpointResult connect;
      // The temporary client is gone after this statement, so the pending connect has to keep the
      // object alive.
      MakeClient()->AsyncConnect("server", listener.GetPort(), connect.Connect<TCPClientSocket>());
      EXPECT_EQ(connect.Get(), result);
   }
}

TEST(TCPClientSocket, ConnectsOnce) {
   ScopedPool pool;
   Listener const listener;
   int const port = listener.GetPort();
   names["nobody"] = {};
   Client const client = MakeClient();
   EndpointResult refused;
   auto asyncConnect = [&](EndpointResult& result) {
      return Try(
         [&] { client->AsyncConnect("127.0.0.1", port, result.Connect<TCPClientSocket>()); });
   };
   std::string offPool[2];
   std::thread([&] {
      offPool[0] = Connecting(client, port);
      offPool[1] = asyncConnect(refused);
   }).join();
   EXPECT_THAT(offPool, testing::Each("Wrong Thread"));
   // A failed lookup doesn't use the client up: the same one connects below.
   EXPECT_EQ(Connecting(client, port, "nobody"), gai_strerror(EAI_NONAME));
   EXPECT_EQ(Try([&] { client->Write("x", 1); }), "Not initialized");

   EXPECT_EQ(Connecting(client, port), "ok");
   EXPECT_EQ(Connecting(client, port), "Invalid state");
   EXPECT_EQ(asyncConnect(refused), "Invalid state");
   client->Close();
   EXPECT_EQ(asyncConnect(refused), "Invalid state");
   EXPECT_THAT(client->ToString(), HasSubstr("state=CLOSED"));

   Client const failed = MakeClient();
   EXPECT_EQ(Connecting(failed, GetClosedPort()), GetErrorMessage(ECONNREFUSED));
   // Unlike a failed lookup, a refused connection is final, even for a port where somebody
   // listens.
   EXPECT_EQ(Connecting(failed, port), "Invalid state");
}

TEST(TCPClientSocket, CloseEndsConnecting) {
   ScopedPool pool;
   // The first client takes the only place, and the next ones get no answer.
   Descriptor const busy(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
   // Listening on an unbound socket makes the kernel choose a port, which getsockname then tells.
   ASSERT_EQ(listen(busy.Get(), 0), 0);
   int const port = DescribeEnd(busy.Get(), getsockname)->GetPort();
   Client const first = MakeClient();
   ASSERT_EQ(Connecting(first, port), "ok");

   for (char const* state : {"SYNC_CONNECT", "ASYNC_CONNECT", "ASYNC_RESOLVE"}) {
      SCOPED_TRACE(state);
      Client const client = MakeClient();
      Gate resolver;
      // Only the last case stops in the lookup. In the other two the name resolves at once, and
      // the client hangs in the connect itself.
      names["server"] = {{"127.0.0.1"},
                         state == std::string("ASYNC_RESOLVE") ? &resolver : nullptr};
      EndpointResult connect;
      std::string result;
      std::thread caller([&] {
         pool->EnlistThisThread();
         if (state[0] == 'S') {
            result = Connecting(client, port, "server");
         } else {
            client->AsyncConnect("server", port, connect.Connect<TCPClientSocket>());
            result = connect.Get();
         }
         pool->DelistThisThread();
      });
      // Close must hit the client in exactly this phase, so the test waits until ToString shows
      // it.
      while (client->ToString().find(std::string("state=") + state) == std::string::npos)
         std::this_thread::yield();
      EXPECT_EQ(Connecting(client, port), "Operation is already in progress");
      client->Close();
      // The gate opens after Close, so the name's answer comes too late and must not revive the
      // client.
      resolver.Open();
      caller.join();
      EXPECT_EQ(result, "Operation was canceled");
      EXPECT_THAT(client->ToString(), HasSubstr("state=CLOSED, _connectSocket=TCP(null)"));
   }
}

// Nobody who connects must wait for a free worker, for a name that somebody else asks for, or for
// work that blocks. And a silent name server must not cost a thread for each client.
TEST(TCPClientSocket, ConnectingHoldsNobodyUp) {
   // The gates stand before the pool so that they outlive it: its threads may be waiting in them.
   Gate resolver, work;
   // With one thread of each kind, anything that occupies a worker while it waits would stop all
   // the others.
   ScopedPool pool(Settings{{"IoMin", "1"}, {"IoMax", "1"}, {"TaskMin", "1"}, {"TaskMax", "1"}});
   Listener const listener;
   names["slow"] = {{"127.0.0.1"}, &resolver};
   names["quick"] = {{"127.0.0.1"}};
   auto connect = [&](std::string const& host, EndpointResult& result) {
      MakeClient()->AsyncConnect(host, listener.GetPort(), result.Connect<TCPClientSocket>());
   };
   // Other tests pass gates too, so the count starts afresh.
   gateVisitors = 0;
   // Occupies the only task worker until the end of the test.
   pool->ScheduleWorkItem([&] { work.Pass(); });
   std::vector<EndpointResult> slow(200);
   for (EndpointResult& result : slow) connect("slow", result);
   // A literal address and an ungated name, 200 clients each, must get through while the worker is
   // blocked and "slow" has no answer.
   for (char const* host : {"127.0.0.1", "quick"}) {
      std::vector<EndpointResult> quick(200);
      for (EndpointResult& result : quick) connect(host, result);
      for (EndpointResult& result : quick) EXPECT_EQ(result.Get(), "ok");
   }

   std::promise<std::string> result;
   // A blocking connect on the only I/O worker must finish by itself, since no other I/O worker
   // could complete it.
   pool->ScheduleIOCompletion(
      nullptr, 0, [&](auto...) { result.set_value(Connecting(MakeClient(), listener.GetPort())); });
   EXPECT_EQ(result.get_future().get(), "ok");
   resolver.Open();
   for (EndpointResult& result : slow) EXPECT_EQ(result.Get(), "ok");
   // All 200 clients of "slow" shared a single lookup.
   EXPECT_EQ(gateVisitors, 1);
   work.Open();
}

// Texts end up in logs, also when a socket has just gone.
TEST(DescribeSocket, AlwaysHasAText) {
   EXPECT_EQ(DescribeSocket(-1), "TCP(null)");
   EXPECT_EQ(DescribeSocket(12345), "TCP(Unknown Address Family)");
   // A directory gives a descriptor that is open but no socket.
   Descriptor const file(open("/", O_RDONLY | O_CLOEXEC));
   EXPECT_EQ(DescribeSocket(file.Get()), "TCP(descriptor is not open or not a socket)");
}
