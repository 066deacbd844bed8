/*
 * Tests the SSL layer over real descriptors, socket pairs in most cases and loopback TCP in one.
 * The fixture writes a root and a certificate of its own into a scratch directory, points
 * SSL_CERT_FILE at the root and restarts the layer, so a test begins with known trust. The other
 * end is either a bare OpenSSL server on its own thread (Against) or this layer as well
 * (Handshake). Outcomes are read from the SSLVerifyParam, from errno and from the warnings caught
 * on standard error.
 */
#include "lib/ssl/connection.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <cstring>
#include <future>
#include <latch>
#include <thread>

#include <gmock/gmock.h>

#include <tavrik/lib/id.h>
#include <tavrik/stringUtil.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/ssl/testBarePeer.h"
#include "lib/ssl/testCertificate.h"
#include "main/logger/capturedLog.h"
#include "posix/socket/testLoopback.h"

namespace Tavrik::Lib {
namespace {

using namespace std::literals;
using testing::HasSubstr;
using testing::Not;

using Record = std::unique_ptr<SSLSocketRecord, decltype([](auto* r) { SSL_Shutdown(r); })>;

// Two connected ends that own their descriptors. The flags join the socket type, so SOCK_NONBLOCK
// applies to both ends, which the tests that look for EAGAIN need.
struct Pair {
   explicit Pair(int flags = 0) {
      int ends[2];
      EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0, ends), 0);
      client.reset(SSL_New(ends[0], true));
      server.reset(SSL_New(ends[1], true));
   }

   Record client, server;
};

// The zeroed record and the limit of one less than each field keep both texts terminated, since
// string::copy writes no NUL. An empty thumbprint leaves the verdict to the chain and the host
// name.
SSLVerifyParam Expecting(std::string const& host, std::string const& thumbprint) {
   SSLVerifyParam param{};
   host.copy(param.hostName, sizeof param.hostName - 1);
   thumbprint.copy(param.thumbprint, sizeof param.thumbprint - 1);
   return param;
}

// Runs `connect` against a server of bare OpenSSL.
template <class Connect>
bool Against(SSL_CTX* context, Pair& pair, Connect connect) {
   // The thread is joined after connect has given its result, so both sides of the handshake are
   // over before the caller looks at the pair.
   std::jthread const server([&] { BarePeer(SSL_GetFd(pair.server.get()), context).Accept(); });
   return connect(pair.client.get());
}

// The error number of a read that fails, else 0.
int ReadError(Record const& record) {
   char byte;
   // An orderly end reads as 0 bytes and so gives 0 here too; errno counts only when the read
   // returned -1.
   return SSL_Read(record.get(), &byte, 1) == -1 ? errno : 0;
}

// Stops at `length` bytes, at the end or at an error, and returns what has come so far. On a
// nonblocking descriptor a generous length therefore drains whatever is there.
std::string Read(Record const& record, size_t length) {
   std::string text(length, '\0');
   for (size_t done = 0; done < length;) {
      ssize_t const count = SSL_Read(record.get(), &text[done], length - done);
      if (count <= 0) return text.substr(0, done);
      done += count;
   }
   return text;
}

// Without an application, warnings go to standard error.
template <class Function>
std::string WarningsOf(Function function) {
   // The capture covers the whole process, so it also holds what other threads write meanwhile.
   // Captures cannot be nested.
   testing::internal::CaptureStderr();
   function();
   return testing::internal::GetCapturedStderr();
}

class SslConnection : public testing::Test {
protected:
   SslConnection() {
      // The variable has to be set before the layer restarts, or the new default context could
      // read the root of an earlier test.
      setenv("SSL_CERT_FILE", _scratch.Write("trusted", _root.Pem()).c_str(), 1);
      SSL_Exit();
      SSL_Init(nullptr, nullptr, nullptr);
      SSL_SetCerts(_scratch.Write("certificate", _own.Pem()).c_str(),
                   _scratch.Write("key", _own.KeyPem()).c_str());
   }
   // The switch belongs to the whole process; a test that turned it off must not leave it so for
   // the next one.
   ~SslConnection() { SSL_SetVerifySSLCertificates(1); }

   // Both ends through this layer.
   bool Handshake(Pair& pair, SSLVerifyParam param) {
      // Reads the client's single byte after accepting, so a test finds nothing left over from the
      // handshake. On a nonblocking descriptor EAGAIN means waiting in poll; a failed accept gives
      // another error and ends the loop.
      std::jthread const server([&] {
         EXPECT_TRUE(SSL_Accept(pair.server.get()));
         pollfd readable{SSL_GetFd(pair.server.get()), POLLIN};
         while (ReadError(pair.server) == EAGAIN) poll(&readable, 1, -1);
      });
      // A refused peer is sent no byte, as && stops first. The server thread is joined on return,
      // so both ends are idle when the test goes on.
      return SSL_ConnectAndVerify(pair.client.get(), &param) &&
             SSL_Write(pair.client.get(), "!", 1) == 1;
   }
   bool Handshake(Pair& pair) { return Handshake(pair, Expecting("", _own.Thumbprint())); }

   ScratchDirectory _scratch;
   TestCertificate const _root = TestCertificate::Authority("Root");
   TestCertificate const _own = TestCertificate::Localhost();
};
using WordSizeSslConnection = SslConnection;

// Runs each row with the switch at 1 and at 0. A thumbprint, where one is expected, decides alone;
// otherwise both the chain and the name must be right. With the switch at 0 the same peers are let
// in, yet the record is still filled in.
TEST_F(SslConnection, AcceptsOnlyThePeerThatWasNamed) {
   auto const stranger = TestCertificate::Authority("Stranger");
   auto const middle = _root.Issue({.commonName = "Middle", .authority = true});
   // May issue only for names under a.example, so its certificate for localhost makes a bad chain
   // although the root is trusted.
   auto const limited = _root.Issue(
      {.commonName = "Limited", .authority = true, .nameConstraints = "permitted;DNS:a.example"});
   // These are indexes into expected[] below, so the two orders must agree.
   enum Expected { kNone, kOwn, kIssuers, kWrong };
   struct Case {
      char const* name;
      TestCertificate peer;
      char const* host;
      Expected thumbprint;
      // A part of the error text, or null where the peer is to be accepted.
      char const* refusal;
   };
   // Rows worth noting: an expired certificate from an unknown authority passes on its thumbprint,
   // a trusted one with the wrong thumbprint does not, an alternative name overrides a matching
   // common name, and a good chain without a host to compare is refused. The s suffix keeps what
   // follows the NUL in the name.
   for (auto const& [name, peer, host, thumbprint, refusal] : std::vector<Case>{
           {"self-signed", _own, "", kOwn, nullptr},
           {"whole untrusted chain", stranger.Issue({.expired = true}), "other", kOwn, nullptr},
           {"wrong thumbprint", _own, "localhost", kWrong, "has the thumbprint"},
           {"trusted, wrong thumbprint", _root.Issue({}), "localhost", kWrong,
            "has the thumbprint"},
           {"issuer's thumbprint", stranger.Issue({}), "localhost", kIssuers, "has the thumbprint"},
           {"common name", _root.Issue({"LOCALHOST"}), "localhost", kNone, nullptr},
           {"alternative name", middle.Issue({"other", "DNS:localhost"}), "localhost", kNone,
            nullptr},
           {"address", _root.Issue({"other", "IP:127.0.0.1"}), "127.0.0.1", kNone, nullptr},
           {"other name", _root.Issue({"localhost", "DNS:other"}), "localhost", kNone, "not for"},
           {"NUL", _root.Issue({"localhost\0.evil"s}), "localhost", kNone, "not for"},
           {"no host", _root.Issue({}), "", kNone, "not for"},
           {"expired", _root.Issue({.expired = true}), "localhost", kNone, "not trusted"},
           {"unknown authority", stranger.Issue({}), "localhost", kNone, "not trusted"},
           {"constrained", limited.Issue({"", "DNS:localhost"}), "localhost", kNone, "not trusted"},
           {"self-signed, no thumbprint", _own, "localhost", kNone, "not trusted"}}) {
      // The peer's own thumbprint is given in lower case to show that the comparison ignores case.
      std::string const expected[] = {"", StringUtil::ToLower(peer.Thumbprint()),
                                      stranger.Thumbprint(), "00:11"};
      for (int verify : {1, 0}) {
         SCOPED_TRACE(name + " with the switch at "s + std::to_string(verify));
         if (verify != 1) SSL_SetVerifySSLCertificates(verify);
         auto param = Expecting(host, expected[thumbprint]);
         // A row's refusal counts only while the switch is at 1.
         bool const refused = verify && refusal;
         Pair pair;
         auto const warnings = WarningsOf([&] {
            EXPECT_EQ(Against(peer.NewContext().get(), pair,
                              [&](auto* client) { return SSL_ConnectAndVerify(client, &param); }),
                      !refused);
         });
         // The field ends up naming the peer that came, whether it was accepted or not. After a
         // match it still holds the caller's spelling, hence the comparison without case.
         EXPECT_STRCASEEQ(param.thumbprint, peer.Thumbprint().c_str());
         EXPECT_EQ(param.selfSigned, !peer.Issuer());
         EXPECT_EQ(param.verificationFailed, refused);
         if (refused) {
            EXPECT_THAT(param.errorText, HasSubstr(refusal));
            EXPECT_THAT(warnings, HasSubstr("SSL: connect failed"));
            // After a refusal the record must not go back to reading plain text; it fails instead.
            EXPECT_EQ(ReadError(pair.client), EPERM);
         } else {
            // Joined so that one check shows both to be empty: an accepted peer leaves neither an
            // error text nor a warning.
            EXPECT_EQ(param.errorText + warnings, "");
         }
         if (verify != 1) SSL_SetVerifySSLCertificates(1);
      }
   }
}

// Its flag is about the thumbprint that the refusal has left there.
TEST_F(SslConnection, RecordThatHasRefusedAPeerCanBeFilledInAnew) {
   // One record serves all the attempts, so what a refusal leaves in it meets the next connection.
   SSLVerifyParam param;
   auto const connect = [&](TestCertificate const& peer) {
      Pair pair;
      return Against(peer.NewContext().get(), pair,
                     [&](auto* client) { return SSL_ConnectAndVerify(client, &param); });
   };
   auto const trusted = _root.Issue({});
   for (std::string const& expected : {""s, trusted.Thumbprint()}) {
      param = Expecting("localhost", expected);
      // The first refusal puts the thumbprint of _own where the expected one stood. From the
      // second attempt on, a plain comparison would match and let the refused peer in.
      for (int attempt = 0; attempt < 3; ++attempt) EXPECT_FALSE(connect(_own));
      // Only the thumbprint is renewed. The flag and the error text of the last refusal stay, and
      // the trusted peer must get in all the same.
      std::strcpy(param.thumbprint, expected.c_str());
      EXPECT_TRUE(connect(trusted));
   }
}

// OpenSSL never calls back about a peer that shows no certificate.
// A server warns of whatever certificate a client shows.
TEST_F(SslConnection, OnlyStrangersWarningsAreLimited) {
   auto const count = [&](std::string const& expected) {
      std::string const warnings = WarningsOf([&] {
         for (int i = 0; i < 100; ++i) {
            // Made anew in each round, because SSL_VerifyX509 writes the thumbprint it has seen
            // into the record and the second call would then succeed.
            SSLVerifyParam param = Expecting("", expected);
            EXPECT_FALSE(SSL_VerifyX509(&param, _own.Get()));
         }
      });
      return Service::CountIn(warnings, "Thumbprint mismatch");
   };
   EXPECT_EQ(count("AA:BB"), 100);
   int const told = count("");
   // The bounds are loose on purpose: some warnings must come through, but far fewer than the 100
   // calls.
   EXPECT_GE(told, 1);
   EXPECT_LT(told, 50);
}

TEST_F(SslConnection, RefusesAnAnonymousPeer) {
   // Serves both ends, so that they agree on the anonymous suite.
   Owned<SSL_CTX> const context(__wrap_SSL_CTX_new(__wrap_TLS_method()));
   // TLS 1.3 has no anonymous suites, and OpenSSL permits them only at security level 0.
   __wrap_SSL_CTX_ctrl(context.get(), SSL_CTRL_SET_MAX_PROTO_VERSION, TLS1_2_VERSION, nullptr);
   ASSERT_TRUE(__wrap_SSL_CTX_set_cipher_list(context.get(), "AECDH-AES128-SHA:@SECLEVEL=0"));
   auto param = Expecting("localhost", _own.Thumbprint());
   Pair pair;
   EXPECT_FALSE(Against(context.get(), pair, [&](auto* client) {
      return SSL_ConnectAndVerifyWithContext(client, &param, context.get());
   }));
   // The text comes from PeerCheck::Confirm, the one place that notices a peer for which the
   // verify callback did not run.
   EXPECT_STREQ(param.errorText, "The peer has no certificate");
}

TEST_F(SslConnection, CheckCertJudgesChainAndName) {
   struct Case {
      TestCertificate peer;
      bool allowSelfSigned, accepted;
      char const* warning;
   };
   // Leave to be self-signed excuses nothing else: the expired certificate and the one with a NUL
   // in its name are refused although the flag is true.
   for (auto const& [peer, allowSelfSigned, accepted, warning] : std::vector<Case>{
           {_root.Issue({"LOCALHOST"}), false, true, ""},
           {_own, true, true, "SSL: Self signed certificate in chain"},
           {_own, false, false, "SSL: Peer certificate does not verify (18)"},
           {_root.Issue({.expired = true}), true, false, "does not verify (10)"},
           {_root.Issue({"localhost\0.evil"s}), true, false, ".evil != localhost)!"}}) {
      SCOPED_TRACE(warning);
      Pair pair;
      auto const warnings = WarningsOf([&] {
         // SSL_Connect succeeds for every row, as it does not judge the peer; SSL_CheckCert does
         // so afterwards.
         EXPECT_TRUE(Against(peer.NewContext().get(), pair, SSL_Connect));
         EXPECT_EQ(SSL_CheckCert(pair.client.get(), "localhost", allowSelfSigned), accepted);
      });
      EXPECT_THAT(warnings, HasSubstr("SSL_Connect: SECURITY WARNING"));
      EXPECT_THAT(warnings, HasSubstr(warning));
   }
}

// The server's end stays open and says nothing, so only the limit can end the handshake.
TEST_F(SslConnection, SilentPeerFailsInTimeOnABlockingDescriptor) {
   Pair pair;
   auto const start = std::chrono::steady_clock::now();
   EXPECT_FALSE(SslConnectWithin(50ms, *pair.client, nullptr, SSL_DefaultContext()));
   // There is no upper bound, since a busy machine may take longer than the 50 ms.
   EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);
   // The descriptor came in blocking and must be handed back that way, even after a failure.
   EXPECT_EQ(fcntl(SSL_GetFd(pair.client.get()), F_GETFL) & O_NONBLOCK, 0);
}

TEST_F(WordSizeSslConnection, GoesFromPlainToEncryptedAndOutlivesItsPeer) {
   // The library's own start-up must not undo SSL_SetCerts.
   EnsureSslStarted();
   Pair pair;
   // Before the handshake the records pass plain bytes on.
   EXPECT_EQ(SSL_Write(pair.server.get(), "ready", 5), 5);
   EXPECT_EQ(Read(pair.client, 5), "ready");
   // Nothing may have been read ahead, or the first bytes of a handshake could get stuck in a
   // buffer.
   EXPECT_EQ(SSL_Pending(pair.client.get()), 0);
   ASSERT_TRUE(Handshake(pair));

   std::string data(1 << 20, '\0');
   // The period of 251 does not divide the record size: 16384 % 251 is 69, so a lost or swapped
   // record shifts the pattern and shows.
   for (size_t i = 0; i < data.size(); ++i) data[i] = char(i % 251);
   // Needs its own thread: a megabyte exceeds what the blocking sockets usually hold, so the
   // client's write waits until somebody reads.
   std::jthread echo([&] {
      std::string const received = Read(pair.server, data.size());
      EXPECT_EQ(SSL_Write(pair.server.get(), received.data(), received.size()),
                ssize_t(data.size()));
   });
   EXPECT_EQ(SSL_Write(pair.client.get(), data.data(), data.size()), ssize_t(data.size()));
   EXPECT_EQ(Read(pair.client, 1), data.substr(0, 1));
   // One byte was asked for, but a TLS record is decrypted as a whole; the rest of it waits in
   // memory, where poll cannot see it.
   EXPECT_GT(SSL_Pending(pair.client.get()), 0);
   // Compared inside EXPECT_TRUE so that a failure does not print a megabyte.
   EXPECT_TRUE(Read(pair.client, data.size() - 1) == data.substr(1));
   // The echo uses pair.server, which the lines below use too.
   echo.join();

   pair.client.reset();
   char byte;
   EXPECT_EQ(SSL_Read(pair.server.get(), &byte, 1), 0);
   // The write must fail with EPIPE and not end the process by SIGPIPE.
   EXPECT_EQ(SSL_Write(pair.server.get(), "x", 1), -1);
   EXPECT_EQ(errno, EPIPE);
}

TEST_F(SslConnection, TellsWaitingFromFailure) {
   Pair pair(SOCK_NONBLOCK);
   ASSERT_TRUE(Handshake(pair));

   // Leaves an entry in OpenSSL's error queue. SSL_get_error looks there, so a stale entry could
   // turn the plain wait below into a failure.
   EXPECT_FALSE(__wrap_BIO_new_file("/leaves/an/error/in/the/queue", "r"));
   EXPECT_EQ(ReadError(pair.client), EAGAIN);

   // `moved` has the same content at another address. By default OpenSSL rejects a retried write
   // whose buffer has moved, and this layer must allow it.
   std::string const data(4 << 20, 'x'), moved = data;
   EXPECT_EQ(SSL_Write(pair.client.get(), data.data(), data.size()), -1);
   EXPECT_EQ(errno, EAGAIN);
   size_t received = 0;
   // Each round drains the server's end to make room, then offers the whole text again; OpenSSL
   // continues where it had stopped.
   while (SSL_Write(pair.client.get(), moved.data(), moved.size()) == -1) {
      ASSERT_EQ(errno, EAGAIN);
      received += Read(pair.server, data.size()).size();
   }
   // The sum shows that the retries neither lost nor doubled a byte.
   EXPECT_EQ(received + Read(pair.server, data.size()).size(), data.size());

   // The header announces 0x0020, that is 32 bytes, and 32 follow that were never encrypted. They
   // go straight to the descriptor, past the server's SSL object.
   auto const damaged = "\x17\x03\x03\x00\x20"s + std::string(32, 'x');
   ASSERT_GT(write(SSL_GetFd(pair.server.get()), damaged.data(), damaged.size()), 0);
   EXPECT_EQ(ReadError(pair.client), EIO);
   EXPECT_EQ(ReadError(pair.server), EIO) << "the client's alert is no orderly end";
}

TEST_F(SslConnection, AQuietEndIsOrderlyInAnyContext) {
   Owned<SSL_CTX> const own(__wrap_SSL_CTX_new(__wrap_TLS_method()));
   // The second context comes straight from OpenSSL, which since version 3 by default reports an
   // end without a closing alert as an error. The layer must turn that into 0 for either context.
   for (SSL_CTX* context : {SSL_DefaultContext(), own.get()}) {
      Pair pair;
      std::jthread const server([&] {
         EXPECT_TRUE(SSL_Accept(pair.server.get()));
         pair.server.reset();
      });
      ASSERT_TRUE(SSL_ConnectAndVerifyWithContext(pair.client.get(), nullptr, context));
      char byte;
      EXPECT_EQ(SSL_Read(pair.client.get(), &byte, 1), 0);
   }
}

TEST_F(SslConnection, AcceptReportsFailuresAndTriesTheFilesAgain) {
   // Sends plain HTTP, so that accepting fails even with a good certificate. The warning then
   // tells whether loading or the handshake went wrong.
   auto const failedAccept = [] {
      Pair pair;
      EXPECT_EQ(SSL_Write(pair.client.get(), "GET / HTTP/1.0\r\n\r\n", 18), 18);
      auto const warnings = WarningsOf([&] { EXPECT_FALSE(SSL_Accept(pair.server.get())); });
      EXPECT_EQ(ReadError(pair.server), EPERM);
      return warnings;
   };
   _scratch.Write("key", "junk");
   EXPECT_THAT(failedAccept(), HasSubstr("Error loading server certificate"));

   // OpenSSL would normally ask at the terminal for the pass phrase of such a key. Loading must
   // fail without asking.
   std::string const encrypt = "openssl pkey -aes128 -passout pass:secret -in " +
                               _scratch.Write("plain", _own.KeyPem()) + " -out " + _scratch / "key";
   ASSERT_EQ(std::system(encrypt.c_str()), 0);
   EXPECT_THAT(failedAccept(),
               testing::AllOf(HasSubstr("Error loading server certificate"),
                              Not(HasSubstr("UI routines")), Not(HasSubstr("pass phrase"))));

   SSL_Init(nullptr, nullptr, nullptr);
   _scratch.Write("key", _own.KeyPem());
   // On a machine that has this file the default certificate might load, and the check would prove
   // nothing.
   if (access("/etc/zarvel/ssl/server.crt", F_OK) != 0) {
      EXPECT_THAT(failedAccept(), HasSubstr("Error loading server certificate"));
   }

   SSL_SetCerts((_scratch / "certificate").c_str(), (_scratch / "key").c_str());
   // The files are good again, so the failure has moved from loading to the handshake: the earlier
   // failures were not remembered.
   EXPECT_THAT(failedAccept(), HasSubstr("SSL: accept failed"));
   Pair pair;
   EXPECT_TRUE(Handshake(pair));
}

// At first there is no descriptor, or a user who may not read the file.
TEST_F(SslConnection, ReadsTheAuthoritiesOnceItCan) {
   rlimit usual;
   getrlimit(RLIMIT_NOFILE, &usual);
   // A soft limit of 0 makes every open fail. The hard limit is kept, so the usual one can be
   // restored.
   rlimit const none = {0, usual.rlim_max};
   for (bool isShort : {true, false}) {
      SSL_Exit();
      SSL_Init(nullptr, nullptr, nullptr);
      // Changes only the effective user; the real one remains and allows the way back. This needs
      // a test run as root.
      isShort ? setrlimit(RLIMIT_NOFILE, &none) : Id_SetRESUid(-1, 1000, -1);
      // The first use comes while the file cannot be read. The context must not settle for having
      // no authorities.
      SSL_DefaultContext();
      isShort ? setrlimit(RLIMIT_NOFILE, &usual) : Id_SetRESUid(-1, 0, -1);

      auto param = Expecting("localhost", "");
      Pair pair;
      EXPECT_TRUE(Against(_root.Issue({}).NewContext().get(), pair,
                          [&](auto* client) { return SSL_ConnectAndVerify(client, &param); }));
   }
}

TEST_F(SslConnection, SendsTheChainAndKeepsKeysOutOfTheLog) {
   auto const middle = _root.Issue({.commonName = "Middle", .authority = true});
   auto const leaf = middle.Issue({});
   std::string const pems[] = {leaf.Pem(), middle.Pem(), leaf.KeyPem()};
   char const* const texts[] = {pems[0].c_str(), pems[1].c_str(), pems[2].c_str(), "junk"};
   auto const warnings = WarningsOf([&] { SSL_SetCertChain(texts, 4); });
   // The 2 is the key's place in the list, counted from 0.
   EXPECT_THAT(warnings, HasSubstr("SSL: Invalid certificate in chain (2):"));
   // Twenty characters from position 40 lie behind the PEM header, in the key material itself.
   EXPECT_THAT(warnings, Not(HasSubstr(pems[2].substr(40, 20))));
   EXPECT_THAT(warnings, Not(HasSubstr("junk")));

   _scratch.Write("certificate", leaf.Pem());
   Pair pair;
   // The client knows only the root, so it can accept the leaf only if the server sent the middle
   // certificate along.
   EXPECT_TRUE(Handshake(pair, Expecting("localhost", "")));
}

// The server's tickets lie unread when the client closes.
TEST_F(SslConnection, WhatHasBeenWrittenBeforeTheShutdownArrives) {
   // `accepted` lets the client write once the server has finished its handshake; `closed` holds
   // the server's reading back until the client is gone.
   std::latch accepted(1), closed(1);
   std::promise<size_t> received;
   int port;
   System::TestAcceptor const server(System::BindToFreePort(port), [&](System::Descriptor client) {
      BarePeer peer(client.Get(), _own.NewContext().get());
      EXPECT_TRUE(peer.Accept());
      accepted.count_down();
      closed.wait();
      received.set_value(peer.ReadToEnd().size());
   });
   System::Descriptor socket = System::NewTcpSocket();
   ASSERT_TRUE(System::ConnectToLoopback(socket.Get(), port));
   // Nonblocking, so that the loop below ends when the buffers are full instead of waiting for a
   // server that does not read yet.
   fcntl(socket.Get(), F_SETFL, O_NONBLOCK);
   Record client(SSL_New(socket.Release(), true));
   auto param = Expecting("", _own.Thumbprint());
   ASSERT_TRUE(SSL_ConnectAndVerify(client.get(), &param));
   accepted.wait();

   // The largest plaintext that one TLS record carries.
   std::string const record(16384, 'x');
   size_t written = 0;
   for (ssize_t count; (count = SSL_Write(client.get(), record.data(), record.size())) > 0;)
      written += count;
   // Closing a TCP socket with unread input makes the kernel send a reset, which can throw away
   // data still under way. The shutdown has to avoid that.
   client.reset();
   closed.count_down();
   EXPECT_EQ(received.get_future().get(), written);
}

// Servers fork, and the parent closes its copy.
TEST_F(SslConnection, ShutdownLeavesWhatTheClientHasSentToTheChild) {
   Pair pair;
   ASSERT_TRUE(Handshake(pair));
   // Stands for the copy that a forked child holds: another descriptor for the same socket, so a
   // shutdown or a read through one affects both.
   System::Descriptor const inChild(dup(SSL_GetFd(pair.server.get())));
   ASSERT_EQ(SSL_Write(pair.client.get(), "text", 4), 4);
   pair.server.reset();
   char byte;
   // The byte is still encrypted; what matters is that it is there.
   EXPECT_EQ(System::ReadNow(inChild.Get(), &byte, 1), 1);
}

TEST_F(SslConnection, LeavesABorrowedDescriptorOpen) {
   Pair pair;
   int const descriptor = SSL_GetFd(pair.client.get());
   // The false leaves the descriptor with the caller, so it must still be valid after the
   // shutdown.
   EXPECT_EQ(SSL_Shutdown(SSL_New(descriptor, false)), 0);
   EXPECT_NE(fcntl(descriptor, F_GETFD), -1);
}

// Start-up, the first use of the context and the loading of its certificate all happen once.
TEST_F(SslConnection, ManyThreadsStartAndConnectAtOnce) {
   constexpr int kThreads = 16;
   // Back to the state before start-up, so that the threads race for it.
   SSL_Exit();
   SSL_SetCerts((_scratch / "certificate").c_str(), (_scratch / "key").c_str());
   auto const param = Expecting("", _own.Thumbprint());
   std::latch ready(kThreads);
   auto const log = WarningsOf([&] {
      // Declared inside the function, so all threads are joined before the capture ends.
      std::vector<std::jthread> threads;
      for (int i = 0; i < kThreads; ++i) {
         threads.emplace_back([&] {
            ready.arrive_and_wait();
            EnsureSslStarted();
            Pair pair(SOCK_NONBLOCK);
            // Handshake takes its record by value, so the threads share only a constant.
            EXPECT_TRUE(Handshake(pair, param));
         });
      }
   });
   // The expression must match the whole log: a second start-up would add a line, and so would any
   // warning.
   EXPECT_THAT(log, testing::MatchesRegex("Using system libcrypto, version [0-9A-F]+\n*"));
}

}
}
