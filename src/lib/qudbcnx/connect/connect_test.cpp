/*
 * Connects a subscriber to a publisher through a scripted daemon. The fixture supplies both peers,
 * a certificate authority and script steps. A test starts a TestDaemon with its script and
 * connects; where that must succeed, it also mounts the publisher's `/a/` to show that the stream
 * carries data both ways.
 */
#include "lib/connect/testDaemon.h"
#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

using namespace Connect;
using namespace Connect::Scripts;
using Lib::TestCertificate;

class Connecting : public testing::Test {
protected:
   // OpenSSL takes its trusted authorities from the file that SSL_CERT_FILE names, so this must be
   // set before a test connects if certificates issued by `root` are to be accepted.
   Connecting() {
      setenv("SSL_CERT_FILE", scratch.Write("trusted", root.Pem()).c_str(), 1);
      publisher.Set({{"/a/x", "1"}});
   }
   ~Connecting() override { std::free(error); }

   // Passes each message to the publisher, and its answer back.
   Step Service() {
      return [this](DaemonEnd& end) {
         RawPeer relay;
         publisher.Serve(std::move(relay.otherEnd));
         // A message can take several reads. Until its closing zero byte has come, the publisher
         // has no whole message to answer, and waiting for it would block both sides.
         for (std::string bytes; !(bytes = end.Read(4096)).empty();) {
            relay.SendBytes(bytes);
            if (bytes.back() == '\0') end.Write(Framed(relay.Receive() + "|."));
         }
         return false;
      };
   }

   int ConnectTo(TestDaemon const& daemon, int kind) {
      return QudbCnx_ConnectStreams(subscriber.ctx, &subscriber.poll, "127.0.0.1", daemon.Port(),
                                    kind, nullptr, "bob", "abcd", true, path, &error);
   }
   Script ProxyWith(std::string const& names) {
      return {Banner(), Expect("PROXY yuz"), Say("200 Connect ok"),
              StartTls(root.Issue({.alternativeNames = names})), Service()};
   }

   // The text comes over from `/a/` to `/m/`, and the write to `/m/x` goes back to `/a/x`, where
   // it replaces the constructor's "1".
   void ExpectAMountToWork() {
      std::string const large(100'000, 'x');
      publisher.Set({{"/a/text", large.c_str()}});
      EXPECT_EQ(subscriber.Mount(path, "/a/", "/m/"), 0);
      EXPECT_EQ(Qudb_TestEqual(subscriber.ctx, "/m/text", large.c_str()), 0);
      subscriber.Set({{"/m/x", "2"}});
      EXPECT_EQ(publisher.Get("/a/x"), "2");
      Qudb_Shutdown(subscriber.db);
   }

   Lib::ScratchDirectory const scratch;
   TestCertificate const root = TestCertificate::Authority("Root");
   TestPeer publisher;
   TestPeer subscriber;
   char path[QUDB_MAX_PATH] = "";
   char* error = nullptr;
};
using NativeConnecting = Connecting;

TEST_F(Connecting, LogsInAndMounts) {
   TestDaemon const daemon({Banner(), LogIn("bob", "abcd"), Expect("GLOBAL server-qudb"),
                            Say("200 Connect ok"), Service()});
   ASSERT_EQ(ConnectTo(daemon, QUDB_CNX_KIND_SERVERD), 0) << error;
   ExpectAMountToWork();
}

TEST_F(Connecting, TellsWhyTheDaemonRefuses) {
   TestDaemon const daemon({Banner(), Expect("USER bob"), Say("530 No")});
   ASSERT_EQ(ConnectTo(daemon, QUDB_CNX_KIND_SERVERD), QUDB_E_MESSAGE);
   EXPECT_THAT(error, testing::HasSubstr("Login"));
}

TEST_F(Connecting, TakesTlsOnlyFromTheHostItAskedFor) {
   TestDaemon const right(ProxyWith("IP:127.0.0.1")), wrong(ProxyWith("DNS:another.example"));
   ASSERT_EQ(ConnectTo(right, QUDB_CNX_KIND_PROXY), 0) << error;
   ExpectAMountToWork();
   ASSERT_EQ(ConnectTo(wrong, QUDB_CNX_KIND_PROXY), QUDB_E_MESSAGE);
   EXPECT_STRNE(error, "");
   // One client means that the refusal isn't followed by another try.
   EXPECT_EQ(wrong.CountClients(), 1);
}

TEST_F(NativeConnecting, ReachesTheLocalDaemon) {
   TestDaemon const daemon(
      {Banner(), Expect("GLOBAL server-qudb"), Say("200 Connect ok"), Service()});
   daemon.PlayLocalDaemon();
   ASSERT_EQ(QudbCnx_ConnectLocal(subscriber.ctx, &subscriber.poll, QUDB_CNX_KIND_SERVERD, nullptr,
                                  path, &error),
             0)
      << error;
   ExpectAMountToWork();
}

}
}
