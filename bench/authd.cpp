// Connections through the authentication daemon, each figure beside a bare loop: hand-overs to a
// server, and whole connects to a stand-in for the daemon. Needs the openssl program.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/un.h>

#include <chrono>
#include <cstring>
#include <filesystem>

#include <tavrik/authd/server.h>
#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/ssl.h>
#include <tavrik/lib/sslWrapper.h>
#include <tavrik/service/app.h>
#include <tavrik/ssl/sslContext.h>

#include "traffic.h"

namespace {

using namespace Tavrik;
using namespace std::string_view_literals;
using Clock = std::chrono::steady_clock;

// InitServer and AddressOf must use the same name, or the senders would look for the sockets in
// the wrong place.
constexpr char kConfig[] = "bench";
// The first of four processors for either side: 0 to 3 serve and 4 to 7 make the load, so the two
// don't compete.
constexpr int kServerProcessors = 0, kLoadProcessors = 4;

// The condition is an ordinary argument and is evaluated in every build, so callers put calls with
// needed effects into it.
void Require(bool holds, char const* what) {
   if (!holds) Panic("Failed: %s\n", what);
}

// Applies to the calling thread, and threads that it starts later inherit the choice.
void UseFourProcessors(int first) {
   cpu_set_t set;
   CPU_ZERO(&set);
   for (int i = first; i < first + 4; ++i) CPU_SET(i, &set);
   sched_setaffinity(0, sizeof set, &set);
}

template <class Action>
double SecondsOf(Action const& action) {
   auto const start = Clock::now();
   action();
   return std::chrono::duration<double>(Clock::now() - start).count();
}

// An application with a run directory and a certificate.
struct Host {
   Host() {
      // Comes before the application is set up, so that threads started from here stay on the
      // server's processors.
      UseFourProcessors(kServerProcessors);
      AllowManyConnections();
      // mkdtemp replaces the X's in place, so from here on `directory` holds the real path.
      Require(mkdtemp(directory.data()), "mkdtemp");
      std::string const command =
         "cd " + directory +
         " && openssl req -x509 -newkey rsa:2048 -nodes -subj "
         "/CN=a -addext subjectAltName=IP:127.0.0.1 -keyout key -out crt 2>/dev/null";
      Require(system(command.c_str()) == 0, "openssl");
      // OpenSSL looks here for its default authorities, which makes the self-signed certificate
      // its own authority. It is set before SSL is initialized, so that it is there when they are
      // loaded.
      setenv("SSL_CERT_FILE", (directory + "/crt").c_str(), true);

      Ref<StringWriter> log;
      CreateStringWriter(log);
      Ref<Service::Logger> logger;
      Service::CreateLogger(log.Get(), "Bench", nullptr, logger);
      Ref<Service::Config> config;
      Service::CreateScratchConfig(config);
      Service::InitApp(config, logger.Get(), nullptr);
      Ssl::InitSSL("");
      SSL_SetCerts((directory + "/crt").c_str(), (directory + "/key").c_str());
      Cnx_SetRunDirectory(directory.c_str());
      Authd::InitServer(kConfig, "ours");
   }
   ~Host() { std::filesystem::remove_all(directory); }

   // The first caller pays for the setup and later benchmarks share it. The destructor removes the
   // directory when the program exits.
   static Host const& Get() {
      static Host const host;
      return host;
   }

   std::string directory = std::filesystem::temp_directory_path() / "bench.XXXXXX";
};

sockaddr_un AddressOf(char const* name) {
   // The result is a path to a symbolic link and belongs to the caller. The sockets are beside
   // each other in the directory that the link points to: with a target of /tmp/x, "ours-fd"
   // becomes /tmp/x/ours-fd.
   char* const link = CnxUnix_HashCfg(kConfig);
   // The rest of the structure is zeroed, and at most 107 of the 108 bytes of the path are filled,
   // so it stays terminated.
   sockaddr_un address = {AF_UNIX};
   (std::filesystem::read_symlink(link) / name).string().copy(address.sun_path, 107);
   std::free(link);
   return address;
}

// One byte of data with one descriptor attached, for sending as well as receiving. The byte is
// needed because a stream socket carries a descriptor only along with real data. The header points
// into the object itself, so a copy would still refer to the original.
struct Message {
   explicit Message(int descriptor = -1) {
      new (control) cmsghdr{sizeof control, SOL_SOCKET, SCM_RIGHTS};
      Descriptor() = descriptor;
   }
   // CMSG_LEN(0) is the size of the aligned control header, so the descriptor starts right behind
   // it. On 64-bit Linux that is byte 16, and the whole buffer is 20 bytes long.
   int& Descriptor() { return *reinterpret_cast<int*>(control + CMSG_LEN(0)); }

   char byte = 0;
   iovec data = {&byte, 1};
   alignas(cmsghdr) char control[CMSG_LEN(sizeof(int))];
   msghdr header = {nullptr, 0, &data, 1, control, sizeof control};
};

// Returns the client's end.
int HandOver(sockaddr_un const& address, std::string_view texts) {
   int ends[2];
   socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
   int const sender = socket(AF_UNIX, SOCK_STREAM, 0);
   // One end goes to the server, which then talks to the client on the other end directly.
   Message message(ends[1]);
   int32_t process;
   // The order is the protocol: the server first sends its four-byte process number, then gets the
   // byte with the descriptor, then the texts. TakeBare plays the opposite part, so a change here
   // needs one there.
   Require(connect(sender, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0 &&
              read(sender, &process, 4) == 4 && sendmsg(sender, &message.header, 0) == 1 &&
              write(sender, texts.data(), texts.size()) > 0,
           "hand-over");
   // Closing marks the end of the texts, which TakeBare reads up to. The other close is harmless
   // to the receiver, as the message holds its own reference to that end.
   close(sender);
   close(ends[1]);
   return ends[0];
}

constexpr int kSenders = 4, kEach = 500;
// Counts for whichever server is being timed, so two measurements must not overlap.
std::atomic<int> sTaken;

double TimeHandOvers(sockaddr_un const& address) {
   sTaken = 0;
   return SecondsOf([&] {
      std::vector<std::jthread> senders;
      for (int i = 0; i < kSenders; ++i) {
         senders.emplace_back([&] {
            // The new thread inherited the server's processors from the thread that started it, so
            // it has to move first.
            UseFourProcessors(kLoadProcessors);
            // The view literal keeps the zero bytes: this text is 13 bytes long, where a plain C
            // string would end after "bob".
            for (int j = 0; j < kEach; ++j) close(HandOver(address, "bob\0local\0\0\0\0"sv));
         });
      }
      // Clearing joins the senders. A hand-over returns once its texts are written, perhaps before
      // the server has dealt with it, so the time runs on until all 4 * 500 = 2000 have been
      // counted.
      senders.clear();
      while (sTaken < kSenders * kEach) std::this_thread::yield();
   });
}

void Take(System::ServerSocket* server, Exception* error, System::Stream*) {
   // Asks for the next connection before handling this one, so that the server keeps accepting.
   server->AsyncAccept(Take);
   Require(!error, "accept");
   ++sTaken;
}

void TakeBare(int listener) {
   // The count goes up after the body, when both descriptors are closed. The loop ends when accept
   // fails, which HandOvers brings about by a shutdown.
   for (int sender; (sender = accept(listener, nullptr, nullptr)) != -1; ++sTaken) {
      int32_t const process = getpid();
      // Made anew for each sender, since recvmsg overwrites lengths in the header as well as the
      // descriptor.
      Message message;
      Require(write(sender, &process, 4) == 4 && recvmsg(sender, &message.header, 0) == 1, "take");
      for (char texts[1024]; read(sender, texts, sizeof texts) > 0;) continue;
      close(sender);
      close(message.Descriptor());
   }
}

// Clients hand over to the socket whose name is `name` with "-fd" added.
Ref<Authd::Server> StartServer(char const* name) {
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(store.Get(), Ssl::SSLv23, context);
   Ref<Authd::Server> server;
   Authd::CreateServer(context.Get(), server);
   server->BindAndListen(name);
   server->AsyncAccept(Take);
   return server;
}

// The three take turns, so that all meet the same noise.
void HandOvers(benchmark::State& state) {
   Host::Get();
   Service::GetApp()->GetThreadPool()->EnlistThisThread();
   auto const server = StartServer("ours"), besieged = StartServer("besieged");
   // These clients announce SSL and then send nothing. Their ends stay open until after the
   // measurements, so the second server carries 200 unfinished connections throughout.
   std::vector<int> silent;
   while (silent.size() < 200)
      silent.push_back(HandOver(AddressOf("besieged-fd"), "bob\0local\0SSL\0\0\0"sv));

   sockaddr_un const address = AddressOf("bare-fd");
   int const listener = socket(AF_UNIX, SOCK_STREAM, 0);
   // A short queue doesn't make the senders fail: a blocking connect on a Unix socket waits until
   // there is room.
   Require(bind(listener, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0 &&
              listen(listener, 3) == 0,
           "listen");
   std::thread bareServer(TakeBare, listener);

   double ours = 0, withSilent = 0, bare = 0;
   for (auto _ : state) {
      ours += TimeHandOvers(AddressOf("ours-fd"));
      withSilent += TimeHandOvers(AddressOf("besieged-fd"));
      bare += TimeHandOvers(address);
   }
   // With 20 iterations this is 20 * 4 * 500 = 40,000 hand-overs for each of the three.
   double const count = double(state.iterations()) * kSenders * kEach;
   state.counters["ours_per_s"] = count / ours;
   state.counters["bare_per_s"] = count / bare;
   // Above 1 means that ours is faster than the bare loop. The ratio below is 1 if the silent
   // clients cost nothing, and 0.5 if they double the time.
   state.counters["speed_ratio"] = bare / ours;
   state.counters["with_200_silent_ratio"] = ours / withSilent;

   server->Close();
   besieged->Close();
   // The shutdown makes the blocked accept in TakeBare return -1, which closing alone would not
   // do. The descriptor is closed after the join, so that its number can't be reused while the
   // thread still has it.
   shutdown(listener, SHUT_RDWR);
   bareServer.join();
   unlink(address.sun_path);
   close(listener);
   for (int client : silent) close(client);
   Service::GetApp()->GetThreadPool()->DelistThisThread();
}
BENCHMARK(HandOvers)->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);

// Agrees to everything.
void PlayDaemon(int listener, bool tls) {
   UseFourProcessors(kLoadProcessors);
   for (int client; (client = accept(listener, nullptr, nullptr)) != -1;) {
      SSLSocketRecord* const record = SSL_New(client, true);
      auto const say = [&](std::string_view line) { SSL_Write(record, line.data(), line.size()); };
      // The banner goes out in the clear even with TLS. The handshake follows it, and from then on
      // the same record encrypts.
      say(tls ? "220 Zarvel Authentication Daemon Version 1.10: SSL Required\r\n"
              : "220 Zarvel Authentication Daemon Version 1.10\r\n");
      if (tls) SSL_Accept(record);
      for (char lines[1024]; SSL_Read(record, lines, sizeof lines) > 0;) {
         // The first letter is enough. USER and PASS keep the conversation going, while GLOBAL or
         // SESSION gets the final answer and ends it.
         if (lines[0] == 'U') {
            say("331 Password required for bob.\r\n");
         } else if (lines[0] == 'P') {
            say("230 User bob logged in.\r\n");
         } else {
            say("200 Connect ok\r\n");
            break;
         }
      }
      SSL_Shutdown(record);
   }
}

// Builds and frees its parameters each time, so the figure covers all that a caller pays for one
// connection.
void ConnectOurs(int port, bool proxy) {
   ConnectParams* const params = Cnx_NewConnectParams();
   CnxConnection* const cnx = Cnx_NewConnection();
   Cnx_SetRemoteConnectionParams(params, "127.0.0.1", port, "bob", "abcd");
   if (proxy) {
      Cnx_SetProxyServiceConnectParams(params, "yuz", "s1");
   } else {
      Cnx_SetServerdConnectParams(params, "server-qudb");
   }
   Require(Cnx_Connect(params, cnx), "connect");
   Cnx_FreeConnection(cnx);
   Cnx_FreeConnectParams(params);
}

// Checks nothing, and reads whatever has come.
void ConnectBare(sockaddr_in const& address, bool tls, bool proxy) {
   int const client = socket(AF_INET, SOCK_STREAM, 0), on = 1;
   // Sends the short lines at once instead of holding them back for an earlier acknowledgement.
   setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
   char reply[1024];
   Require(connect(client, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0 &&
              read(client, reply, sizeof reply) > 0,
           "banner");
   // A null pointer stands for a plain connection below. The banner has to be read first, since it
   // precedes the handshake.
   SSL* const ssl = tls ? __wrap_SSL_new(SSL_DefaultContext()) : nullptr;
   if (ssl) Require(__wrap_SSL_set_fd(ssl, client) && __wrap_SSL_connect(ssl) == 1, "handshake");
   auto const ask = [&](std::string_view line) {
      Require(
         ssl ? __wrap_SSL_write(ssl, line.data(), int(line.size())) > 0 &&
                  __wrap_SSL_read(ssl, reply, sizeof reply) > 0
             : write(client, line.data(), line.size()) > 0 && read(client, reply, sizeof reply) > 0,
         "reply");
   };
   if (proxy) {
      ask("SESSION s1\r\nPROXY yuz\r\n");
   } else {
      for (auto line : {"USER bob\r\n", "PASS abcd\r\n", "GLOBAL server-qudb\r\n"}) ask(line);
   }
   // SSL_set_fd leaves the socket with its caller, so it is closed separately.
   if (ssl) __wrap_SSL_free(ssl);
   close(client);
}

void Connects(benchmark::State& state) {
   Host::Get();
   bool const tls = state.range(0), proxy = state.range(1);
   sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
   socklen_t size = sizeof address;
   int const listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
   // On Linux the accepted sockets inherit this from the listener.
   setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
   Require(bind(listener, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
              listen(listener, SOMAXCONN) == 0,
           "listen");
   getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
   // Serves one client at a time, which suffices as the two kinds of connect alternate.
   std::thread daemon(PlayDaemon, listener, tls);

   double ours = 0, bare = 0;
   for (auto _ : state) {
      ours += SecondsOf([&] { ConnectOurs(ntohs(address.sin_port), proxy); });
      bare += SecondsOf([&] { ConnectBare(address, tls, proxy); });
   }
   // The counter divides the sum by the iterations: 0.35 s over 1000 connects is shown as 350 us.
   state.counters["ours_us"] = {ours * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["bare_us"] = {bare * 1e6, benchmark::Counter::kAvgIterations};
   // Below 1 means that ours is faster, the reverse of speed_ratio in HandOvers.
   state.counters["time_ratio"] = ours / bare;

   shutdown(listener, SHUT_RDWR);
   daemon.join();
   close(listener);
}
BENCHMARK(Connects)->ArgNames({"tls", "proxy"})->ArgsProduct({{0, 1}, {0, 1}})->Iterations(1000);

}
