/*
 * Runs the connect functions against scripted daemons and proxies on local sockets. A script both
 * feeds the client and checks it, since its Expect steps name the lines that the client has to
 * send. Client holds parameters, verification block and connection together, and turns an outcome
 * into "ok" or an error code with its text, so that tables of cases can compare strings. Later
 * tests put TLS in between, or let a shell script play the local daemon.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <tavrik/lib/connectUtil.h>
#include <tavrik/lib/log.h>

#include "lib/connect/records.h"
#include "lib/connect/sockets.h"
#include "lib/connect/testDaemon.h"
#include "lib/connect/testHost.h"
#include "lib/misc/heapText.h"
#include "posix/pool/testPool.h"

namespace Tavrik::Connect {
namespace {

using namespace Scripts;
using Lib::TestCertificate;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Asks for the server daemon's "s" as bob, unless the test says otherwise.
struct Client {
   // The parameters keep pointing at verify, where a refusal is written back, so a Client has to
   // stay where it was built.
   explicit Client(int port, char const* host = "127.0.0.1", char const* user = "bob") {
      Cnx_SetRemoteConnectionParams2(&params, host, port, &verify, user, "abcd");
      Cnx_SetServerdConnectParams(&params, "s");
   }
   // Replaces the target set by the constructor; transport and login stay.
   void AskForMachine() { Cnx_SetQuxConnectParams(&params, "/m", "a", true, false); }
   void BeLocal() { Cnx_SetLocalConnectionParams(&params, nullptr, nullptr, nullptr, 1); }

   // "ok", or the code and the text.
   std::string Outcome(bool succeeded) {
      if (succeeded) return "ok";
      char* text;
      int const code = Cnx_GetLastError(&cnx, &text);
      // Frees the heap text after the returned string has been built from it.
      Lib::HeapText const owner(text);
      return std::to_string(code) + ' ' + (text ? text : "");
   }
   std::string Connect() { return Outcome(Cnx_Connect(&params, &cnx)); }
   std::string ReadToEnd() {
      // Takes the descriptor out of the connection, so DaemonEnd closes it and cnx can't be used
      // for reading afterwards.
      DaemonEnd const end{System::Descriptor(Cnx_GetConnectionFD(&cnx, true))};
      std::string all;
      // An empty read marks the end, so this returns only when the peer closes its side.
      for (std::string more; !(more = end.Read(4096)).empty();) all += more;
      return all;
   }

   SSLVerifyParam verify = {};
   ConnectParams params;
   CnxConnection cnx;
};

// Repeats the line until a write fails, which happens once the client has hung up. A client
// without a limit on what it reads would never finish.
Step Forever(std::string const& line) {
   return [=](DaemonEnd& end) {
      while (end.Write(line + "\r\n")) continue;
      return false;
   };
}

// Expects the whole request for a tunnel: the port stands in the CONNECT line but not in the Host
// line, and an empty line ends the header.
Step Tunnel(std::string const& host, int port) {
   return All({Expect("CONNECT " + host + ':' + std::to_string(port) + " HTTP/1.1"),
               Expect("Host: " + host), Expect("")});
}

TEST(Connect, LogsInAndLeavesTheServicesBytesOnTheSocket) {
   // The key holds for the whole process, which is why it is cleared again below: other tests
   // expect the password as plain PASS. "0NDQ0LW2" is "abcd" munged with this key.
   Cnx_SetMungingKey("12345678");
   TestDaemon daemon({Banner(", KYVDisplayProtocol:VNC, ServerDaemonProtocol:SOAP"),
                      Expect("USER bob"), Say("331 Password"), Expect("XPAS 0NDQ0LW2"),
                      Say("230-Welcome\r\n    to\r\n230 " + std::string(1017, 'x')),
                      Expect("GLOBAL s"), Send("200 Connect ok\r\nHELLO")});
   Client client(daemon.Port());
   EXPECT_TRUE(Cnx_IsSoapCapable(&client.params, &client.cnx));
   Cnx_SetMungingKey(nullptr);
   EXPECT_EQ(Cnx_GetKYVDisplayProtocol(&client.cnx), CnxDisplayVNC);
   EXPECT_STREQ(Cnx_GetHostId(&client.cnx), "127.0.0.1");
   // The caller gets a blocking socket.
   EXPECT_FALSE(fcntl(Cnx_GetConnectionFD(&client.cnx, false), F_GETFL) & O_NONBLOCK);
   EXPECT_TRUE(System::NoticesVanishedPeer(Cnx_GetConnectionFD(&client.cnx, false)));
   EXPECT_EQ(client.ReadToEnd(), "HELLO");
}

TEST(Connect, BadDaemonIsAnErrorAndLeavesNoDescriptor) {
   std::string const overrun = "12 Buffer overrun while reading from network connection";
   std::string const closed = "10 Connection terminated by server";
   std::string const version = "220 Zarvel Authentication Daemon Version ";
   Step const user = All({Banner(), Expect("USER bob")});
   TestHost const host;
   // Outcomes are compared by their beginning, so "6 " stands for the code with whatever text.
   // 4294967297 is 2^32 + 1 and 4294967526 is 2^32 + 230: cut to 32 bits they would pass for
   // version part 1 and for reply 230.
   for (auto const& [script, outcome] : std::vector<std::pair<Script, std::string>>{
           {{Say(std::string(1022, '2'))}, overrun},
           {{Send("220 a\n")}, "12 Malformed response from server"},
           {{Send("\n")}, "12 Malformed response from server"},
           {{Say("220")}, "12 Badly formed response from zarvel-authd: '220'"},
           {{Say("220:a")}, "12 Badly formed response from zarvel-authd: '220:a'"},
           {{user, Say("230-a\r\n231 b")}, "12 Error code mismatch in multi-line"},
           {{user, Forever("230-more")}, overrun},
           {{Say(version + "1.11")},
            "6 zarvel-authd version (1.11) does not match that of client (1.10)"},
           {{Say(version + "4294967297.1")}, "6 "},
           {{Say(version + "1.4294967297")}, "6 "},
           {{Say("220 Another Version 1.1")}, "6 "},
           {{user, Say("530 No")}, "4 Login (username/password) incorrect"},
           {{user, Say("4294967526 Not 230")}, "11 4294967526 Not 230"},
           {{}, closed},
           {{user}, closed},
           {{user, Say("331 Go on"), Expect("PASS abcd")}, closed},
           {{Banner(), LogIn("bob", "abcd"), Expect("GLOBAL s")}, closed}}) {
      // Counted before the daemon exists and again after it has gone. The client is still alive at
      // the second count, so the failed connect itself must have closed the socket.
      int const descriptors = System::CountDescriptors();
      std::optional<TestDaemon> daemon(script);
      Client client(daemon->Port());
      EXPECT_THAT(client.Connect(), StartsWith(outcome));
      daemon.reset();
      EXPECT_EQ(System::CountDescriptors(), descriptors) << outcome;
   }
}

TEST(SoakConnect, SilentDaemonIsGivenUp) {
   TestDaemon daemon({ExpectEnd()});
   int64_t const start = System::GetMonotonicTime();
   EXPECT_EQ(Client(daemon.Port()).Connect(),
             "10 Error reading from zarvel-authd socket. Reason: Connection timed out");
   // The lower bound matters as well: a client that gave up at once could report the same timeout.
   EXPECT_NEAR(System::GetMonotonicTime() - start, 10.5e6, 0.5e6);
}

TEST(Connect, EachCommandHasItsOwnReplies) {
   struct Case {
      std::string command, reply, outcome;
   };
   // The command decides what a code means: 500 gives error 11 after GLOBAL but 6 after
   // CONNECT_ORVA. In the answer with several lines, the codes and the indent drop out of the
   // text. A ticket needs a host and a port that fits; 4294967376 is 2^32 + 80 and mustn't be
   // taken for port 80.
   for (auto const& [command, reply, outcome] : std::vector<Case>{
           {"GLOBAL s", "550 No", "4 550 No"},
           {"GLOBAL s", "200 Fine", "11 200 Fine"},
           {"GLOBAL s", "500 Broken", "11 500 Broken"},
           {"CONNECT_ORVA o", "500 Broken", "6 500 Broken"},
           {"CONNECT_ORVA o", "200 Connect o", "ok"},
           {"CONNECT /m a", "550-No\r\n    not\r\n550 you", "4 No\nnot\nyou"},
           {"CONNECT /m a", "551 Where", "9 Where"},
           {"CONNECT /m a", "552 x", "13 Check to see if it is running in a Local Console."},
           {"CONNECT /m a", "553 x", "9 Virtual machine config file does not exist."},
           {"CONNECT /m a", "513 x", "6 Error creating ticket."},
           {"CONNECT /m a", "511 Odd", "11 Odd"},
           {"CONNECT /m a", "630 Other", "11 630 Other"},
           {"CONNECT /m a", "630 Ticket T,h", "11 630 Ticket T,h"},
           {"CONNECT /m a", "630 Ticket T,h,4294967376", "11 630 Ticket T,h,4294967376"},
           {"CONNECT_NOSTART /m a", "200 Connect m", "ok"}}) {
      // ExpectEnd checks that the client sends nothing more after the reply, whatever it was.
      TestDaemon daemon({Banner(), LogIn("bob", "abcd"), Expect(command), Say(reply), ExpectEnd()});
      Client client(daemon.Port());
      // The end of the command picks the target. "GLOBAL s" matches neither test and keeps the
      // constructor's.
      if (command.ends_with(" o")) Cnx_SetOrvaConnectParams(&client.params, "o");
      // The comparison sets the flag that makes the difference between CONNECT and
      // CONNECT_NOSTART.
      if (command.ends_with(" a"))
         Cnx_SetQuxConnectParams(&client.params, "/m", "a", command == "CONNECT /m a", false);
      EXPECT_EQ(client.Connect(), outcome) << command;
   }
}

// Arguments are separated by spaces, so a space inside one becomes %20. Percent sign, carriage
// return and line feed become %25, %0D and %0A, which turns "5%\r\n" into "5%25%0D%0A".
TEST(Connect, EscapesArgumentsForADaemonThatTakesThem) {
   TestDaemon daemon({Banner(" QUXARGS supported"), LogIn("bob", "abcd"),
                      Expect("CONNECT_DEBUG_ARGV -x 5%25%0D%0A /my%20m a "), Say("200 Connect ")});
   Client client(daemon.Port());
   // The null pointer ends the list.
   char const* const arguments[] = {"-x", "5%\r\n", nullptr};
   Cnx_SetQuxConnectParams(&client.params, "/my m", "a", true, true);
   Cnx_SetQuxCmdLineParams(&client.params, arguments);
   EXPECT_EQ(client.Connect(), "ok");
}

TEST(Connect, ProxyServiceNeedsNeitherLoginNorHost) {
   // SESSION comes right after the banner although the client has a login, so no USER was sent.
   TestDaemon daemon({Banner(), Expect("SESSION s1"), Expect("PROXY yuz"), Say("200 Any")});
   Client client(daemon.Port(), nullptr);
   // The script has no Tunnel step, so success shows that without a host the HTTP proxy isn't
   // used.
   Cnx_SetHTTPProxyParams(&client.params, "127.0.0.1", 1, "other");
   Cnx_SetProxyServiceConnectParams(&client.params, "yuz", "s1");
   EXPECT_EQ(client.Connect(), "ok");
   EXPECT_EQ(Cnx_GetHostId(&client.cnx), nullptr);
}

// A line break in a name would let the daemon read the rest as a command of its own, and a name
// that is too long would be cut to another one. Both have to fail before USER is sent, hence
// ExpectEnd right after the banner.
TEST(Connect, NoArgumentAddsACommandOrIsCut) {
   TestDaemon daemon({Banner(), ExpectEnd()});
   for (std::string user : {std::string("bob\r\nPROXY yuz"), {"bob\n"}, std::string(1011, 'b')})
      EXPECT_THAT(Client(daemon.Port(), "127.0.0.1", user.c_str()).Connect(), StartsWith("3 "));
   EXPECT_EQ(Client(daemon.Port(), "127.0.0.1", nullptr).Connect(),
             "3 Must specify username and password");

   // The same holds for a host name, which goes into the request to the proxy. Not one line of it
   // may arrive.
   TestDaemon proxy({ExpectEnd()});
   for (std::string host : {std::string("a\r\nb"), std::string(500, 'h')}) {
      Client client(902, host.c_str());
      Cnx_SetHTTPProxyParams(&client.params, "127.0.0.1", proxy.Port(), nullptr);
      EXPECT_THAT(client.Connect(), StartsWith("3 "));
   }
}

TEST(Connect, TicketKeepsTheCallersHostAndProxy) {
   int connections = 0;
   // Say adds a line end, so the one after "Via: p" makes the empty line that closes the proxy's
   // header. The banner that follows already belongs to the daemon.
   Step const first =
      All({Tunnel("a.example", 902), Say("HTTP/1.0 200 OK\r\nVia: p\r\n"), Banner(),
           LogIn("bob", "abcd"), Expect("CONNECT /m a"), Say("630 Ticket T,b.example,77")});
   // Only the port and the login come from the ticket: the tunnel still leads to a.example, now at
   // 77, with T as user and password.
   Step const second = All({Tunnel("a.example", 77), Say("HTTP/1.0 200 OK\r\n"), Banner(),
                            LogIn("T", "T"), Expect("CONNECT /m a"), Say("200 Connect m")});
   // The count picks the script: the first connection hands out the ticket and each later one
   // accepts it.
   TestDaemon proxy({[&](DaemonEnd& end) { return (connections++ ? second : first)(end); }});
   Client client(902, "a.example");
   // The list of hosts to reach without the proxy has the ticket's host and a name that merely
   // ends in a.example. Neither may take a.example off the proxy.
   Cnx_SetHTTPProxyParams(&client.params, "127.0.0.1", proxy.Port(), ",b.example, xa.example");
   client.AskForMachine();
   EXPECT_EQ(client.Connect(), "ok");
}

TEST(Connect, FollowsFiveTickets) {
   // The daemon must exist before its port is known, yet its script sends that port. It is atomic
   // because the script runs beside this thread.
   std::atomic<int> port;
   TestDaemon daemon({Banner(), [&](DaemonEnd& end) {
                         end.ReadLine();
                         end.Write("230 In\r\n");
                         end.ReadLine();
                         return end.Write("630 Ticket T,h," + std::to_string(port) + "\r\n");
                      }});
   // Stores the port before the client can connect, so each ticket leads back to this daemon.
   Client client(port = daemon.Port(), "LocalHost");
   Cnx_SetHTTPProxyParams(&client.params, nullptr, 0, ", host ");
   client.AskForMachine();
   EXPECT_EQ(client.Connect(), "11 Too many reconnect tickets");
   // The first connection and five followed tickets make six; the sixth ticket is refused without
   // a seventh connection.
   EXPECT_EQ(daemon.CountClients(), 6);
}

TEST(Connect, BadProxyIsAnError) {
   // All({}) closes without an answer. Forever keeps sending header lines, and the client has to
   // give up instead of waiting for the empty line.
   for (auto const& [answer, outcome] : std::vector<std::pair<Step, std::string>>{
           {Say("HTTP/1.1 407 Who are you"), ".  Error 407: Who are you."},
           {Say("SSH-2.0"), "Response status line did not begin with 'HTTP/'."},
           {Say("HTTP/1.1"), "Premature end of status line while getting version number."},
           {Say("HTTP/1.1 200"), "Premature end of status line while getting status code."},
           {Say("HTTP/1.1 2000 OK"), "Invalid data read while getting status code."},
           {All({}), "Invalid response from proxy while requesting tunnel."},
           {Forever("HTTP/1.1 200 "), "Tunnel connection was closed unexpectedly."}}) {
      // An IPv6 address goes into brackets, because its colons would otherwise run into the one
      // before the port.
      TestDaemon proxy({Tunnel("[::1]", 902), answer});
      Client client(902, "::1");
      Cnx_SetHTTPProxyParams(&client.params, "127.0.0.1", proxy.Port(), nullptr);
      EXPECT_THAT(client.Connect(), testing::AllOf(StartsWith("14 "), testing::EndsWith(outcome)));
   }
}

// A refusal leaves the impostor's thumbprint in the block.
TEST(Connect, RefusedDaemonIsRefusedAgain) {
   auto const certificate = TestCertificate::Localhost();
   TestDaemon daemon({Banner(" SSL"), StartTls(certificate), ExpectEnd()});
   // No expected thumbprint and a wrong one must both lead to a refusal.
   for (char const* expected : {"", "00:11"}) {
      Client client(daemon.Port());
      std::strcpy(client.verify.thumbprint, expected);
      // By the second attempt the block holds the daemon's own thumbprint, which would match. The
      // failure flag still has to keep the daemon out.
      for (int attempt = 0; attempt < 2; ++attempt) {
         EXPECT_THAT(client.Connect(), StartsWith("2 The peer's certificate"));
         EXPECT_TRUE(client.verify.verificationFailed);
         EXPECT_EQ(client.verify.thumbprint, certificate.Thumbprint());
      }
   }
}

TEST(ConnectUtil, RefusedDaemonGetsNoPasswordUntilTheCallerAcceptsIt) {
   auto const certificate = TestCertificate::Localhost();
   SSLVerifyParam verify = {};
   // Each call shares the one verification block, so a refusal carries over to the next attempt.
   auto const connect = [&](TestDaemon& daemon) {
      SSLSocketRecord* record = nullptr;
      CnxErrorCode const result = CnxUtil_ConnectAuth2("127.0.0.1", daemon.Port(), &verify, "bob",
                                                       "abcd", nullptr, nullptr, &record);
      // Frees the record on success; after a failure it is still null.
      OwnedRecord const owner(record);
      return result;
   };
   // ExpectEnd right after the handshake means that not even USER may reach this daemon.
   TestDaemon impostor({Banner(" SSL"), StartTls(certificate), ExpectEnd()});
   // Repeating the attempt must not count as acceptance.
   for (int attempt = 0; attempt < 3; ++attempt) {
      EXPECT_EQ(connect(impostor), CnxErrorNetwork);
      EXPECT_TRUE(verify.verificationFailed);
   }
   // Clearing the flag is how the caller accepts the thumbprint that the refusals left in the
   // block.
   verify.verificationFailed = false;
   // TLS with the daemon ends after its reply, and the service starts a second handshake on the
   // same socket.
   TestDaemon accepted({Banner(" SSL"), StartTls(certificate), LogIn("bob", "abcd"),
                        Expect("GLOBAL server-qudb"), Say("200 Connect ok"), EndTls(),
                        StartTls(certificate)});
   EXPECT_EQ(connect(accepted), CnxErrorNone);
}

TEST(Connect, NoSessionTicketStaysInTheCallersData) {
   auto const certificate = TestCertificate::Localhost();
   // A TLS 1.3 server may send session tickets after the handshake, and with nobody as the target
   // no later reply would take them in. The caller must get HELLO and nothing before it.
   TestDaemon daemon({Banner(" SSL"), StartTls(certificate), EndTls(), Send("HELLO")});
   Client client(daemon.Port());
   // copy writes no terminating zero, but the block started out zeroed.
   certificate.Thumbprint().copy(client.verify.thumbprint, 60);
   Cnx_SetNobodyConnectParams(&client.params);
   EXPECT_EQ(client.Connect(), "ok");
   EXPECT_EQ(client.ReadToEnd(), "HELLO");
}

TEST(ConnectUtil, VerifiesTheServiceBehindTheDaemon) {
   // Both certificates are for the same host, so the thumbprint is what tells them apart.
   auto const genuine = TestCertificate::Localhost(), other = TestCertificate::Localhost();
   for (auto const* service : {&genuine, &other}) {
      // The daemon itself is always genuine. Only the second handshake differs, so a failure can
      // come from the check of the service alone.
      TestDaemon daemon({Banner(" SSL"), StartTls(genuine), LogIn("bob", "abcd"),
                         Expect("GLOBAL server-qudb"), Say("200 Connect ok"), EndTls(),
                         StartTls(*service), Expect("ping")});
      SSLVerifyParam verify = {};
      genuine.Thumbprint().copy(verify.thumbprint, 60);
      SSLSocketRecord* record = nullptr;
      EXPECT_EQ(CnxUtil_ConnectAuth2("127.0.0.1", daemon.Port(), &verify, "bob", "abcd", nullptr,
                                     nullptr, &record),
                service == &genuine ? CnxErrorNone : CnxErrorNetwork);
      // A refused service leaves the record null, and then no ping is sent.
      if (OwnedRecord const owner{record}) SSL_Write(record, "ping\r\n", 6);
   }
}

TEST(ConnectUtil, LogsNoTicketAndNoLineOfThePeers) {
   TestHost const host;
   // The ticket lacks host and port, so the reply becomes an error text, and that is logged.
   TestDaemon daemon({Banner(), LogIn("bob", "abcd"), Expect("CONNECT /m qux-qudb"),
                      Say("630-a\r\n630 Ticket SECRET")});
   SSLSocketRecord* record;
   EXPECT_EQ(CnxUtil_ConnectAuth("127.0.0.1", daemon.Port(), "bob", "abcd", "/m", nullptr, &record),
             CnxErrorUnexpectedReply);
   // The line break shows up escaped, so a peer can't start a log line of its own, and the text
   // stops where the ticket would begin.
   EXPECT_THAT(host.Logged(), HasSubstr("Error 11: 630-a\\x0a630 Ticket "));
   EXPECT_THAT(host.Logged(), Not(HasSubstr("SECRET")));
}

TEST(ConnectUtil, UnmungesOnlyWhatWasMunged) {
   // The lengths cover no bytes at all, padding, an exact multiple of three, and a text for which
   // the key has to repeat.
   for (char const* password : {"", "a", "abc", "longer than the key \xff"}) {
      Lib::HeapText const munged(CnxUtil_MungePassword(password, "12345678"));
      EXPECT_STREQ(Lib::HeapText(CnxUtil_UnmungePassword(munged.get(), "12345678")).get(),
                   password);
   }
   // Each breaks one rule: a length that isn't a multiple of four, a padding sign, and a space.
   for (char const* text : {"0NDQ0", "0ND=", "0N Q"})
      EXPECT_EQ(CnxUtil_UnmungePassword(text, "12345678"), nullptr);
}

TEST(NativeConnect, LocalDaemonStartsDetachedWithNothingButItsSocket) {
   // dup makes a descriptor that survives exec, so it would turn up in the script's listing if the
   // client passed it on.
   System::Descriptor const inheritable(dup(0));
   // The script plays the daemon up to its reply, then prints its arguments, where its standard
   // error leads and which descriptors it has.
   TestDaemon::SetLocalDaemon(
      R"(printf '220 Zarvel Authentication Daemon Version 1.0\r\n'; read line
         printf '200 Connect \r\n'; echo "$*"; readlink /proc/$$/fd/2; exec ls /proc/self/fd)");
   Client client(0);
   client.BeLocal();
   ASSERT_EQ(client.Connect(), "ok");
   EXPECT_EQ(client.ReadToEnd(), "-n -p\n/dev/null\n0\n1\n2\n3\n");  // 3 is what ls reads
   // -1 means that there is no child to wait for; a running one would give 0. So the daemon is no
   // child of this process and can't stay behind as a zombie.
   EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
}

TEST(NativeConnect, StartOfAMachineCanBeAwaited) {
   // Holds the daemon's reply back until the test has seen that nothing is ready. Without it the
   // reply might already be there.
   System::Gate asked;
   TestDaemon daemon({Banner(), Expect("START /m"),
                      [&](DaemonEnd&) {
                         asked.Pass();
                         return true;
                      },
                      Say("513 No ticket"), ExpectEnd()});
   daemon.PlayLocalDaemon();
   Client client(0);
   client.AskForMachine();
   // The remote transport is refused before a connection is made, so the same client can go on
   // locally.
   EXPECT_EQ(client.Outcome(Cnx_StartProcess(&client.params, false, &client.cnx)),
             "4 Starting a VM on remote machine is not supported");
   client.BeLocal();
   EXPECT_TRUE(Cnx_StartProcess(&client.params, false, &client.cnx));
   EXPECT_FALSE(Cnx_IsReadReady(&client.cnx));
   asked.Open();
   Await(Cnx_GetWaitFD(&client.cnx, false), POLLIN, System::kNoDeadline);
   EXPECT_TRUE(Cnx_IsReadReady(&client.cnx));
   // 513 is error 11 here, unlike after CONNECT, where it gives 6.
   EXPECT_EQ(client.Outcome(Cnx_CompleteAsyncOperation(&client.cnx, nullptr)), "11 No ticket");
}

// A start may fall into the middle of another thread's Warning. A forked child inherits a lock
// that is held at that moment, and no thread in it would ever release it.
TEST(SoakConnect, DaemonsStartWhileOtherThreadsLog) {
   TestHost const host;
   TestDaemon::SetLocalDaemon(R"(printf '220 Zarvel Authentication Daemon Version 1.0\r\n')");
   // Declared after host, so the threads are stopped and joined before it goes away.
   std::vector<std::jthread> loggers;
   for (int i = 0; i < 8; ++i) {
      loggers.emplace_back([](std::stop_token stop) {
         for (; !stop.stop_requested(); usleep(100)) Warning("busy\n");
      });
   }
   for (int i = 0; i < 200; ++i) {
      Client client(0);
      client.BeLocal();
      // The script only greets and ends, so the client must not wait for a login.
      Cnx_SetNobodyConnectParams(&client.params);
      ASSERT_EQ(client.Connect(), "ok");
   }
}

}
}
